import { readToolInput } from './tool-input'
import { type ConversationTurn, INTERRUPTED_TEXT, type ToolPart, type TurnPart } from './turns'

/** What the person wrote in a turn, without the marks of interruptions. */
export function userTurnWords({ role, parts }: ConversationTurn): string {
  if (role !== 'user') return ''
  return parts
    .flatMap(part => (part.kind === 'text' && !INTERRUPTED_TEXT.test(part.text) ? part.text : []))
    .join('\n\n')
}

/** Claude Code writes what it was told in place of a "yes" into the result of the call. */
const TOLD = /^The user doesn't want to proceed .* the user said:\n(.+)$/s

/** What the person answered to questions and plans of the agent, and to calls that they didn't allow. */
export const toldWords = (parts: readonly TurnPart[]): string[] =>
  parts.flatMap(part => {
    if (part.kind !== 'tool') return []
    return (part.error ? TOLD.exec(part.output)?.[1] : answersOf(part)) || []
  })

/** Claude Code writes them as "question"="answer", one after another. */
function answersOf(tool: ToolPart): string {
  const { questions } = tool.name === 'AskUserQuestion' ? readToolInput(tool) : {}
  if (!Array.isArray(questions)) return ''
  const found = questions.map(Object).flatMap(({ question, header }) => {
    const mark = `"${question}"="`
    const start = tool.output.indexOf(mark)
    return start < 0 ? [] : { header, start, from: start + mark.length }
  })
  // Behind the last one, it tells its model what to do with them.
  const last = tool.output.lastIndexOf('". ') + 1 || tool.output.length
  const answers = found.map(({ header, from }, index) => {
    const end = found[index + 1]?.start ?? last
    const answer = tool.output.slice(from, end).replace(/"(?:, )?$/, '')
    return found.length > 1 && header ? `${header}: ${answer}` : answer
  })
  return answers.join('\n')
}

/** The clocks of a page, of Orvane and of an agent may differ. */
const CLOCK_SKEW_MS = 10_000

/** Whether a message has been in the conversation since it was sent. */
export function isWritten(text: string, sentAt: number, turns: readonly ConversationTurn[]): boolean {
  return turns.some(turn => {
    if (turn.role !== 'user' || userTurnWords(turn).trim() !== text.trim()) return false
    return turn.ts === null || Date.parse(turn.ts) >= sentAt - CLOCK_SKEW_MS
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
