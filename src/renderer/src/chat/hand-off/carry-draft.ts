import { create } from 'zustand'
import { agentName } from '../../../../shared/agents'
import type { ChatTransport } from '../../../../shared/conversation/chat-transport'
import { showHandoffNotice } from '../../ui/notices/handoff-notice'
import {
  appendDraft,
  readChatDraft,
  readDraft,
  replaceDraft,
  saveDraft,
  withMessage,
} from '../composer/drafts'

/** Words that weren't sent go with the person from the chat to the terminal and back. */

type View = 'chat' | 'terminal'
type Transport = Pick<
  ChatTransport,
  'getConversation' | 'lastConversation' | 'placeDraftInTerminal' | 'takeTerminalDraft'
>

const HANDOFF_TEXT = {
  busy: 'The terminal input line already has text — your Chat message stays in Chat.',
  question: 'A question is on screen in the terminal — your Chat message stays in Chat.',
  severalLines: 'There is text you were writing in the terminal (more than one line) — it stays there.',
  kept: 'There is text you were writing in the terminal — it stays there.',
}

/** Sessions whose words were put into the terminal. */
const placed = new Set<string>()

const MOMENT_MS = 300

/** Sessions whose words are on their way back, for longer than a moment now. */
export const useComingDrafts = create<Record<string, boolean>>(() => ({}))

/** The empty message box says that words are on their way to it. */
export function tellComing<Result>(sessionId: string, words: Promise<Result>): Promise<Result> {
  const sign = setTimeout(() => useComingDrafts.setState({ [sessionId]: true }), MOMENT_MS)
  return words.finally(() => {
    clearTimeout(sign)
    useComingDrafts.setState({ [sessionId]: false })
  })
}

/** The last turn of each session, with what takes its notice away. */
const turns = new Map<string, { endNotice?: () => void }>()

/** For a session that the person turns from one view to the other. It doesn't keep them waiting. */
export function carryDraft(transport: Transport, sessionId: string, from: View, to: View): void {
  if (from === to) return
  endTurn(sessionId)
  const turn: { endNotice?: () => void } = {}
  turns.set(sessionId, turn)
  const move = async () => {
    const notice = await (to === 'terminal' ? draftToTerminal : draftFromTerminal)(transport, sessionId)
    if (notice && turns.get(sessionId) === turn) turn.endNotice = showHandoffNotice(sessionId, notice)
  }
  move().catch(error => console.error('[chat] A draft could not be moved:', error))
}

/** The person is elsewhere by now: what became of the draft is of no use there, and covers what is. */
export function endTurn(sessionId: string): void {
  turns.get(sessionId)?.endNotice?.()
  turns.delete(sessionId)
}

/** Answers what the person should know of it. */
export async function draftToTerminal(transport: Transport, sessionId: string): Promise<string | null> {
  const draft = readDraft(sessionId)
  if (draft.trim() === '' || !transport.placeDraftInTerminal) return null
  const result = await transport.placeDraftInTerminal(sessionId, draft)
  if (result.status === 'placed') {
    placed.add(sessionId)
    // What was typed meanwhile stays.
    if (readDraft(sessionId) === draft) replaceDraft(sessionId, '')
    return null
  }
  if (result.status === 'busy') return HANDOFF_TEXT.busy
  if (result.status === 'unsupported') {
    // Read anew, it would be kept as what the chat showed last.
    const { agent } =
      transport.lastConversation?.(sessionId) ?? (await transport.getConversation(sessionId, 1))
    const stays = 'your unsent Chat message stays in Chat — it is not moved to the terminal.'
    return agent ? `${agentName(agent)}: ${stays}` : `Y${stays.slice(1)}`
  }
  return result.reason === 'awaiting_input' ? HANDOFF_TEXT.question : null
}

/** Answers what the person should know of it. */
export async function draftFromTerminal(transport: Transport, sessionId: string): Promise<string | null> {
  const wasEmpty = readDraft(sessionId).trim() === ''
  const isExpected = placed.delete(sessionId)
  const taking = transport.takeTerminalDraft?.(sessionId)
  const result = await (taking && isExpected ? tellComing(sessionId, taking) : taking)
  // Whoever turned in the middle of a sentence has gone on with it meanwhile.
  if (result?.status === 'moved' && wasEmpty) {
    saveDraft(
      sessionId,
      withMessage(readChatDraft(sessionId), result.text, (now, text) => text + now),
    )
  } else if (result?.status === 'moved') appendDraft(sessionId, result.text)
  if (result?.status !== 'left') return null
  return HANDOFF_TEXT[result.reason === 'several_lines' ? 'severalLines' : 'kept']
}

/**
 * Looks whether a stopped message was put back into the agent's input box, and takes it into the message box. "other": the
 * person was writing something else there.
 */
export async function draftBackAfterStop(
  transport: Transport,
  sessionId: string,
  sentText: string,
): Promise<'moved' | 'other' | 'none'> {
  if (!transport.takeTerminalDraft || sentText.trim() === '') return 'none'
  const taken = await transport.takeTerminalDraft(sessionId, sentText).catch(error => {
    console.error('[chat] The stopped message could not be looked for:', error)
    return null
  })
  if (taken?.status !== 'moved') return 'none'
  if (taken.text.trim() === sentText.trim()) {
    appendDraft(sessionId, taken.text)
    return 'moved'
  }
  // It was taken out of the terminal: if it can't go back there, the message box is where it isn't lost.
  const placed = await transport.placeDraftInTerminal?.(sessionId, taken.text).catch(() => null)
  if (placed?.status !== 'placed') appendDraft(sessionId, taken.text)
  return 'other'
}
