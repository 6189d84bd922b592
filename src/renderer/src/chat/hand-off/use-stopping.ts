import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { can } from '../../../../shared/agents'
import type { ChatTransport } from '../../../../shared/conversation/chat-transport'
import { isPersonTurn, onlyInterruptMarker, userTurnWords } from '../../../../shared/conversation/own-words'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import {
  type ReturnedPrompt,
  returnedPromptTurns,
  settleReturnedDraft,
} from '../../../../shared/conversation/stopped-prompts'
import { outgoingMessage } from '../composer/attachments'
import { readChatDraft } from '../composer/drafts'
import { draftBackAfterStop } from './carry-draft'

/** When a stopped message is looked for in the agent's input box: after the stop, and after each look in vain. */
const STOP_DRAFT_LOOKS = [400, 800, 1500]

/** Agents take a moment, and so does a phone's line. What still works then may have begun with the next message. */
const STOPS_WITHIN_MS = 4000
const LOOK_MS = 100
const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))

/** The prompts that came back into message boxes. They outlive their chats, but not the session's place in the window. */
const returnedPrompts = new Map<string, ReturnedPrompt>()

/** What was stopped and is looked for, also by the next chat of its session: whoever leaves at once finds it then. */
const soughtPrompts = new Map<string, string>()

export function forgetReturnedPrompt(sessionId: string): void {
  returnedPrompts.delete(sessionId)
  soughtPrompts.delete(sessionId)
}

interface StoppingOptions {
  sessionId: string
  transport: ChatTransport
  snapshot: ConversationSnapshot | null
  /** As the chat says. */
  working: boolean
  /** The first message that isn't in the conversation yet. */
  onItsWay: string | undefined
  refresh(): void
}

/** Stops the agent, and brings a prompt back that it hadn't begun to answer. */
export function useStopping(options: StoppingOptions) {
  const { sessionId, transport, snapshot, working, onItsWay, refresh } = options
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
    const draft = readChatDraft(sessionId)
    const text = outgoingMessage(draft.attachments, draft.text)
    const mayBeBack = returned === null && !snapshot!.working && can(snapshot!.agent, 'returnPrompts')
    if (mayBeBack && returnedPromptTurns(snapshot!.turns, text)) keep(latchOf(snapshot!.turns, text))
  })
  const isRead = snapshot !== null
  // After a new start of the page, the message box alone still has it.
  useLayoutEffect(() => {
    if (isRead) findInBox()
  }, [isRead])
  /** A look that is under way comes to nothing. */
  const pauseLooking = () => {
    attempt.current++
    clearTimeout(timer.current)
  }
  const endLooking = () => {
    pauseLooking()
    soughtPrompts.delete(sessionId)
  }

  const lookAfter = (own: number, text: string, [delay, ...more]: readonly number[]) => {
    if (delay === undefined) return void soughtPrompts.delete(sessionId)
    timer.current = setTimeout(async () => {
      const outcome = await draftBackAfterStop(transport, sessionId, text)
      if (outcome !== 'none') soughtPrompts.delete(sessionId)
      if (own !== attempt.current) return
      if (outcome === 'none') lookAfter(own, text, more)
      if (outcome === 'moved') keep(latchOf(latest.current?.turns ?? [], text))
    }, delay)
  }
  const goOnLooking = useEffectEvent(() => {
    const text = soughtPrompts.get(sessionId)
    if (text !== undefined) lookAfter(attempt.current, text, STOP_DRAFT_LOOKS)
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: when the chat comes, and when it goes
  useEffect(() => {
    goOnLooking()
    return pauseLooking
  }, [])
  /** Ends once the chat shows that it has stopped. What had ended by itself needs no words. */
  const stop = async (): Promise<string | null> => {
    endLooking()
    const own = attempt.current
    // Before the next message that waits is there.
    const text = unansweredPrompt(latest.current?.turns ?? [], onItsWay)
    if (can(latest.current?.agent, 'returnPrompts') && text) soughtPrompts.set(sessionId, text)
    const result = await transport.interrupt(sessionId).finally(refresh)
    if (own === attempt.current) {
      if (result.status !== 'stopped') soughtPrompts.delete(sessionId)
      else if (soughtPrompts.has(sessionId)) lookAfter(own, text, STOP_DRAFT_LOOKS)
    }
    const seen = latest.current
    const end = Date.now() + STOPS_WITHIN_MS
    // On a broken line, the chat says for longer what was.
    const mayChange = () => own === attempt.current && (latest.current === seen || Date.now() < end)
    while (isWorking.current && mayChange()) await pause(LOOK_MS)
    const isOver = result.status === 'stopped' || result.reason === 'not_working' || !isWorking.current
    return isOver ? null : result.message
  }
  return { returned: settled, stop, endLooking }
}

/** What an agent that is stopped now may give back: the words it hasn't answered, or those that it has only just got. */
function unansweredPrompt(turns: ConversationSnapshot['turns'], onItsWay = ''): string {
  const last = turns.findLast(turn => !onlyInterruptMarker(turn))
  const prompt = turns.findLast(turn => !turn.via && isPersonTurn(turn))
  return (last !== prompt && onItsWay) || (prompt ? userTurnWords(prompt) : onItsWay)
}

function latchOf(turns: ConversationSnapshot['turns'], text: string): ReturnedPrompt {
  const [place] = returnedPromptTurns(turns, text) ?? []
  const ts = place === undefined ? null : turns[place]!.ts
  return ts === null ? { text, ts, after: turns.findLast(isPersonTurn)?.ts ?? null } : { text, ts }
}
