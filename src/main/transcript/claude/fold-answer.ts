/*
 * Folds one assistant record into the conversation: its blocks become parts of an assistant turn,
 * and its stop reason tells whether the agent is still at work. Tool calls are also kept in
 * state.pending and state.calls, where the code that reads results finds them by id. The flags on
 * the state have to be set before the blocks are read, since a text's phase depends on them.
 */
import type { ToolPart, TurnPart } from '../../../shared/conversation/turns'
import { asRecord, type JsonRecord, textOf } from '../../disk/json-record'
import { toolSummary } from '../tool-part'
import { messageContent } from './blocks'
import { invokedSkill } from './commands'
import { assistantTurn, type ClaudeParseState, timeOf } from './state'

/** What Claude Code itself writes in place of an answer ... */
const OWN_WORDS = '<synthetic>'
/** ... such as this, after a turn that was cut short. */
const NOTHING_SAID = 'No response requested.'

export function foldAssistant(state: ClaudeParseState, record: JsonRecord): void {
  const content = messageContent(record)
  if (!Array.isArray(content)) return
  const ts = timeOf(record)
  const { id, model } = asRecord(record.message)
  // Such a record only ends the work: it adds no turn and doesn't mark the last prompt as
  // answered.
  if (model === OWN_WORDS && content.some(block => asRecord(block).text === NOTHING_SAID)) {
    state.atWork = false
    return
  }
  if (state.lastPrompt) state.lastPrompt.answered = true
  const turn = assistantTurn(state, ts, textOf(id))

  const stopReason = asRecord(record.message).stop_reason ?? null
  const callsTool = content.some(block => asRecord(block).type === 'tool_use')
  state.completed = stopReason === 'end_turn'
  // A missing stop reason counts as null, and then a tool_use block decides: with one the agent is
  // at work, with text alone it is neither at work nor completed.
  state.atWork = stopReason === 'tool_use' || (stopReason === null && callsTool)
  if (ts !== null) turn.end_ts = ts

  for (const block of content) {
    const part = answerPart(state, record, asRecord(block))
    if (part) turn.parts.push(part)
  }
}

function answerPart(state: ClaudeParseState, record: JsonRecord, block: JsonRecord): TurnPart | null {
  switch (block.type) {
    case 'text': {
      const { text } = block
      if (typeof text !== 'string' || text === '') return null
      return state.completed ? { kind: 'text', text, phase: 'final_answer' } : { kind: 'text', text }
    }
    case 'thinking': {
      const text = [block.thinking, block.text].find(value => typeof value === 'string')
      if (!text) return null
      // Under this setting thinking is shown as commentary text; blank thinking still becomes a
      // thinking part.
      if (record.thinkingDisplay === 'updates' && text.trim() !== '') {
        return { kind: 'text', text, phase: 'commentary' }
      }
      return { kind: 'thinking', text }
    }
    case 'tool_use':
      return typeof block.name === 'string' ? openCall(state, block.name, block) : null
    default:
      return null
  }
}

function openCall(state: ClaudeParseState, name: string, block: JsonRecord): ToolPart {
  const input = asRecord(block.input)
  // The turn and both maps share this one object, so a result written to it later shows up in the
  // turn.
  const tool: ToolPart = {
    kind: 'tool',
    name,
    summary: toolSummary(name, input),
    input: JSON.stringify(input, null, 2),
    output: '',
  }
  const skill = invokedSkill(name, input)
  if (skill) {
    tool.skill = skill
    tool.summary = skill.name
  }
  const id = textOf(block.id)
  // A call with an empty id gets no state, so nothing shows it as waiting for a result.
  if (id !== '') {
    tool.call_id = id
    tool.state = 'pending'
    state.calls.set(id, tool)
  }
  state.pending.set(id, tool)
  return tool
}
