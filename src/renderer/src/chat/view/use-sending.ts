import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { create } from 'zustand'
import { type ChatCommand, terminalCommand } from '../../../../shared/conversation/chat-command'
import type { SendResult } from '../../../../shared/conversation/chat-result'
import type { ChatTransport, SendOptions } from '../../../../shared/conversation/chat-transport'
import { isCommandText, isWritten } from '../../../../shared/conversation/own-words'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import type { ConversationTurn } from '../../../../shared/conversation/turns'

const SENT_WAIT_MS = 60_000
/** A message that left the queue may also have been taken back elsewhere. */
const LEFT_WAIT_MS = 3000

/** A message that was sent and isn't in the conversation yet. */
export interface SentMessage {
  id: number
  text: string
  at: number
  /** It is shown until the conversation is read so much later, and doesn't have it. */
  waitMs: number
  /** What waited for the agent already, by id: the same words may. */
  queuedBefore: readonly string[]
}

let sentCount = 0
const NOTHING: readonly SentMessage[] = []

/** By session. Whoever leaves a chat while the line is broken and comes back still sees what is on its way. */
const useSentMessages = create<Record<string, readonly SentMessage[]>>(() => ({}))

const changeSent = (sessionId: string, change: (sent: readonly SentMessage[]) => readonly SentMessage[]) =>
  useSentMessages.setState(all => ({ [sessionId]: change(all[sessionId] ?? NOTHING) }))

interface SendingOptions {
  sessionId: string
  transport: ChatTransport
  turns: readonly ConversationTurn[]
  /** Null before the first. */
  snapshot: Pick<ConversationSnapshot, 'queued' | 'unsent' | 'turns' | 'totalTurns'> | null
  onOpenTerminal(command: string): void
  refresh(): void
}

export function useSending({ sessionId, transport, turns, snapshot, ...options }: SendingOptions) {
  const { onOpenTerminal, refresh } = options
  const sent = useSentMessages(all => all[sessionId] ?? NOTHING)
  const [now, setNow] = useState(Date.now)
  const lastSentText = useRef('')
  // biome-ignore lint/correctness/useExhaustiveDependencies: each reading brings another one
  const readAt = useMemo(Date.now, [snapshot])
  const waiting = sent.filter(
    message =>
      readAt - message.at < message.waitMs &&
      !isWritten(message.text, message.at, turns) &&
      !isInQueue(message, snapshot),
  )
  useEffect(() => {
    if (waiting.length < sent.length) changeSent(sessionId, () => waiting)
  })
  const show = (texts: string[], waitMs: number): number[] => {
    const queuedBefore = queueOf(snapshot).map(({ id }) => id)
    const messages = texts.map(text => ({ id: ++sentCount, text, at: Date.now(), waitMs, queuedBefore }))
    setNow(Date.now())
    changeSent(sessionId, sent => [...sent, ...messages])
    return messages.map(({ id }) => id)
  }
  const queue = useQueueWatch(transport, snapshot, texts => {
    // Another view of the chat may have heard of it first.
    const isNew = (text: string) => !sent.some(message => message.text === text)
    show(texts.filter(isNew), LEFT_WAIT_MS)
  })
  const isOverdue = waiting.some(({ at, waitMs }) => now - at >= waitMs)
  useEffect(() => {
    if (isOverdue) refresh()
  }, [isOverdue, refresh])
  const isWaiting = waiting.length > 0
  useEffect(() => {
    if (!isWaiting) return
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [isWaiting])

  const send = async (text: string, options?: SendOptions): Promise<SendResult> => {
    const isCommand = isCommandText(text)
    // On a bad connection, it may be on its way for long.
    const shown = isCommand ? [] : show([text], Infinity)
    const drop = () => changeSent(sessionId, messages => messages.filter(({ id }) => !shown.includes(id)))
    try {
      const result = await transport.send(sessionId, text, options)
      if (result.status === 'sent') lastSentText.current = text
      if (result.status === 'rejected') drop()
      else {
        // The queue or the conversation that has it may come later than this answer, on a connection of its own.
        const end = Date.now() + SENT_WAIT_MS
        changeSent(sessionId, messages =>
          messages.map(message =>
            shown.includes(message.id) ? { ...message, waitMs: end - message.at } : message,
          ),
        )
      }
      if (result.status === 'sent' && isCommand) {
        const command = terminalCommand(text, await commandsOf(transport, sessionId))
        if (command) onOpenTerminal(command)
      }
      return result
    } catch (error) {
      drop()
      throw error
    } finally {
      refresh()
    }
  }
  return { waiting, now, send, lastSentText, queue }
}

const queueOf = (snapshot: SendingOptions['snapshot']) =>
  snapshot ? [...snapshot.queued, ...snapshot.unsent] : []

const isInQueue = ({ text, queuedBefore }: SentMessage, snapshot: SendingOptions['snapshot']) =>
  queueOf(snapshot).some(queued => queued.text.trim() === text.trim() && !queuedBefore.includes(queued.id))

/** Tells of messages that have left the queue for the agent: until they are in the conversation, nobody else shows them. */
function useQueueWatch(
  transport: ChatTransport,
  snapshot: SendingOptions['snapshot'],
  onLeft: (texts: string[]) => void,
): Pick<ChatTransport, 'discardQueued' | 'sendQueuedNow'> & { count: number } {
  /** What doesn't wait any more for the end of the turn, whatever the last reading says: it is sent now, or taken back. */
  const [gone, setGone] = useState<readonly string[]>([])
  const before = useRef<Pick<ConversationSnapshot, 'queued' | 'totalTurns'>>({ queued: [], totalTurns: 0 })
  const takenBack = useRef(new Set<string>())
  useLayoutEffect(() => {
    if (!snapshot) return
    const { turns, totalTurns } = snapshot
    const newTurns = turns.slice(Math.max(0, before.current.totalTurns - (totalTurns - turns.length)))
    const stays = new Set(queueOf(snapshot).map(({ id }) => id))
    const left = before.current.queued.filter(
      ({ id, text }) =>
        !stays.has(id) &&
        !takenBack.current.has(id) &&
        !isCommandText(text) &&
        // A chat that was closed meanwhile may hear of both long after.
        !isWritten(text, 0, newTurns),
    )
    before.current = snapshot
    if (left.length > 0) onLeft(left.map(({ text }) => text))
  })
  const count = snapshot?.queued.filter(({ id }) => !gone.includes(id)).length ?? 0
  return useMemo(
    () => ({
      count,
      sendQueuedNow: (sessionId, id) => {
        const waitsAgain = () => setGone(ids => ids.filter(one => one !== id))
        setGone(ids => [...ids, id])
        const answer = transport.sendQueuedNow(sessionId, id)
        answer.then(({ status }) => status === 'rejected' && waitsAgain(), waitsAgain)
        return answer
      },
      discardQueued: async (sessionId, id) => {
        takenBack.current.add(id)
        const isTakenBack = await transport.discardQueued(sessionId, id)
        if (isTakenBack) setGone(ids => [...ids, id])
        return isTakenBack
      },
    }),
    [transport, count],
  )
}

async function commandsOf(transport: ChatTransport, sessionId: string): Promise<readonly ChatCommand[]> {
  try {
    return await transport.listCommands(sessionId)
  } catch (error) {
    console.warn('[chat] The commands could not be read:', error)
    return []
  }
}
