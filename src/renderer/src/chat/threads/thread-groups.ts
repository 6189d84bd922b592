import { type ChatThread, threadStatus } from '../../../../shared/conversation/threads'
import { formatAgo } from '../../../../shared/text/ago'

/** The threads of one answer, which is known by its start and, for newer threads, by its place. */
interface ThreadGroup {
  turnTs: string | null
  turnIndex?: number
  threads: readonly ChatThread[]
}

export type ThreadGroups = readonly ThreadGroup[]

/** Groups that didn't change keep their lists, so that no answer is drawn again for those of others. */
export function groupThreadsByTurn(threads: readonly ChatThread[], previous: ThreadGroups): ThreadGroups {
  const groups = [...new Set(threads.map(({ turnTs }) => turnTs))].flatMap(turnTs => {
    const own = threads.filter(thread => thread.turnTs === turnTs)
    return [...new Set([undefined, ...own.map(({ turnIndex }) => turnIndex)])].map(turnIndex => ({
      turnTs,
      turnIndex,
      // An older thread may belong to any answer that began then.
      threads: own.filter(thread => thread.turnIndex === undefined || thread.turnIndex === turnIndex),
    }))
  })
  return groups
    .filter(group => group.threads.length > 0)
    .map(group => {
      const old = previous.find(
        ({ turnTs, turnIndex }) => turnTs === group.turnTs && turnIndex === group.turnIndex,
      )
      return old && areEqual(old.threads, group.threads) ? old : group
    })
}

const FIELDS = [
  'childId',
  'name',
  'turnTs',
  'turnIndex',
  'forkedAt',
  'status',
  'lastActivityAt',
  'replies',
] as const satisfies (keyof ChatThread)[]

const areEqual = (a: readonly ChatThread[], b: readonly ChatThread[]) =>
  a.length === b.length &&
  a.every((thread, index) => FIELDS.every(field => thread[field] === b[index]![field]))

/** `place` is that of the answer in the whole conversation. */
export function threadsForTurn(
  groups: ThreadGroups,
  ts: string | null,
  place: number,
): readonly ChatThread[] | undefined {
  const own = groups.filter(({ turnTs }) => turnTs === ts)
  const group =
    own.find(({ turnIndex }) => turnIndex === place) ?? own.find(({ turnIndex }) => turnIndex === undefined)
  return group?.threads
}

const counted = (count: number, one: string, several: string) => `${count} ${count === 1 ? one : several}`

/** Null while no count is known. */
export function repliesLabel(threads: readonly Pick<ChatThread, 'replies'>[]): string | null {
  const counts = threads.flatMap(({ replies }) => replies ?? [])
  if (counts.length === 0) return null
  const total = counts.reduce((sum, count) => sum + count, 0)
  return total === 0 ? 'No replies yet' : counted(total, 'reply', 'replies')
}

export const STATUS_WORDS = { waiting: 'waiting for you', working: 'working', idle: 'idle' }

/** What is said of an answer's threads, part by part. */
export function threadChipLabel(threads: readonly ChatThread[], now: number): string[] {
  const replies = repliesLabel(threads)
  const latest = Math.max(...threads.map(({ lastActivityAt }) => lastActivityAt))
  const active = (['waiting', 'working'] as const).filter(one => threads.some(({ status }) => status === one))
  return [
    threads.length > 1 || replies === null ? counted(threads.length, 'thread', 'threads') : null,
    replies,
    activityTime(latest, now),
    ...(active.length > 0 ? active : [threadStatus(threads)]).map(status => STATUS_WORDS[status]),
  ].filter(part => part !== null)
}

export function activityTime(at: number, now: number): string {
  const ago = formatAgo(at, now)
  return ago === 'now' ? 'just now' : `${ago} ago`
}
