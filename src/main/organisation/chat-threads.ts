import type { ChatThread, ListedThread } from '../../shared/conversation/threads'
import { isAnchored, type SessionRelation } from '../../shared/organisation/relations'
import type { AgentActivity } from '../status/judge-agent'

/** What a thread's terminal tells of it. */
interface ChatThreadScreen {
  /** What its agent does. */
  activity(sessionId: string): AgentActivity['state']
  /** 0 when it printed nothing. */
  lastOutputAt(sessionId: string): number
  /** How many turns the thread has of its own; undefined when nobody can tell. */
  replies?(sessionId: string, forkedAt: number): number | undefined
}

interface ThreadSession {
  id: string
  name: string
  workspaceName?: string
}

export interface ChatThreadSources {
  relations(): readonly SessionRelation[]
  sessions(): readonly ThreadSession[]
  screen: ChatThreadScreen
}

/** Those that make reply threads. */
export const anchoredRelations = (relations: readonly SessionRelation[]): SessionRelation[] =>
  relations.filter(isAnchored)

/** The sessions of which answers have threads. */
export const chatThreadParentIds = (relations: readonly SessionRelation[]): Set<string> =>
  new Set(anchoredRelations(relations).map(({ from }) => from))

const names = new Intl.Collator()

const latestFirst = (a: ChatThread, b: ChatThread) =>
  b.lastActivityAt - a.lastActivityAt || names.compare(a.childId, b.childId)

/** The threads of one session's answers. */
export function chatThreadsFor(
  parentId: string,
  relations: readonly SessionRelation[],
  sessions: readonly ThreadSession[],
  screen: ChatThreadScreen,
): ChatThread[] {
  const byId = new Map(sessions.map(session => [session.id, session]))
  if (!byId.has(parentId)) return []
  return relations
    .filter(relation => relation.from === parentId && isAnchored(relation))
    .flatMap(({ to, at, anchor }) => {
      const child = byId.get(to)
      return child ? [readThread(child, at, anchor!, screen)] : []
    })
    .sort(latestFirst)
}

function readThread(
  { id, name }: ThreadSession,
  forkedAt: number,
  { turnTs, turnIndex }: NonNullable<SessionRelation['anchor']>,
  screen: ChatThreadScreen,
): ChatThread {
  const lastOutputAt = screen.lastOutputAt(id)
  const replies = screen.replies?.(id, forkedAt)
  return {
    childId: id,
    name,
    turnTs,
    ...(turnIndex !== undefined && { turnIndex }),
    forkedAt,
    status: statusOf(screen.activity(id)),
    lastActivityAt: lastOutputAt || forkedAt,
    ...(replies !== undefined && { replies }),
  }
}

const statusOf = (activity: AgentActivity['state']): ChatThread['status'] =>
  activity === 'error' ? 'idle' : activity

/** Quotes take the parents' conversations, which changes don't need. */
type UnquotedThread = Omit<ListedThread, 'quote'>

function mergeChatThreads(
  anchoredParents: ReadonlySet<string>,
  sessions: readonly ThreadSession[],
  threadsOf: (parentId: string) => readonly ChatThread[],
): UnquotedThread[] {
  return sessions
    .filter(({ id }) => anchoredParents.has(id))
    .flatMap(({ id, name, workspaceName = '' }) =>
      threadsOf(id).map(thread => ({ ...thread, parentId: id, parentName: name, workspaceName })),
    )
    .sort(latestFirst)
}

export function allChatThreads(
  anchoredParents: ReadonlySet<string>,
  { relations, sessions, screen }: ChatThreadSources,
): UnquotedThread[] {
  if (anchoredParents.size === 0) return []
  const [all, known] = [relations(), sessions()]
  return mergeChatThreads(anchoredParents, known, parentId => chatThreadsFor(parentId, all, known, screen))
}

/** Ordinary output counts as one change in so long. */
const ACTIVITY_BUCKET_MS = 30_000

/** Two lists with the same text show the same. */
function chatThreadSnapshot(threads: readonly ChatThread[]): string {
  const shown = threads.map(thread => ({
    ...thread,
    lastActivityAt: Math.floor(thread.lastActivityAt / ACTIVITY_BUCKET_MS),
  }))
  return JSON.stringify(shown.sort((a, b) => names.compare(a.childId, b.childId)))
}

export interface ChatThreadChanges {
  /** What each watched session's list shows now, for the next poll. */
  snapshots: Map<string, string>
  changed: string[]
  /** Only when the list of all threads was asked for. */
  all?: { snapshot: string; changed: boolean }
}

/** Compares the watched lists with what they showed before. Without threads it reads nothing. */
export function pollChatThreadChanges(
  parents: readonly string[],
  anchoredParents: ReadonlySet<string>,
  previous: ReadonlyMap<string, string>,
  sources: ChatThreadSources,
  all?: { previous: string | null },
): ChatThreadChanges {
  const isNeeded = (all && anchoredParents.size > 0) || parents.some(parent => anchoredParents.has(parent))
  const relations = isNeeded ? sources.relations() : []
  const sessions = isNeeded ? sources.sessions() : []
  const read = new Map<string, ChatThread[]>()
  const threadsOf = (parentId: string) => {
    const threads =
      read.get(parentId) ??
      (anchoredParents.has(parentId) ? chatThreadsFor(parentId, relations, sessions, sources.screen) : [])
    read.set(parentId, threads)
    return threads
  }

  const snapshots = new Map(parents.map(parent => [parent, chatThreadSnapshot(threadsOf(parent))]))
  const changed = parents.filter(parent => snapshots.get(parent) !== previous.get(parent))
  if (!all) return { snapshots, changed }
  const snapshot = chatThreadSnapshot(mergeChatThreads(anchoredParents, sessions, threadsOf))
  return { snapshots, changed, all: { snapshot, changed: snapshot !== all.previous } }
}
