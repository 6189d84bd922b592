import type { ConversationTurn, TextPart, ToolPart, TurnPart } from '../../../shared/conversation/turns'
import type { ParseState } from '../parser'

export interface CodexParseState extends ParseState {
  /** Calls that wait for their output, by call id. */
  openCalls: Map<string, ToolPart>
  recentMessages: RecentMessage[]
  taskStart: string | null
  activeTurnId: string | null
  /** Finished commands whose skill reads were taken. */
  skillItems: Set<string>
}

export interface RecentMessage {
  role: ConversationTurn['role']
  text: string
  source: MessageSource
  time: string | null
  paired: boolean
  part: TextPart
}

type MessageSource = 'event' | 'response'

export function newCodexState(): CodexParseState {
  return {
    turns: [],
    openCalls: new Map(),
    recentMessages: [],
    taskStart: null,
    activeTurnId: null,
    skillItems: new Set(),
  }
}

export function addUserTurn(state: CodexParseState, part: TurnPart, time: string | null): void {
  state.turns.push({ role: 'user', ts: time, parts: [part] })
}

/** The turn that takes what the agent adds now. Work after its completion reopens it. */
export function assistantTurn(state: CodexParseState, time: string | null): ConversationTurn {
  let turn = state.turns.at(-1)
  if (turn?.role !== 'assistant') {
    turn = { role: 'assistant', ts: state.taskStart ?? time, parts: [] }
    state.turns.push(turn)
  }
  if (time) turn.end_ts = time
  delete turn.done
  return turn
}

/** Something ended that belongs to the last turn, if that is the agent's. */
export function touchAssistantTurn(state: CodexParseState, time: string | null): void {
  const turn = state.turns.at(-1)
  if (turn?.role === 'assistant' && time) turn.end_ts = time
}
