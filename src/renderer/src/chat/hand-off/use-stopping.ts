import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { can } from '../../../../shared/agents'
import type { ChatTransport } from '../../../../shared/conversation/chat-transport'
import { isPersonTurn } from '../../../../shared/conversation/own-words'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import {
  type ReturnedPrompt,
  returnedPromptTurns,
  settleReturnedDraft,
} from '../../../../shared/conversation/stopped-prompts'
import { readDraft } from '../composer/drafts'
import { draftBackAfterStop } from './carry-draft'

/** When a stopped message is looked for in the agent's input box: after the stop, and after each look in vain. */
const STOP_DRAFT_LOOKS = [400, 800, 1500]

/** Agents take a moment, and so does a phone's line. What still works then may have begun with the next message. */
const STOPS_WITHIN_MS = 4000
const LOOK_MS = 100
const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))

/** The prompts that came back into message boxes. They outlive their chats, but not the session's place in the window. */
const returnedPrompts = new Map<string, ReturnedPrompt>()

export const forgetReturnedPrompt = (sessionId: string) => void returnedPrompts.delete(sessionId)

interface StoppingOptions {
  sessionId: string
  transport: ChatTransport
  snapshot: ConversationSnapshot | null
  /** As the chat says. */
  working: boolean
  /** The last message that reached the agent. */
  lastSentText: { readonly current: string }
  refresh(): void
}

/** Stops the agent, and brings a prompt back that it hadn't begun to answer. */
export function useStopping(options: StoppingOptions) {
  const { sessionId, transport, snapshot, working, lastSentText, refresh } = options
  const [returned, setReturned] = useState(() => returnedPrompts.get(sessionId) ?? null)
  const attempt = useRef(0)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const latest = useRef(snapshot)
  latest.current = snapshot
  const isWorking = useRef(working)
  isWorking.current = working

  const keep = (prompt: ReturnedPrompt | null) => {
    if (prompt) returnedPrompts.set(sessionId, prompt)
    else returnedPrompts.delete(sessionId)
    setReturned(prompt)
  }
  const turns = snapshot?.turns
  const settled = returned && turns ? settleReturnedDraft(turns, returned) : returned
  useEffect(() => {
    if (settled !== returned) keep(settled)
  })
  const findInBox = useEffectEvent(() => {
    const text = readDraft(sessionId)
    const mayBeBack = returned === null && !snapshot!.working && can(snapshot!.agent, 'returnPrompts')
    if (mayBeBack && returnedPromptTurns(snapshot!.turns, text)) keep(latchOf(snapshot!.turns, text))
  })
  const isRead = snapshot !== null
  // After a new start of the page, the message box alone still has it.
  useLayoutEffect(() => {
    if (isRead) findInBox()
  }, [isRead])
  /** A look that is under way comes to nothing. */
  const endLooking = () => {
    attempt.current++
    clearTimeout(timer.current)
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: when the chat goes
  useEffect(() => endLooking, [])

  const lookAfter = (own: number, text: string, [delay, ...more]: readonly number[]) => {
    if (delay === undefined) return
    timer.current = setTimeout(async () => {
      const outcome = await draftBackAfterStop(transport, sessionId, text)
      if (own !== attempt.current) return
      if (outcome === 'none') lookAfter(own, text, more)
      if (outcome === 'moved') keep(latchOf(latest.current?.turns ?? [], text))
    }, delay)
  }
  /** Ends once the chat shows that it has stopped. */
  const stop = async (): Promise<string | null> => {
    endLooking()
    const own = attempt.current
    const result = await transport.interrupt(sessionId).finally(refresh)
    if (result.status !== 'stopped') return result.message
    const text = lastSentText.current
    if (own === attempt.current && can(latest.current?.agent, 'returnPrompts') && text) {
      lookAfter(own, text, STOP_DRAFT_LOOKS)
    }
    const end = Date.now() + STOPS_WITHIN_MS
    while (isWorking.current && Date.now() < end) await pause(LOOK_MS)
    return null
  }
  return { returned: settled, stop, endLooking }
}

function latchOf(turns: ConversationSnapshot['turns'], text: string): ReturnedPrompt {
  const [place] = returnedPromptTurns(turns, text) ?? []
  const ts = place === undefined ? null : turns[place]!.ts
  return ts === null ? { text, ts, after: turns.findLast(isPersonTurn)?.ts ?? null } : { text, ts }
}
