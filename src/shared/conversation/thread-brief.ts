import { isCommandText } from './own-words'
import { type ConversationTurn, INTERRUPTED_TEXT } from './turns'

/** Stands before a reply thread's first message, so that the agent in it does the work itself. */
export const THREAD_BRIEF =
  "[Thread] You are a work session for this one reply: do the work yourself in this session, don't hand it to other sessions."

export const withThreadBrief = (text: string) => `${THREAD_BRIEF} ${text}`

/** Whether the person says something in a turn: no command's echo, and no mark of an interruption. */
export function holdsOwnWords({ role, parts }: ConversationTurn): boolean {
  if (role !== 'user') return false
  return parts.some(
    part =>
      part.kind === 'text' &&
      part.text.trim() !== '' &&
      !isCommandText(part.text) &&
      !INTERRUPTED_TEXT.test(part.text),
  )
}

/** Takes the brief off the messages that carry it and marks their turns. Other turns stay the same objects. */
export function stripThreadBrief(turns: readonly ConversationTurn[]): readonly ConversationTurn[] {
  let isChanged = false
  const stripped = turns.map(turn => {
    const index = turn.role === 'user' ? turn.parts.findIndex(({ kind }) => kind === 'text') : -1
    const part = turn.parts[index]
    const text = part?.kind === 'text' ? withoutBrief(part.text) : null
    if (part?.kind !== 'text' || text === null) return turn
    isChanged = true
    return { ...turn, threadBrief: THREAD_BRIEF, parts: turn.parts.with(index, { ...part, text }) }
  })
  return isChanged ? stripped : turns
}

function withoutBrief(text: string): string | null {
  const message = text.trimStart()
  if (!message.startsWith(THREAD_BRIEF)) return null
  const rest = message.slice(THREAD_BRIEF.length)
  const gap = /^[ \t]*(?:\r?\n)+|^[ \t]+/.exec(rest)
  return gap && rest.slice(gap[0].length)
}
