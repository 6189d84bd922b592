/*
 * Keeps a conversation in memory and lets a chat act on it. Every change goes through `change`,
 * which replaces the snapshot, raises its revision and tells the subscribers; they then read the
 * new state with getConversation. Most actions of a person are also written to `calls` before they
 * run. Files, commands, searches and dictation are passed to an ExampleTransport.
 */
import type { PromptAnswer } from '../../../../shared/conversation/agent-prompt'
import type {
  AnswerResult,
  ForkResult,
  SendResult,
  StopResult,
} from '../../../../shared/conversation/chat-result'
import type { ChatTransport } from '../../../../shared/conversation/chat-transport'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import type { ConversationTurn } from '../../../../shared/conversation/turns'
import { ExampleTransport } from '../chat/example-transport'
import { agentAnswers, picture, userSays } from './example-turns'

/**
 * Defaults for whatever the caller leaves out. Its arrays are shared by all conversations made
 * here, which holds because changes build new arrays instead of adding to these.
 */
const EMPTY: Omit<ConversationSnapshot, 'sessionId'> = {
  sessionName: 'Refund webhooks',
  cwd: '/home/dev/webshop',
  home: '/home/dev',
  working: false,
  prompt: null,
  suggestion: null,
  queued: [],
  unsent: [],
  revision: 0,
  meta: {
    model: 'claude-opus-4-5',
    effort: 'high',
    mode: 'accept edits',
    context: { used: 84_120, window: 200_000 },
  },
  terminalOpened: null,
  agent: 'claude',
  turns: [],
  totalTurns: 0,
  truncated: false,
}

export interface ExampleConversation extends ChatTransport {
  /** Shows what a person did, for tests to read. */
  readonly calls: unknown[][]
  /**
   * Merges the given fields into the snapshot and notifies subscribers, for moving the
   * conversation on from outside.
   */
  change(change: Partial<ConversationSnapshot>): void
}

/**
 * Keyed by the original turn and held weakly, so a copy can go once its turn is no longer used.
 */
const copies = new WeakMap<ConversationTurn, ConversationTurn>()

/** As it comes over a wire, which brings no turn twice. */
function brought(turn: ConversationTurn): ConversationTurn {
  // The first read clones the turn and later reads return that same clone. A turn that didn't
  // change thus keeps its identity between reads, while the reader never holds the stored object.
  const copy = copies.get(turn) ?? structuredClone(turn)
  copies.set(turn, copy)
  return copy
}

/**
 * A conversation that nobody leads. It is as it was given, and answers what is done in the chat: a message becomes a turn,
 * or waits while the agent works, and a question goes with its answer.
 */
