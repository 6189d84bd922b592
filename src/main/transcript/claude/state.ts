import type { ConversationTurn, ToolPart, TurnPart } from '../../../shared/conversation/turns'
import type { JsonRecord } from '../../disk/json-record'
import type { ParseState } from '../parser'

export interface ClaudeParseState extends ParseState {
  /** Calls that wait for their result, by tool_use id. */
  pending: Map<string, ToolPart>
  /** Every call with an id: a host's result may come after the call was answered. */
  calls: Map<string, ToolPart>
  /** The latest answer stopped in order to use a tool. */
  atWork: boolean
  /** The latest answer ended its turn. */
  completed: boolean
  /** The answer that was read last. Its parts are written one by one. */
  answerId: string
  /** Subagent notifications that were shown; each is written more than once. */
  noticed: Set<string>
  peersSeen: Set<string>
  lastPrompt: { turn: ConversationTurn; parentUuid: unknown; answered: boolean } | null
}

export function claudeParseState(): ClaudeParseState {
  return {
    turns: [],
    pending: new Map(),
    calls: new Map(),
    atWork: false,
    completed: false,
    answerId: '',
    noticed: new Set(),
    peersSeen: new Set(),
    lastPrompt: null,
  }
}

export function timeOf(record: JsonRecord): string | null {
  return typeof record.timestamp === 'string' ? record.timestamp : null
}

/** A notice that comes while the agent works must not split the turn it is working on. */
export function noticeAt({ turns, atWork }: ClaudeParseState): number {
  return atWork && turns.at(-1)?.role === 'assistant' ? turns.length - 1 : turns.length
}

export function addNotice(state: ClaudeParseState, ts: string | null, part: TurnPart): void {
  state.turns.splice(noticeAt(state), 0, { role: 'user', ts, parts: [part] })
}

export function assistantTurn(state: ClaudeParseState, ts: string | null, answerId = ''): ConversationTurn {
  const last = state.turns.at(-1)
  const goesOn = !state.completed || (answerId !== '' && answerId === state.answerId)
  state.answerId = answerId
  if (last?.role === 'assistant' && goesOn) return last
  const turn: ConversationTurn = { role: 'assistant', ts, parts: [] }
  state.turns.push(turn)
  return turn
}

/** The answer that a note after it is about: only notices and reports may stand between the two. */
export function answerBefore({ turns }: ClaudeParseState): ConversationTurn | undefined {
  const isAside = (part: TurnPart) => part.kind === 'notice' || part.kind === 'task_result'
  const turn = turns.findLast(({ role, parts }) => role === 'assistant' || !parts.every(isAside))
  return turn?.role === 'assistant' ? turn : undefined
}

/** A prompt sent again from the same point, before any answer, takes the place of the first one. */
export function pushPrompt(state: ClaudeParseState, record: JsonRecord, parts: TurnPart[]): void {
  const { turns, lastPrompt } = state
  const { parentUuid } = record
  if (
    lastPrompt &&
    !lastPrompt.answered &&
    typeof parentUuid === 'string' &&
    parentUuid === lastPrompt.parentUuid
  ) {
    const replaced = turns.lastIndexOf(lastPrompt.turn)
    if (replaced >= 0) turns.splice(replaced, 1)
  }
  const turn: ConversationTurn = { role: 'user', ts: timeOf(record), parts }
  turns.push(turn)
  state.lastPrompt = { turn, parentUuid, answered: false }
}
