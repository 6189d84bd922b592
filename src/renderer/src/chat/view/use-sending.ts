import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { type ChatCommand, terminalCommand } from '../../../../shared/conversation/chat-command'
import type { SendResult } from '../../../../shared/conversation/chat-result'
import type { ChatTransport, SendOptions } from '../../../../shared/conversation/chat-transport'
import { isCommandText } from '../../../../shared/conversation/own-words'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import {
  keepSent,
  leftQueue,
  SENT_WAIT_MS,
  showLeftQueue,
  showWhileSent,
  stillOnTheirWay,
  useSent,
  type Written,
} from './sent-store'

/** A message that left the queue may also have been taken back elsewhere. */
const LEFT_WAIT_MS = 3000

/** Many commands are done in a moment. Only those that take longer are shown on their way. */
const COMMAND_MS = 700

interface SendingOptions {
  sessionId: string
  transport: ChatTransport
  /** Null before the first. */
  snapshot: Written | null
  /** It was read long ago. */
  isOld: boolean
  onOpenTerminal(command: string): void
  refresh(): void
}

export function useSending(options: SendingOptions) {
  const { sessionId, transport, snapshot, isOld, onOpenTerminal, refresh } = options
  const sent = useSent(sessionId)
  const [now, setNow] = useState(Date.now)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each reading brings another one
  const readAt = useMemo(() => (isOld ? 0 : Date.now()), [snapshot, isOld])
  const onTheirWay = useMemo(() => stillOnTheirWay(sent, snapshot, readAt), [sent, snapshot, readAt])
  useEffect(() => {
    if (onTheirWay !== sent) keepSent(sessionId, onTheirWay)
  })
  const queue = useQueueWatch(
    transport,
    snapshot,
    (left, isSent) =>
      snapshot && showLeftQueue(sessionId, left, snapshot, id => (isSent(id) ? SENT_WAIT_MS : LEFT_WAIT_MS)),
  )
  const isOverdue = onTheirWay.some(({ at, waitMs }) => now - at >= waitMs)
  useEffect(() => {
    if (isOverdue) refresh()
  }, [isOverdue, refresh])
  const count = onTheirWay.length
  useEffect(() => {
    if (count === 0) return
    const look = () => setNow(Date.now())
    look()
    const commandTimer = setTimeout(look, COMMAND_MS)
    const timer = setInterval(look, 1000)
    return () => {
      clearTimeout(commandTimer)
      clearInterval(timer)
    }
  }, [count])

  const send = async (text: string, options?: SendOptions): Promise<SendResult> => {
    try {
      const result = await showWhileSent(sessionId, text, transport.send(sessionId, text, options), {
        snapshot,
      })
      if (result.status === 'sent' && isCommandText(text)) {
        const command = result.terminalOpened ?? terminalCommand(text, await commandsOf(transport, sessionId))
        if (command) onOpenTerminal(command)
      }
      return result
    } finally {
      refresh()
    }
  }
  const waiting = useMemo(
    () => onTheirWay.filter(({ text, at }) => !isCommandText(text) || now - at >= COMMAND_MS),
    [onTheirWay, now],
  )
  return { waiting, now, send, queue }
}

/** Tells of messages that have left the queue for the agent: until they are in the conversation, nobody else shows them. */
function useQueueWatch(
  transport: ChatTransport,
  snapshot: SendingOptions['snapshot'],
  /** `isSent` tells which of them the person has sent here, in the middle of the agent's work. */
  onLeft: (left: ConversationSnapshot['queued'], isSent: (id: string) => boolean) => void,
): Pick<ChatTransport, 'discardQueued' | 'sendQueuedNow'> & { count: number } {
  /** What doesn't wait any more for the end of the turn, whatever the last reading says: it is sent now, or taken back. */
  const [gone, setGone] = useState<readonly string[]>([])
  const before = useRef<Written>(undefined)
  const takenBack = useRef(new Set<string>())
  useLayoutEffect(() => {
    if (!snapshot) return
    const left = before.current
      ? leftQueue(before.current, snapshot).filter(({ id }) => !takenBack.current.has(id))
      : []
    before.current = snapshot
    if (left.length > 0) onLeft(left, id => gone.includes(id))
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
      discardQueued: async (sessionId, id, taken) => {
        takenBack.current.add(id)
        const isTakenBack = await transport.discardQueued(sessionId, id, taken)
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