export function exampleConversation(given: Partial<ConversationSnapshot>): ExampleConversation {
  let snapshot: ConversationSnapshot = { ...EMPTY, sessionId: 'any', ...given }
  // Without a total, the turns given are taken to be all. A larger total can be given to stand for
  // earlier turns that aren't held.
  if (given.totalTurns === undefined) snapshot.totalTurns = snapshot.turns.length
  const listeners = new Set<(revision: number) => void>()
  const box = new ExampleTransport()
  const calls: unknown[][] = []
  // Wraps an action so that its name and all its arguments are recorded at the moment of the call,
  // even if the action fails later. A message gives an entry starting with "send", the session id
  // and the text.
  const noted =
    <Args extends unknown[], Answer>(name: string, act: (...args: Args) => Answer) =>
    (...args: Args): Answer => {
      calls.push([name, ...args])
      return act(...args)
    }
  const change = (next: Partial<ConversationSnapshot>) => {
    const { turns = snapshot.turns } = next
    // Zero when the turns weren't changed, negative when some were taken away.
    const added = turns.length - snapshot.turns.length
    // The order of the fields matters. A total in `next` beats the computed one, and the revision
    // comes last so that `next` can't set it. With 2 turns held of 40, a third makes the total 41.
    snapshot = {
      ...snapshot,
      totalTurns: snapshot.totalTurns + added,
      ...next,
      revision: snapshot.revision + 1,
    }
    // Told after the snapshot was replaced, so a listener that reads at once gets the new state.
    for (const listener of listeners) listener(snapshot.revision)
  }
  const say = (text: string) =>
    change({ turns: [...snapshot.turns, userSays(text, new Date().toISOString())] })
  const withdraw = (id: string) => {
    // Has to be looked up before the change below takes the message out. An unknown id gives
    // false, yet still raises the revision.
    const isThere = [...snapshot.queued, ...snapshot.unsent].some(message => message.id === id)
    // Generic so that each list keeps its own type of message.
    const others = <Message extends { id: string }>(messages: Message[]) =>
      messages.filter(one => one.id !== id)
    change({ queued: others(snapshot.queued), unsent: others(snapshot.unsent) })
    return isThere
  }
  return {
    calls,
    change,
    // Turns are emptied before the clone and put back through `brought`, which saves cloning them
    // at every read. The last `limit` turns are returned, while totalTurns still counts them all:
    // a limit of 2 on five turns gives the fourth and fifth.
    getConversation: async (sessionId, limit) => ({
      ...structuredClone({ ...snapshot, turns: [] }),
      sessionId,
      turns: snapshot.turns.slice(-limit).map(brought),
    }),
    // Nothing is sent on subscribing; the listener first hears of the next change.
    subscribe: (_, onChange) => {
      listeners.add(onChange)
      return () => listeners.delete(onChange)
    },
    send: noted('send', async (_: string, text: string): Promise<SendResult> => {
      if (snapshot.working) {
        // The message waits until someone acts on it. Nothing here sends the queue by itself, not
        // even when `working` turns false.
        change({ queued: [...snapshot.queued, { id: String(Math.random()), text }] })
        return { status: 'queued' }
      }
      say(text)
      // Reads the snapshot when the timer fires, not when the message was sent, so turns added
      // during the 400 ms are kept.
      setTimeout(() => change({ turns: [...snapshot.turns, agentAnswers(`You said: ${text}`)] }), 400)
      return { status: 'sent' }
    }),
    cancelQueued: async () => change({ queued: [] }),
    discardQueued: noted('discardQueued', async (_: string, id: string) => withdraw(id)),
    sendQueuedNow: noted('sendQueuedNow', async (_: string, id: string): Promise<SendResult> => {
      // Found before withdraw removes it, as its text is needed for the turn. Unlike with `send`,
      // no answer of the agent follows.
      const message = snapshot.queued.find(one => one.id === id)
      withdraw(id)
      if (message) say(message.text)
      return { status: 'sent' }
    }),
    interrupt: noted('interrupt', async (): Promise<StopResult> => {
      // Leaves the queued messages where they are.
      change({ working: false })
      return { status: 'stopped' }
    }),
    fork: noted('fork', async (_: string, request: unknown): Promise<ForkResult> => {
      // A short wait, so the chat can be seen while a fork is under way. No second conversation is
      // made.
      await new Promise(resolve => setTimeout(resolve, 300))
      return { status: 'forked', sessionId: 'new', name: 'Refund webhooks · thread', messageSent: !!request }
    }),
    getThreads: async () => [],
    subscribeThreads: () => () => {},
    answerPrompt: noted('answerPrompt', async (_: string, _answer: PromptAnswer): Promise<AnswerResult> => {
      // The question goes whatever the answer was; the answer itself can be read in `calls`.
      change({ prompt: null })
      return { status: 'answered' }
    }),
    attachFile: (sessionId, file) => box.attachFile(sessionId, file),
    // The ref "gone" gives the case of an image that can't be had. Any other ref draws the same
    // picture anew.
    getImage: async (_, ref) => (ref === 'gone' ? null : picture()),
    getToolOutput: async () => 'All of it.',
    listCommands: () => box.listCommands(),
    listBackgroundTasks: () => box.listBackgroundTasks(),
    searchFiles: (sessionId, query) => box.searchFiles(sessionId, query),
    listSessionMentions: (sessionId, query) => box.listSessionMentions(sessionId, query),
    openFile: noted('openFile', async () => {}),
    openLink: noted('openLink', () => {}),
    revealPath: noted('revealPath', async () => true),
    openPathInEditor: noted('openPathInEditor', async () => true),
    dictation: box.dictation,
  }
}
