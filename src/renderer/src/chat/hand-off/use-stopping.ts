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

interface Sought {
  text: string
  /** It is no message of the conversation. */
  isApart?: boolean
}

/** What was stopped and is looked for, also by the next chat of its session: whoever leaves at once finds it then. */
const soughtWords = new Map<string, Sought>()

export function forgetReturnedPrompt(sessionId: string): void {
  returnedPrompts.delete(sessionId)
  soughtWords.delete(sessionId)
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
    soughtWords.delete(sessionId)
  }

  const lookAfter = (own: number, sought: Sought, [delay, ...more]: readonly number[]) => {
    if (delay === undefined) return void soughtWords.delete(sessionId)
    timer.current = setTimeout(async () => {
      const outcome = await draftBackAfterStop(transport, sessionId, sought.text)
      if (outcome !== 'none') soughtWords.delete(sessionId)
      if (own !== attempt.current) return
      if (outcome === 'none') lookAfter(own, sought, more)
      if (outcome === 'moved' && !sought.isApart) keep(latchOf(latest.current?.turns ?? [], sought.text))
    }, delay)
  }
  const look = () => {
    const sought = soughtWords.get(sessionId)
    if (sought) lookAfter(attempt.current, sought, STOP_DRAFT_LOOKS)
  }
  const goOnLooking = useEffectEvent(look)
  /** For words that come back without a stop: answers that weren't sent off in the end, and prompts that were undone. */
  const lookFor = (text: string) => {
    endLooking()
    soughtWords.set(sessionId, { text, isApart: true })
    look()
  }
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
    if (can(latest.current?.agent, 'returnPrompts') && text) soughtWords.set(sessionId, { text })
    const result = await transport.interrupt(sessionId).finally(refresh)
    if (own === attempt.current) {
      if (result.status === 'stopped') look()
      else soughtWords.delete(sessionId)
    }
    if (result.status === 'rejected' && result.reason === 'not_stopped') return result.message
    const seen = latest.current
    const end = Date.now() + STOPS_WITHIN_MS
    // On a broken line, the chat says for longer what was.
    const mayChange = () => own === attempt.current && (latest.current === seen || Date.now() < end)
    while (isWorking.current && mayChange()) await pause(LOOK_MS)
    const isOver = result.status === 'stopped' || result.reason === 'not_working' || !isWorking.current
    return isOver ? null : result.message
  }
  return { returned: settled, stop, endLooking, lookFor }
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
