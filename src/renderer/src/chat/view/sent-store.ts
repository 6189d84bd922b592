import { create } from 'zustand'
import type { SendResult } from '../../../../shared/conversation/chat-result'
import { isCommandText, isWritten, sameWords } from '../../../../shared/conversation/own-words'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'

/** An agent that is at work may take it up only after its next step. */
export const SENT_WAIT_MS = 60_000

/** A message that was sent and isn't in the conversation yet. */
export interface SentMessage {
  id: number
  text: string
  at: number
  /** It is shown until the conversation is read so much later, and doesn't have it. */
  waitMs: number
  /** Other waiting messages and turns, by name: those that were there before, and those that are an earlier message. */
  others: readonly string[]
  /** As it was called while it waited for the agent. */
  queueId?: string
}

export type Written = Pick<
  ConversationSnapshot,
  'conversation' | 'queued' | 'unsent' | 'turns' | 'totalTurns'
>

let sentCount = 0
const NOTHING: readonly SentMessage[] = []

/** By session. Whoever leaves a chat while the line is broken and comes back still sees what is on its way. */
const useSentMessages = create<Record<string, readonly SentMessage[]>>(() => ({}))

export const useSent = (sessionId: string) => useSentMessages(all => all[sessionId] ?? NOTHING)

const change = (sessionId: string, to: (sent: readonly SentMessage[]) => readonly SentMessage[]) =>
  useSentMessages.setState(all => ({ [sessionId]: to(all[sessionId] ?? NOTHING) }))

export const keepSent = (sessionId: string, messages: readonly SentMessage[]) =>
  change(sessionId, () => messages)

const newMessage = (
  text: string,
  snapshot: Written | null,
  waitMs: number,
  at = Date.now(),
): SentMessage => ({
  id: ++sentCount,
  text,
  at,
  waitMs,
  others: snapshot ? placesIn(snapshot).map(({ name }) => name) : [],
})

/** The messages that have left the queue between two readings, and are in the conversation no more than in it. */
export function leftQueue(before: Written, now: Written): ConversationSnapshot['queued'] {
  const { conversation, queued, unsent, turns, totalTurns } = now
  // The agent may have begun another conversation, in which every turn is new.
  const known = before.conversation === conversation ? before.totalTurns : 0
  const newTurns = turns.slice(Math.max(0, known - (totalTurns - turns.length)))
  const stays = new Set([...queued, ...unsent].map(({ id }) => id))
  // A chat that was closed meanwhile may hear of both long after.
  return before.queued.filter(
    ({ id, text }) => !stays.has(id) && !isCommandText(text) && !isWritten(text, 0, newTurns),
  )
}

/** Until they are in the conversation, nobody else shows them. */
export function showLeftQueue(
  sessionId: string,
  left: ConversationSnapshot['queued'],
  snapshot: Written,
  waitMs: (id: string) => number,
): void {
  change(sessionId, sent => {
    // Another view of the chat may have heard of it first.
    const unheard = left.filter(({ id }) => !sent.some(({ queueId }) => queueId === id))
    const messages = unheard.map(({ id, text }) => ({
      ...newMessage(text, snapshot, waitMs(id)),
      queueId: id,
    }))
    return [...messages, ...sent]
  })
}

/** Shows a message from now until it stands elsewhere, or is refused. */
export async function showWhileSent(
  sessionId: string,
  text: string,
  answer: Promise<SendResult>,
  { snapshot = null, at }: { snapshot?: Written | null; at?: number } = {},
): Promise<SendResult> {
  // On a bad connection, it may be on its way for long.
  const message = newMessage(text, snapshot, Infinity, at)
  change(sessionId, sent => [...sent, message])
  const drop = () => change(sessionId, sent => sent.filter(({ id }) => id !== message.id))
  try {
    const { status } = await answer
    if (status === 'rejected') drop()
    else {
      // The queue or the conversation that has it may come later than this answer, on a connection of its own. What a command
      // does needn't be in either.
      const more = status === 'sent' && isCommandText(text) ? 0 : SENT_WAIT_MS
      const waitMs = Date.now() + more - message.at
      change(sessionId, sent => sent.map(one => (one.id === message.id ? { ...one, waitMs } : one)))
    }
  } catch {
    drop()
  }
  return answer
}

/** What is still on its way when the conversation is read. The same words may be sent more than once. */
export function stillOnTheirWay(
  sent: readonly SentMessage[],
  snapshot: Written | null,
  readAt: number,
): readonly SentMessage[] {
  const places = snapshot ? placesIn(snapshot) : []
  const taken: string[] = []
  const left = sent.flatMap(message => {
    if (readAt - message.at >= message.waitMs) return []
    const others = [...message.others, ...taken]
    const own = places.find(({ name, holds }) => !others.includes(name) && holds(message))
    if (own) taken.push(own.name)
    if (own) return []
    return taken.length > 0 ? { ...message, others } : message
  })
  return left.length < sent.length ? left : sent
}

/** Where a message can stand that has arrived. */
function placesIn({ queued, unsent, turns, totalTurns }: Written) {
  const waiting = [...queued, ...unsent].map(({ id, text }) => ({
    name: id,
    holds: (message: SentMessage) => sameWords(text, message.text),
  }))
  const written = turns.flatMap((turn, index) =>
    turn.role === 'user'
      ? {
          name: `turn ${turn.ts ?? totalTurns - turns.length + index}`,
          holds: ({ text, at }: SentMessage) => isWritten(text, at, [turn]),
        }
      : [],
  )
  return [...waiting, ...written]
}

/** Whether a message comes to stand behind those that wait for the agent. */
export const isBehindQueue = ({ others, queueId }: SentMessage, queued: ConversationSnapshot['queued']) =>
  queueId === undefined && queued.some(({ id }) => others.includes(id))
