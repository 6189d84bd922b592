import { onlyInterruptMarker } from './own-words'
import { isAnswer } from './part-kinds'
import type { ConversationTurn, TurnPart } from './turns'

/** Whether the work after a turn's last answer starts unfolded: when the agent says something in it. */
export function workStartsOpen(parts: readonly TurnPart[]): boolean {
  const afterAnswer = parts.slice(parts.findLastIndex(isAnswer) + 1)
  return afterAnswer.some(part => part.kind === 'text' && part.text.trim() !== '')
}

/** A run of work as the chat draws it. */
interface WorkBlockState {
  /** The agent is working on it now. */
  live: boolean
  /** The agent waits for the person in it. */
  waiting: boolean
  /** The turn's last one. */
  last: boolean
}

export function workBlockStartsOpen(
  block: WorkBlockState,
  parts: readonly TurnPart[],
  foldWork: boolean,
): boolean {
  return foldWork ? block.waiting : block.live || (block.last && workStartsOpen(parts))
}

export type ToolCategory = 'edit' | 'read' | 'command' | 'other'

/** How a summary of work counts tools: one, several. */
export const CATEGORY_LABEL: Readonly<Record<ToolCategory, readonly [string, string]>> = {
  edit: ['edit', 'edits'],
  read: ['file read', 'file reads'],
  command: ['command', 'commands'],
  other: ['other tool', 'other tools'],
}

/** By the tool's name. A name that fits several counts as the first, so "write" is an edit also behind "read". */
export function categorize(name: string): ToolCategory {
  if (/edit|write|patch|create_file/i.test(name)) return 'edit'
  if (/^(?:read|glob|grep|ls|list|search|find|cat)/i.test(name)) return 'read'
  return /bash|command|shell|exec|eval|run/i.test(name) ? 'command' : 'other'
}

/** The tools with which agents keep their own plans; no summary counts them. */
export function isTodoTool(name: string): boolean {
  return /^(?:todo_?write|update_plan)$/i.test(name)
}

export function workFailed(parts: readonly TurnPart[]): number {
  return parts.filter(part => part.kind === 'tool' && part.error && !part.refused && !part.stopped).length
}

export function endedOnAnswer(turn: ConversationTurn): boolean {
  const last = turn.parts.at(-1)
  return last?.kind === 'text' && last.phase === 'final_answer'
}

/** Whether nothing more is to come in a conversation that ends on this turn. */
export const hasEndedTurn = (turn: ConversationTurn) =>
  turn.done !== undefined || endedOnAnswer(turn) || onlyInterruptMarker(turn)

/** Whether a tool of the turn has no result yet. */
export const hasOpenStep = ({ parts }: ConversationTurn) =>
  parts.some(part => part.kind === 'tool' && part.state === 'pending')

/** When the last words of a conversation were said, in milliseconds since the epoch; null when nobody has noted it. */
export function lastWordsAt(turns: readonly ConversationTurn[]): number | null {
  const last = turns.at(-1)
  const saidAt = Date.parse(last?.end_ts ?? last?.done?.at ?? last?.ts ?? '')
  return Number.isNaN(saidAt) ? null : saidAt
}

/** Whether a turn's work is still going on. `last` is for the conversation's last turn. */
export function isLiveWorkTurn(turn: ConversationTurn, last: boolean, working: boolean): boolean {
  return working && last && turn.role === 'assistant' && !endedOnAnswer(turn)
}
