import { cleanTerminalText } from '../text/terminal-input'
import { type ConversationTurn, INTERRUPTED_TEXT } from './turns'

/** What the person wrote in a turn, without the marks of interruptions. */
export function userTurnWords({ role, parts }: ConversationTurn): string {
  if (role !== 'user') return ''
  return parts
    .flatMap(part => (part.kind === 'text' && !INTERRUPTED_TEXT.test(part.text) ? part.text : []))
    .join('\n\n')
}

/**
 * The same for a message and for what its agent wrote down of it: that may have other blanks, accents joined to their letters, and
 * nothing without a width. `api-inputs.json` keeps hashes of it.
 */
export const foldWords = (text: string) =>
  cleanTerminalText(text)
    .normalize('NFC')
    .replace(/\p{Cf}/gu, '')
    .replace(/\s+/g, ' ')
    .trim()

export const sameWords = (a: string, b: string) => foldWords(a) === foldWords(b)

/** The clocks of a page, of Orvane and of an agent may differ. */
const CLOCK_SKEW_MS = 10_000

/** Whether a message has been in the conversation since it was sent. */
export function isWritten(text: string, sentAt: number, turns: readonly ConversationTurn[]): boolean {
  return turns.some(turn => {
    const isLater = turn.ts === null || Date.parse(turn.ts) >= sentAt - CLOCK_SKEW_MS
    return turn.role === 'user' && isLater && sameWords(userTurnWords(turn), text)
  })
}

/** Whether somebody says something in a turn, in contrast to notices and marks. */
export const isPersonTurn = (turn: ConversationTurn) => userTurnWords(turn).trim() !== ''

/** Whether a turn says only that the one before it was stopped. */
export const onlyInterruptMarker = ({ role, parts }: ConversationTurn) =>
  role === 'user' &&
  parts.length > 0 &&
  parts.every(part => part.kind === 'text' && INTERRUPTED_TEXT.test(part.text))

/** A command for the agent's program, or a line for its shell. */
export const isCommandText = (text: string) => /^\s*[/!]/.test(text)

/** The places of the turns that answer what came from another session. */
export function apiReplyTurns(turns: readonly ConversationTurn[]): Set<number> {
  const replies = new Set<number>()
  let isInReply = false
  for (const [index, turn] of turns.entries()) {
    if (isPersonTurn(turn)) isInReply = turn.via !== undefined
    else if (isInReply) replies.add(index)
  }
  return replies
}
