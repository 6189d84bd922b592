import { isCommandText, isPersonTurn, onlyInterruptMarker, sameWords, userTurnWords } from './own-words'
import type { ConversationTurn } from './turns'

/*
 * Claude Code puts a prompt that was stopped early back into its input box, and keeps it in its records as well. A chat
 * that took the words into the message box doesn't show them a second time.
 */

/** A prompt that came back after a stop. */
export interface ReturnedPrompt {
  /** As it was sent. */
  text: string
  /** The start of the turn that holds it; null while that turn isn't known. */
  ts: string | null
  /** While it isn't known: the start of the person's last turn before it. */
  after?: string | null
}

/** Words for the agent that the person wrote here. */
export const isPrompt = (turn: ConversationTurn) =>
  !turn.via && isPersonTurn(turn) && !isCommandText(userTurnWords(turn))

/**
 * The places of prompts that were never answered because the person stopped them and wrote again, with their marks. One
 * without a mark was left by an agent that ended, and stays.
 */
export function stoppedPromptTurns(turns: readonly ConversationTurn[]): Set<number> {
  const stopped = new Set<number>()
  for (const [index, turn] of turns.entries()) {
    if (!isPrompt(turn)) continue
    let next = index + 1
    while (turns[next] && onlyInterruptMarker(turns[next]!)) next++
    if (next > index + 1 && turns[next] && isPersonTurn(turns[next]!)) {
      for (let place = index; place < next; place++) stopped.add(place)
    }
  }
  return stopped
}

/** The places of the prompt with which the turns end, its own first, then those of the marks after it. */
export function returnedPromptTurns(
  turns: readonly ConversationTurn[],
  text: string,
  ts?: string,
): number[] | null {
  if (text.trim() === '') return null
  const place = turns.findLastIndex(turn => !onlyInterruptMarker(turn))
  const turn = turns[place]
  const isPrompt =
    turn?.role === 'user' && sameWords(userTurnWords(turn), text) && (ts === undefined || turn.ts === ts)
  return isPrompt ? turns.slice(place).map((_, offset) => place + offset) : null
}

/** What is known now of a prompt whose turn wasn't there yet. Null when another message came first. */
export function settleReturnedDraft(
  turns: readonly ConversationTurn[],
  prompt: ReturnedPrompt,
): ReturnedPrompt | null {
  if (prompt.ts !== null) return prompt
  const messages = turns.filter(isPersonTurn)
  const before = prompt.after ? messages.findIndex(({ ts }) => ts === prompt.after) : -1
  const next = messages[before + 1]
  if (!next) return prompt
  return next.ts !== null && sameWords(userTurnWords(next), prompt.text)
    ? { text: prompt.text, ts: next.ts }
    : null
}
