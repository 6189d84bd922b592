/*
 * Answers which reply threads a session has, lists those of all sessions, and compares both for
 * watched lists. Reply counts are looked up in memory while a list is built, so each query first
 * awaits countReplies, which brings them up to date. The set of parents decides which sessions are
 * counted at all, so relationsChanged must be called with the new relations, or a session's first
 * thread stays unlisted.
 */
import type { ChatThread, ListedThread } from '../../shared/conversation/threads'
import type { SessionRelation } from '../../shared/organisation/relations'
import {
  allChatThreads,
  anchoredRelations,
  type ChatThreadChanges,
  type ChatThreadSources,
  chatThreadParentIds,
  chatThreadsFor,
  pollChatThreadChanges,
} from './chat-threads'
import { ReplyCounter } from './reply-counter'

/**
 * A full cache is emptied at once, after which quotes are read again as they are needed.
 */
const QUOTE_CACHE_MAX = 500

/** What the conversations tell of threads. */
export interface ThreadConversations {
  threadReplies(childId: string, forkedAt: number): Promise<number | undefined>
  replyQuote(parentId: string, anchor: Pick<ChatThread, 'turnTs' | 'turnIndex'>): Promise<string>
}

/** The reply threads of sessions. Their conversations are read one after the other, while everything else goes on. */
export class ThreadLists {
  /** The sessions of which answers have threads. */
  private parents: ReadonlySet<string>
  private readonly replies: ReplyCounter
  private readonly sources: ChatThreadSources
  /** Answers don't change; those that are gone are asked for again. */
  private readonly quotes = new Map<string, string>()

  constructor(
    sources: ChatThreadSources,
    private readonly conversations: ThreadConversations,
  ) {
    this.replies = new ReplyCounter((childId, forkedAt) => conversations.threadReplies(childId, forkedAt))
    const { screen } = sources
    // A copy of the sources in which replies answers from the counter. The other two are wrapped
    // in functions so that they are still called on screen itself and keep their this.
    this.sources = {
      ...sources,
      screen: {
        activity: id => screen.activity(id),
        lastOutputAt: id => screen.lastOutputAt(id),
        replies: (childId, forkedAt) => this.replies.known(childId, forkedAt),
      },
    }
    this.parents = chatThreadParentIds(sources.relations())
  }

  relationsChanged(relations: readonly SessionRelation[]): void {
    this.parents = chatThreadParentIds(relations)
  }

  async of(parentId: string): Promise<ChatThread[]> {
    // A session without threads is answered from the set alone, without touching the counter.
    if (!this.parents.has(parentId)) return []
    await this.countReplies([parentId])
    const { relations, sessions, screen } = this.sources
    // Relations and sessions are fetched after the wait, so changes made while conversations were
    // read are in the answer.
    return chatThreadsFor(parentId, relations(), sessions(), screen)
  }

  async all(withQuotes: boolean): Promise<ListedThread[]> {
    await this.countReplies(this.parents)
    const listed: ListedThread[] = []
    for (const thread of allChatThreads(this.parents, this.sources)) {
      // Quotes are awaited one by one, so a long list without cached quotes takes as long as all
      // its reads together. The thread serves as the anchor itself, as it carries turnTs and
      // turnIndex.
      listed.push({ ...thread, quote: withQuotes ? await this.quote(thread.parentId, thread) : '' })
    }
    return listed
  }

  /** Compares what watched lists show with what they showed before. */
  async changes(
    parents: readonly string[],
    previous: ReadonlyMap<string, string>,
    all?: { previous: string | null },
  ): Promise<ChatThreadChanges> {
    // The list of all needs the counts of every parent, which include those of the watched
    // sessions.
    await this.countReplies(all ? this.parents : parents)
    return pollChatThreadChanges(parents, this.parents, previous, this.sources, all)
  }

  private async countReplies(parents: Iterable<string>): Promise<void> {
    // Drops doubles and sessions without threads, so that an empty set can end the work before the
    // relations are read.
    const wanted = new Set([...parents].filter(parent => this.parents.has(parent)))
    if (wanted.size === 0) return
    for (const { from, to, at } of anchoredRelations(this.sources.relations())) {
      // The time of the relation serves as the moment of the fork. Awaiting inside the loop keeps
      // it to one conversation at a time, and a quiet thread with no new output returns without a
      // read.
      if (wanted.has(from)) await this.replies.update(to, at, this.sources.screen.lastOutputAt(to))
    }
  }

  private async quote(parentId: string, anchor: Pick<ChatThread, 'turnTs' | 'turnIndex'>): Promise<string> {
    // The separator keeps the parts apart: without it, 'a1', 2, 3 and 'a', 12, 3 would both give
    // 'a123'.
    const key = [parentId, anchor.turnTs, anchor.turnIndex].join('\0')
    const known = this.quotes.get(key)
    if (known !== undefined) return known
    const quote = await this.conversations.replyQuote(parentId, anchor)
    // An empty quote isn't kept, so the next listing asks for it again.
    if (quote === '') return ''
    if (this.quotes.size >= QUOTE_CACHE_MAX) this.quotes.clear()
    this.quotes.set(key, quote)
    return quote
  }
}
