import { placeWithin, stepSessionTab } from './session-tabs'

/** One tab of the whole row, which holds page tabs too. */
export interface TabRowEntry {
  kind: 'session' | 'page'
  id: string
}

/** The entry to step to; null when there is no other. */
export function stepTabRow(
  row: readonly TabRowEntry[],
  currentId: string | null,
  direction: 1 | -1,
): TabRowEntry | null {
  const ids = row.map(entry => entry.id)
  const next = stepSessionTab(ids, currentId, direction)
  return next === null || next === currentId ? null : row[ids.indexOf(next)]!
}

export function moveInTabRow(row: TabRowEntry[], id: string, toIndex: number): TabRowEntry[] {
  const index = row.findIndex(entry => entry.id === id)
  if (index < 0) return row
  const others = row.toSpliced(index, 1)
  return others.toSpliced(placeWithin(toIndex, others.length), 0, row[index]!)
}

/** Where a page tab stands among the session tabs. */
export interface PageTabSlot {
  /** The session tab that it follows; null before them all. */
  after: string | null
  /** The session tab that followed it. */
  before: string | null
  /** How many session tabs stood before it. */
  index: number
}

/** A page tab without a slot is free and stands after all session tabs. */
export interface SlottedPage {
  id: string
  slot?: PageTabSlot
}

/** Its neighbours may have closed since: then it stays by the other one, and last where it stood by number. */
function slotPosition(sessionIds: readonly string[], slot?: PageTabSlot): number {
  if (!slot) return sessionIds.length
  if (slot.after === null) return 0
  const after = sessionIds.indexOf(slot.after)
  if (after >= 0) return after + 1
  const before = slot.before === null ? -1 : sessionIds.indexOf(slot.before)
  return before >= 0 ? before : placeWithin(slot.index, sessionIds.length)
}

/** The whole row, from left to right. */
export function tabRow(sessionIds: readonly string[], pages: readonly SlottedPage[]): TabRowEntry[] {
  const pagesAt = (position: number) =>
    pages
      .filter(({ slot }) => slot && slotPosition(sessionIds, slot) === position)
      .map(({ id }): TabRowEntry => ({ kind: 'page', id }))
  return [
    ...sessionIds.flatMap((id, position): TabRowEntry[] => [...pagesAt(position), { kind: 'session', id }]),
    ...pagesAt(sessionIds.length),
    ...pages.filter(({ slot }) => !slot).map(({ id }): TabRowEntry => ({ kind: 'page', id })),
  ]
}

/**
 * Takes a row apart that was put in order by hand. Page tabs get slots; those in `unplaced` stay free as long as
 * nothing but their like follows them.
 */
export function splitTabRow(
  row: readonly TabRowEntry[],
  unplaced: readonly string[],
): { sessionIds: string[]; pages: SlottedPage[] } {
  const isFree = ({ kind, id }: TabRowEntry) => kind === 'page' && unplaced.includes(id)
  const firstFree = row.findLastIndex(entry => !isFree(entry)) + 1
  const sessionsIn = (entries: readonly TabRowEntry[]) =>
    entries.filter(({ kind }) => kind === 'session').map(({ id }) => id)
  const pages = row.flatMap(({ kind, id }, position): SlottedPage[] => {
    if (kind !== 'page') return []
    if (position >= firstFree) return [{ id }]
    const left = sessionsIn(row.slice(0, position))
    const [before = null] = sessionsIn(row.slice(position))
    return [{ id, slot: { after: left.at(-1) ?? null, before, index: left.length } }]
  })
  return { sessionIds: sessionsIn(row), pages }
}
