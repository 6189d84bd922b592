import { useEffect, useRef, useState } from 'react'
import type { ChatCommand } from '../../../../shared/conversation/chat-command'
import { terminalCommand } from '../../../../shared/conversation/chat-command'
import type { SendResult } from '../../../../shared/conversation/chat-result'
import type { ChatTransport, SendOptions } from '../../../../shared/conversation/chat-transport'
import { isCommandText, userTurnWords } from '../../../../shared/conversation/own-words'
import type { ConversationTurn } from '../../../../shared/conversation/turns'

const SENT_WAIT_MS = 60_000
/** The clocks of the two sides may differ. */
const CLOCK_SKEW_MS = 10_000

/** A message that was sent and isn't in the conversation yet. */
export interface SentMessage {
  id: number
  text: string
  at: number
}

let sentCount = 0

interface SendingOptions {
  sessionId: string
  transport: ChatTransport
  turns: readonly ConversationTurn[]
  onOpenTerminal(command: string): void
  refresh(): void
}

export function useSending({ sessionId, transport, turns, onOpenTerminal, refresh }: SendingOptions) {
  const [sent, setSent] = useState<readonly SentMessage[]>([])
  const [now, setNow] = useState(Date.now)
  const lastSentText = useRef('')
  const waiting = sent.filter(message => now - message.at < SENT_WAIT_MS && !isWritten(message, turns))
  useEffect(() => {
    if (waiting.length < sent.length) setSent(waiting)
  })
  const isWaiting = waiting.length > 0
  useEffect(() => {
    if (!isWaiting) return
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [isWaiting])

  const send = async (text: string, options?: SendOptions): Promise<SendResult> => {
    const id = ++sentCount
    const isCommand = isCommandText(text)
    const drop = () => setSent(messages => messages.filter(message => message.id !== id))
    if (!isCommand) {
      setNow(Date.now())
      setSent(messages => [...messages, { id, text, at: Date.now() }])
    }
    try {
      const result = await transport.send(sessionId, text, options)
      if (result.status !== 'sent') drop()
      else lastSentText.current = text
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
  return { waiting, now, send, lastSentText }
}

function isWritten({ text, at }: SentMessage, turns: readonly ConversationTurn[]): boolean {
  return turns.some(turn => {
    if (turn.role !== 'user' || userTurnWords(turn).trim() !== text.trim()) return false
    return turn.ts === null || Date.parse(turn.ts) >= at - CLOCK_SKEW_MS
  })
}

/** Asked for once a session. */
const commandLists = new Map<string, Promise<ChatCommand[]>>()

function commandsOf(transport: ChatTransport, sessionId: string): Promise<ChatCommand[]> {
  const known = commandLists.get(sessionId)
  if (known) return known
  const list = transport.listCommands(sessionId).then(
    commands => commands.filter(({ source }) => source !== 'notice'),
    error => {
      console.warn('[chat] The commands could not be read:', error)
      return []
    },
  )
  commandLists.set(sessionId, list)
  return list
}
