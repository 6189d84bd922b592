/*
 * Turns response records into parts of the conversation. Messages go through the shared twin
 * check, while thinking and tool calls are added straight to the agent's current turn. A call and
 * its output are separate records: the call's part waits in the state's open calls under its id,
 * and the output later completes that same object in place. The call must therefore come before
 * its output.
 */
import type { SkillRecord, ToolPart } from '../../../shared/conversation/turns'
import { beginning } from '../../beginning'
import { isRecord, type JsonRecord, parseRecord, textOf } from '../../disk/json-record'
import { SUMMARY_CHARS, trimOutput } from '../tool-part'
import {
  codexCallFailed,
  execSummary,
  onlyPatch,
  patchFiles,
  patchText,
  questionTitles,
  spokenText,
} from './calls'
import { blocksOf, blockText, contentText, shellCommand } from './message-text'
import { phaseOf, takeMessage } from './messages'
import { addUserTurn, assistantTurn, type CodexParseState, touchAssistantTurn } from './parse-state'
import { codexReadCall, selectedSkill } from './skills'

export function takeResponse(
  state: CodexParseState,
  item: JsonRecord,
  time: string | null,
  metadata: JsonRecord,
): void {
  switch (item.type) {
    case 'message':
      if (metadata.compaction_output === true) {
        addUserTurn(state, { kind: 'compact', text: contentText(item.content) }, time)
      } else if (item.role === 'user') takeUserMessage(state, item.content, time)
      else if (item.role === 'assistant') takeAssistantMessage(state, item, time)
      return
    case 'reasoning':
      addThinking(state, contentText(item.summary), time)
      return
    case 'function_call':
      takeCall(state, item, item.arguments, time)
      return
    case 'custom_tool_call':
      takeCall(state, item, item.input, time)
      return
    case 'function_call_output':
    case 'custom_tool_call_output':
      takeOutput(state, textOf(item.call_id), contentText(item.output), time)
  }
}

function takeUserMessage(state: CodexParseState, content: unknown, time: string | null): void {
  // Content that isn't a list is wrapped as a single block, so both forms take the same path
  // below.
  const blocks = Array.isArray(content) ? blocksOf(content) : [{ type: 'input_text', text: content }]
  const typed: JsonRecord[] = []
  const skills: SkillRecord[] = []
  for (const block of blocks) {
    const skill = selectedSkill(blockText(block) ?? '')
    if (skill) skills.push(skill)
    else typed.push(block)
  }
  const text = contentText(typed, true)
  const shell = shellCommand(text)
  if (shell) addUserTurn(state, shell, time)
  else takeMessage(state, { role: 'user', text, source: 'response', time })
  // This must follow the prompt: with the user turn in place, assistantTurn opens a new turn
  // behind it for the skills. A skill with the same name and path is added once per turn.
  for (const skill of skills) {
    const { parts } = assistantTurn(state, time)
    const known = parts.some(
      part => part.kind === 'skill' && part.skill.name === skill.name && part.skill.path === skill.path,
    )
    if (!known) parts.push({ kind: 'skill', skill })
  }
}

function takeAssistantMessage(state: CodexParseState, item: JsonRecord, time: string | null): void {
  const text = contentText(item.content)
  if (item.channel === 'analysis') addThinking(state, text, time)
  else if ((item.recipient || 'all') === 'all') {
    takeMessage(state, { role: 'assistant', text, source: 'response', time, phase: phaseOf(item) })
  }
}

function addThinking(state: CodexParseState, text: string, time: string | null): void {
  if (text.trim() !== '') assistantTurn(state, time).parts.push({ kind: 'thinking', text })
}

function takeCall(state: CodexParseState, item: JsonRecord, input: unknown, time: string | null): void {
  // A script that does nothing but apply a patch takes the name apply_patch. The summary then
  // lists the patched files, and takeOutput can recognize a refusal by that name.
  const patch = item.name === 'exec' ? onlyPatch(textOf(input)) : undefined
  const name = patch === undefined ? textOf(item.name) || 'tool' : 'apply_patch'
  const raw = patch ?? textOf(input)
  const args = isRecord(input) ? input : (parseRecord(raw) ?? {})
  const text = spokenText(name, args)
  // A call that speaks to the person becomes plain text and is never opened, so its later output
  // finds no part and is dropped.
  if (text !== null) {
    assistantTurn(state, time).parts.push({ kind: 'text', text })
    return
  }
  const part: ToolPart = {
    kind: 'tool',
    name,
    summary: beginning(callSummary(name, raw, args) || name, SUMMARY_CHARS),
    input: Object.keys(args).length > 0 ? JSON.stringify(args, null, 2) : raw,
    output: '',
  }
  const skill = codexReadCall(name, args)
  if (skill) part.skill = skill
  assistantTurn(state, time).parts.push(part)

  const id = item.call_id
  // Without a text id no output can be matched, so the call stays without a pending state. If an
  // id is used again, the newer call replaces the older one in the map and receives the output.
  if (typeof id !== 'string') return
  state.openCalls.set(id, part)
  if (id === '') return
  part.call_id = id
  part.state = 'pending'
}

const SUMMARY_FIELDS = ['cmd', 'command', 'file_path', 'path', 'pattern', 'description', 'url']

/** One line that says what a call does; empty when nothing tells. */
function callSummary(name: string, raw: string, args: JsonRecord): string {
  // The most specific source wins: patched files, then the script, then question titles, then the
  // first string among the listed fields. Arguments {"path": "/x"} give "/x"; a command given as
  // an array is passed over.
  const files = patchFiles(patchText(raw) ?? '')
  if (files.length > 0) return files.join(', ')
  if (name === 'exec' && raw !== '') return execSummary(raw)
  const titles = name.startsWith('request_user_input') ? questionTitles(args) : []
  if (titles.length > 0) return titles.join(' · ')
  return textOf(SUMMARY_FIELDS.map(field => args[field]).find(value => typeof value === 'string'))
}

function takeOutput(state: CodexParseState, id: string, output: string, time: string | null): void {
  const part = state.openCalls.get(id)
  if (!part) return
  // Closing the call first makes a second output for the same id return early, without changing
  // the part or the turn's end.
  state.openCalls.delete(id)
  trimOutput(part, output, id)
  if (codexCallFailed(output)) part.error = true
  // Codex notes no more of an edit that the person has refused.
  if (part.name === 'apply_patch' && output.startsWith('aborted by user')) {
    Object.assign(part, { error: true, refused: true })
  }
  // The skill's status depends on part.error, so this has to come after both checks that can set
  // it.
  if (part.skill) part.skill.status = part.error ? 'failed' : 'loaded'
  delete part.state
  touchAssistantTurn(state, time)
}
