import type { SessionRelation } from '../../shared/organisation/relations'
import type { RecordStore } from '../records/store'
import { StoredList } from './stored-list'

type Pair = Pick<SessionRelation, 'from' | 'to'>

const isShown = (relation: SessionRelation) => !relation.dismissed

const joins =
  (a: string, b: string) =>
  ({ from, to }: Pair): boolean =>
    (from === a && to === b) || (from === b && to === a)

/** Whether relations lead down from one session to another. */
function isBelow(session: string, upper: string, relations: readonly Pair[]): boolean {
  const found = new Set([upper])
  for (const id of found) for (const { from, to } of relations) if (from === id) found.add(to)
  return found.has(session)
}

/**
 * Which sessions belong together. One record joins a pair at most, in either direction. A pair that the person took
 * apart leaves a mark behind, which keeps agents from bringing it back; nobody outside sees these marks.
 */
export class SessionRelations {
  private readonly stored: StoredList<'sessionRelations'>

  constructor(store: RecordStore, changed: (shown: SessionRelation[]) => void = () => {}) {
    this.stored = new StoredList(store, 'sessionRelations', relations => changed(relations.filter(isShown)))
  }

  list(): SessionRelation[] {
    return this.stored.read().filter(isShown)
  }

  /** With an anchor, the new session is a reply thread of that answer. */
  recordOpened(from: string, to: string, now = Date.now(), anchor?: SessionRelation['anchor']): void {
    if (from !== to) this.replace({ from, to, kind: 'opened', at: now, ...(anchor && { anchor }) })
  }

  /** The person puts one session under another; false when the two are related already. */
  add(from: string, to: string, now = Date.now()): boolean {
    if (from === to || this.list().some(joins(from, to))) return false
    this.replace({ from, to, kind: 'manual', at: now })
    return true
  }

  /** The person takes a pair apart; false when there was none. */
  remove(a: string, b: string): boolean {
    const relations = this.stored.read()
    const goes = (relation: SessionRelation) => isShown(relation) && joins(a, b)(relation)
    if (!relations.some(goes)) return false
    this.stored.write(
      relations.map(relation => {
        if (!goes(relation)) return relation
        const { anchor: _, ...rest } = relation
        return { ...rest, dismissed: true }
      }),
    )
    return true
  }

  /** An agent takes a session under another one. */
  addFromApi(parent: string, child: string, now = Date.now()): 'removed_by_user' | 'exists' | 'added' {
    const relations = this.stored.read()
    const known = relations.find(joins(parent, child))
    if (known) return known.dismissed ? 'removed_by_user' : 'exists'
    this.stored.write([...relations, { from: parent, to: child, kind: 'manual', at: now, source: 'api' }])
    return 'added'
  }

  /** An agent takes a pair apart, unless the person made it. */
  deleteFromApi(a: string, b: string): 'none' | 'reply_thread' | 'added_by_user' | 'removed' {
    const known = this.list().find(joins(a, b))
    if (!known) return 'none'
    if (known.anchor) return 'reply_thread'
    if (known.kind === 'manual' && known.source !== 'api') return 'added_by_user'
    this.stored.keep(relation => !joins(a, b)(relation))
    return 'removed'
  }

  /**
   * One session closes and another takes its place: it gets the relations that it doesn't have yet, except those that
   * the person removed, and those that would put it below itself. Answers how many.
   */
  inherit(from: string, to: string): number {
    if (from === to) return 0
    const relations = this.stored.read()
    const inherited: SessionRelation[] = []
    for (const relation of relations) {
      const isLower = relation.to === from
      if (!isShown(relation) || !(isLower || relation.from === from)) continue
      const partner = isLower ? relation.from : relation.to
      if (partner === to || [...relations, ...inherited].some(joins(to, partner))) continue
      const [upper, lower] = isLower ? [partner, to] : [to, partner]
      const staying = relations.filter(other => isShown(other) && other.from !== from && other.to !== from)
      if (isBelow(upper, lower, [...staying, ...inherited])) continue
      // The successor of a reply thread is no thread itself: it would be in no list.
      const { anchor, ...rest } = relation
      inherited.push(isLower ? { ...rest, to } : { ...rest, from: to, ...(anchor && { anchor }) })
    }
    if (inherited.length > 0) this.stored.write([...relations, ...inherited])
    return inherited.length
  }

  forget(sessionId: string): void {
    this.stored.keep(({ from, to }) => from !== sessionId && to !== sessionId)
  }

  /** Drops the relations of sessions that no longer exist. */
  prune(existing: ReadonlySet<string>): void {
    this.stored.keep(({ from, to }) => existing.has(from) && existing.has(to))
  }

  private replace(relation: SessionRelation): void {
    const others = this.stored.read().filter(known => !joins(relation.from, relation.to)(known))
    this.stored.write([...others, relation])
  }
}
