/*
 * Keeps checklists in the record store and changes them as whole lists: a method reads the list,
 * works out the new one and writes it back. Edits of a single checklist go through `change`, which
 * compares before it writes, so that an edit without effect leaves both the store and `updatedAt`
 * alone. Items are added through `appendItems`, which skips texts that are there already and
 * refuses a batch that doesn't fit as a whole. Missing checklists and full lists are answered with
 * null and not with an error.
 */
import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import {
  CHECKLIST_ITEMS_MAX,
  CHECKLISTS_MAX,
  type Checklist,
  type ChecklistItem,
  type ChecklistPatch,
  cleanText,
  compareChecklists,
  isComplete,
} from '../../shared/organisation/checklists'
import type { RecordStore } from '../records/store'
import { StoredList } from './stored-list'

/**
 * Title and item texts are stored as they come. `resolve` cleans what it looks for, so a title
 * that wasn't cleaned beforehand may not be found by its name.
 */
export interface NewChecklist {
  title: string
  workspaceId?: string
  due?: string
  items?: readonly string[]
  client: string
  createdBy?: string
}

const isSameText = (a: string, b: string) => a.toLowerCase() === b.toLowerCase()

/** The person's and the agents' checklists, always in the order in which they are shown. */
export class ChecklistStore {
  private readonly stored: StoredList<'checklists'>

  constructor(store: RecordStore, changed: (checklists: Checklist[]) => void = () => {}) {
    this.stored = new StoredList(store, 'checklists', changed)
  }

  /**
   * Both filters must agree. For `open`, `status === 'done'` is false, so those stay that aren't
   * complete. Without a `workspaceId` the checklists of all projects and of none are listed.
   */
  list({ status = 'all', workspaceId }: ChecklistFilter = {}): Checklist[] {
    return this.stored
      .read()
      .sort(compareChecklists)
      .filter(
        checklist =>
          (status === 'all' || isComplete(checklist) === (status === 'done')) &&
          (workspaceId === undefined || checklist.workspaceId === workspaceId),
      )
  }

  get(id: string): Checklist | null {
    return this.list().find(checklist => checklist.id === id) ?? null
  }

  /** Finds a checklist by its id or, when only one has it, its title. */
  resolve(reference: string): Checklist | 'ambiguous' | null {
    // An id wins over a title, even if another checklist is called like that id.
    const byId = this.get(reference)
    if (byId) return byId
    const title = cleanText(reference)
    // Two matches are enough to know that the title is ambiguous. Completed checklists count too,
    // so a finished one and its open successor of the same name can be told apart only by id.
    const [checklist, another] = this.list().filter(checklist => isSameText(checklist.title, title))
    return another ? 'ambiguous' : (checklist ?? null)
  }

  /** An open checklist of the same title takes what is new. Null when there is no room. */
  create(wanted: NewChecklist, now = Date.now()): { checklist: Checklist; created: boolean } | null {
    const { title, workspaceId, due, items = [], client, createdBy } = wanted
    const checklists = this.list()
    // A completed checklist doesn't catch the new one, so the same title can start afresh. Among
    // several open ones the first in the shown order takes the items.
    const open = checklists.find(known => !isComplete(known) && isSameText(known.title, title))
    if (open) {
      const all = appendItems(open.items, items, now)
      // Returned before anything is written, so a batch that is too long leaves the due date and
      // the project untouched as well.
      if (!all) return null
      // Values that weren't given must not appear here at all, or they would erase what the open
      // checklist has. Its title, `client` and `createdBy` stay those of the first creation.
      const change = { items: all, ...(due && { due }), ...(workspaceId && { workspaceId }) }
      return { checklist: this.change(open.id, change, now) ?? open, created: false }
    }
    const all = appendItems([], items, now)
    // The limit on checklists counts only here, for a new one. An open checklist of the same title
    // still takes items when the store is full.
    if (!all || checklists.length >= CHECKLISTS_MAX) return null
    const checklist: Checklist = {
      id: randomUUID(),
      title,
      ...(workspaceId && { workspaceId }),
      ...(due && { due }),
      items: all,
      createdAt: now,
      updatedAt: now,
      client,
      ...(createdBy && { createdBy }),
    }
    this.write([...checklists, checklist])
    return { checklist, created: true }
  }

  /**
   * In a patch, undefined leaves a field alone and null removes it. `due: null` becomes `due:
   * undefined`, which overrides the known date and then falls away when `change` turns the record
   * into JSON.
   */
  update(id: string, { title, due, workspaceId }: ChecklistPatch, now = Date.now()): Checklist | null {
    return this.change(
      id,
      {
        ...(title !== undefined && { title }),
        ...(due !== undefined && { due: due ?? undefined }),
        ...(workspaceId !== undefined && { workspaceId: workspaceId ?? undefined }),
      },
      now,
    )
  }

