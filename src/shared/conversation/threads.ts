import type { ConversationTurn } from './turns'

/** A session that was forked from an answer of another one. */
export interface ChatThread {
  childId: string
  name: string
  /** The answer that it was forked from: when it began, and its place in the conversation if known. */
  turnTs: string | null
  turnIndex?: number
  forkedAt: number
  status: ThreadStatus
  lastActivityAt: number
  replies?: number
}

/** A thread in the list of all. */
export interface ListedThread extends ChatThread {
  parentId: string
  parentName: string
  workspaceName: string
  /** The answer that it was forked from, in short. */
  quote: string
}

/** Asks for a new session that works on one answer of the agent. */
export interface ForkRequest {
  /** The answer's place among all turns of the conversation; without it, the last answer. */
  turnIndex?: number
  /** When that answer began, to notice that the conversation changed. */
  turnTs?: string | null
  /** The agent's own copy of the conversation, or a fresh start with an excerpt. */
  scope: 'whole' | 'excerpt'
  /** What the person wrote to begin with. */
  message: string
  /** Puts the answer, quoted, before the message. */
  quote?: boolean
  /** The place where the message was kept: it goes from there once there is a thread. */
  draft?: string
}

export type ThreadStatus = 'waiting' | 'working' | 'idle'

/** What a thread's name ends with, so that it can be told apart where sessions are listed. */
const THREAD_NAME_TAIL = / · (?:thread|fork)$/

export function threadDisplayName(name: string): string {
  const shown = name.replace(THREAD_NAME_TAIL, '')
  return shown.trim() === '' ? name : shown
}

/** One status for several threads: the one that needs the person most. */
export function threadStatus(threads: readonly Pick<ChatThread, 'status'>[]): ThreadStatus {
  const has = (status: ThreadStatus) => threads.some(thread => thread.status === status)
  return has('waiting') ? 'waiting' : has('working') ? 'working' : 'idle'
}

/** The thread's own turns; those before the fork are copies of its parent's. */
export function turnsAfterFork(turns: readonly ConversationTurn[], forkedAt: number): ConversationTurn[] {
  return turns.filter(turn => turn.ts !== null && Date.parse(turn.ts) >= forkedAt)
}

/** Whether turns of the thread's own were cut off the front of a snapshot. */
export function hasEarlierThreadReplies(
  snapshot: { turns: readonly ConversationTurn[]; totalTurns: number },
  forkedAt: number,
): boolean {
  return (
    Number.isFinite(forkedAt) &&
    snapshot.turns.length < snapshot.totalTurns &&
    !snapshot.turns.some(turn => turn.ts !== null && Date.parse(turn.ts) < forkedAt)
  )
}