  remove(id: string): boolean {
    const checklists = this.list()
    const kept = checklists.filter(checklist => checklist.id !== id)
    if (kept.length < checklists.length) this.write(kept)
    return kept.length < checklists.length
  }

  /** Leaves out what the checklist has already. Null when it is missing or has no room for all. */
  addItems(
    id: string,
    texts: readonly string[],
    now = Date.now(),
  ): { checklist: Checklist; added: number } | null {
    // Null runs through the whole chain, whether the checklist is missing or the batch doesn't
    // fit. When every text is known already, `change` writes nothing and `added` is 0.
    const known = this.get(id)
    const items = known && appendItems(known.items, texts, now)
    const checklist = items && this.change(id, { items }, now)
    return checklist && { checklist, added: items.length - known.items.length }
  }

  /** Null when the checklist or the item is missing. */
  updateItem(
    id: string,
    itemId: string,
    { text, done }: { text?: string; done?: boolean },
    now = Date.now(),
  ): Checklist | null {
    // `doneAt` is taken out of the item and put back only if it ends up checked. With a `doneAt`
    // of 5, `done: true` at 6 keeps 5, `done: false` leaves the field out, and no `done` at all
    // keeps the state as it was.
    return this.changeItem(id, itemId, now, ({ doneAt, ...item }) => [
      {
        ...item,
        ...(text !== undefined && { text }),
        // An item that is checked again keeps its first time.
        ...((done ?? doneAt !== undefined) && { doneAt: doneAt ?? now }),
      },
    ])
  }

  removeItem(id: string, itemId: string, now = Date.now()): Checklist | null {
    return this.changeItem(id, itemId, now, () => [])
  }

  /** The project is gone; its checklists stay. */
  forgetWorkspace(workspaceId: string, now = Date.now()): void {
    this.releaseFrom(id => id === workspaceId, now)
  }

  /** Drops the links to projects that no longer exist. */
  prune(existing: ReadonlySet<string>, now = Date.now()): void {
    // An empty set releases every checklist from its project, so the set has to be complete.
    this.releaseFrom(id => !existing.has(id), now)
  }

  private releaseFrom(isGone: (workspaceId: string) => boolean, now: number): void {
    const checklists = this.list()
    const released = checklists.filter(({ workspaceId }) => workspaceId !== undefined && isGone(workspaceId))
    // These are the same objects as in `checklists`, so changing them here changes the list that
    // is written below. One write covers them all.
    for (const checklist of released) {
      delete checklist.workspaceId
      checklist.updatedAt = now
    }
    if (released.length > 0) this.write(checklists)
  }

  /**
   * `change` answers with what takes the item's place: one item replaces it, an empty list removes
   * it.
   */
  private changeItem(
    id: string,
    itemId: string,
    now: number,
    change: (item: ChecklistItem) => ChecklistItem[],
  ): Checklist | null {
    const items = this.get(id)?.items
    // Also true for a missing checklist, whose `items` are undefined.
    if (!items?.some(item => item.id === itemId)) return null
    return this.change(
      id,
      { items: items.flatMap(item => (item.id === itemId ? change(item) : [item])) },
      now,
    )
  }

  /** Writes only what really changes. Null when the checklist is missing. */
  private change(id: string, change: Partial<Checklist>, now: number): Checklist | null {
    const checklists = this.list()
    const known = checklists.find(checklist => checklist.id === id)
    if (!known) return null
    // As it will be stored, where a field without a value is none.
    const changed: Checklist = JSON.parse(JSON.stringify({ ...known, ...change }))
    // Compared before `updatedAt` is set, since the new time alone would make every call look like
    // a change.
    if (isDeepStrictEqual(changed, known)) return known
    changed.updatedAt = now
    // `known` comes from this very list, so comparing by identity replaces exactly that entry.
    this.write(checklists.map(checklist => (checklist === known ? changed : checklist)))
    return changed
  }

  private write(checklists: Checklist[]): void {
    // Sorted again, because a change can move a checklist: a new due date or the last checked item
    // gives it another place.
    this.stored.write(checklists.sort(compareChecklists))
  }
}

interface ChecklistFilter {
  status?: 'all' | 'done' | 'open'
  workspaceId?: string
}

/** Null when they are too many. */
function appendItems(
  items: readonly ChecklistItem[],
  texts: readonly string[],
  now: number,
): ChecklistItem[] | null {
  // Texts are compared without regard to case, and those added join the set. So `Write docs` and
  // `write DOCS` in one batch make a single item, the first.
  const known = new Set(items.map(({ text }) => text.toLowerCase()))
  // A copy, so that a refused batch leaves the caller's items as they were.
  const all = [...items]
  for (const text of texts) {
    if (known.has(text.toLowerCase())) continue
    known.add(text.toLowerCase())
    all.push({ id: randomUUID(), text, createdAt: now })
  }
  // Counted after duplicates are skipped, so a long batch of known texts still fits.
  return all.length > CHECKLIST_ITEMS_MAX ? null : all
}
