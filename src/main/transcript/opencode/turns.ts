import type {
  ConversationTurn,
  PictureRef,
  SkillRecord,
  TextPart,
  ToolPart,
  TurnPart,
} from '../../../shared/conversation/turns'
import { beginning } from '../beginning'
import { asRecord, type JsonRecord } from '../json-record'
import { SUMMARY_CHARS, toolSummary, trimOutput } from '../tool-part'
import {
  type OpencodeMessage,
  opencodeImages,
  opencodeToolText,
  pictureRef,
  textsOf,
  toolPictures,
  wordsIn,
} from './message'
import { opencodeSkillInvocation } from './skill-prompt'

/** The conversation that the first `end` messages tell. */
export function opencodeTurns(
  messages: readonly OpencodeMessage[],
  end = messages.length,
): ConversationTurn[] {
  const builder = new TurnBuilder()
  for (const message of messages.slice(0, end)) builder.add(message)
  return builder.turns.filter(turn => turn.parts.length > 0)
}

class TurnBuilder {
  readonly turns: ConversationTurn[] = []
  /** When the person last wrote, in milliseconds since the epoch. */
  private askedAt: number | undefined
  /** Whether the last step finished its answer: the next one begins a turn. */
  private settled = false

  add(message: OpencodeMessage): void {
    const { role, summary } = message.data
    if (role === 'user') this.addPrompt(message)
    else if (role === 'assistant' && summary === true) this.addSummary(message)
    else if (role === 'assistant') this.addStep(message)
  }

  private addPrompt(message: OpencodeMessage): void {
    // The request to compact the conversation: nobody's words.
    if (message.parts.some(part => part.type === 'compaction')) return
    const { created } = timesOf(message)
    const parts = userParts(message)
    if (parts.length > 0) this.turns.push({ role: 'user', ts: isoText(created), parts })
    this.askedAt = created
    this.settled = false
  }

  private addSummary(message: OpencodeMessage): void {
    const text = textsOf(message.parts)
    if (text.trim() !== '') {
      const ts = isoText(timesOf(message).created)
      this.turns.push({ role: 'user', ts, parts: [{ kind: 'compact', text }] })
    }
    this.settled = true
  }

  private addStep(message: OpencodeMessage): void {
    const { created, completed } = timesOf(message)
    const stopped = message.data.finish === 'stop'
    const parts = stepParts(message)
    const last = parts.at(-1)
    if (stopped && last?.kind === 'text') last.phase = 'final_answer'

    let turn = this.turns.at(-1)
    if (turn?.role !== 'assistant' || this.settled) {
      turn = { role: 'assistant', ts: isoText(created), parts: [] }
      this.turns.push(turn)
    }
    turn.parts.push(...parts)
    const latest = isoText(completed ?? created)
    if (latest) turn.end_ts = latest
    delete turn.done
    if (stopped && completed !== undefined) {
      turn.done = { at: new Date(completed).toISOString() }
      const ms = completed - (this.askedAt ?? Date.parse(turn.ts ?? ''))
      if (ms >= 0) turn.done.ms = ms
    }
    this.settled = stopped
  }
}

/** The last moment that a date can hold. */
const MAX_TIME = 8.64e15

function timesOf({ data }: OpencodeMessage): { created?: number; completed?: number } {
  const { created, completed } = asRecord(data.time)
  return { created: timeIn(created), completed: timeIn(completed) }
}

function timeIn(value: unknown): number | undefined {
  return typeof value === 'number' && value > 0 && value <= MAX_TIME ? value : undefined
}

function isoText(time: number | undefined): string | null {
  return time === undefined ? null : new Date(time).toISOString()
}

function userParts(message: OpencodeMessage): TurnPart[] {
  const parts: TurnPart[] = opencodeImages(message).map((picture, index) => ({
    kind: 'image',
    ...pictureRef(message.id, index, picture),
  }))
  const typed = textsOf(message.parts.filter(part => part.synthetic !== true))
  if (typed.trim() !== '') parts.push({ kind: 'text', text: opencodeSkillInvocation(typed) })
  return parts
}

/** What one step of an answer shows: words, reasoning, calls and, when it failed, why. */
function stepParts(message: OpencodeMessage): TurnPart[] {
  const shown: TurnPart[] = []
  let pictures = 0
  message.parts.forEach((part, index) => {
    const { type, tool: name } = part
    const text = wordsIn(part.text)
    if (type === 'text' && text !== undefined) shown.push({ kind: 'text', text })
    if (type === 'reasoning' && text !== undefined) shown.push({ kind: 'thinking', text })
    if (type !== 'tool') return
    const images = toolPictures(part).map(picture => pictureRef(message.id, pictures++, picture))
    if (typeof name === 'string') shown.push(toolPart(name, part, `${message.id}:${index}`, images))
  })
  const error = errorPart(asRecord(message.data.error))
  return error ? [...shown, error] : shown
}

function toolPart(name: string, part: JsonRecord, ref: string, images: PictureRef[]): ToolPart {
  const state = asRecord(part.state)
  const input = asRecord(state.input)
  const skill = name === 'skill' ? toolSkill(input, state.status) : undefined
  const tool: ToolPart = {
    kind: 'tool',
    name,
    summary: skill?.name ?? callSummary(name, input),
    input: JSON.stringify(input, null, 2),
    output: '',
  }
  trimOutput(tool, opencodeToolText(part), ref)
  const outcome = toolState(state.status)
  if (outcome) tool.state = outcome
  if (outcome === 'error' || failedExit(asRecord(state.metadata).exit)) tool.error = true
  if (skill) tool.skill = skill
  if (images.length > 0) tool.images = images
  return tool
}

function callSummary(name: string, input: JsonRecord): string {
  const summary = toolSummary(name, input)
  const query = wordsIn(input.query)
  return summary === name && query !== undefined ? beginning(query, SUMMARY_CHARS) : summary
}

const SKILL_NAME = /^[^\r\n<>]{1,200}$/

function toolSkill(input: JsonRecord, status: unknown): SkillRecord | undefined {
  const name = [input.name, input.id].find(value => typeof value === 'string' && SKILL_NAME.test(value))
  if (typeof name !== 'string') return undefined
  const outcome = status === 'completed' ? 'loaded' : status === 'error' ? 'failed' : 'requested'
  return { name, evidence: 'invocation', status: outcome }
}

function toolState(status: unknown): ToolPart['state'] {
  if (status === 'pending' || status === 'running') return 'pending'
  if (status === 'completed') return 'ok'
  return status === 'error' ? 'error' : undefined
}

function failedExit(code: unknown): boolean {
  return typeof code === 'number' && code !== 0
}

/** A failed step's reason. That somebody stopped the agent is none. */
function errorPart(error: JsonRecord): TextPart | undefined {
  const name = wordsIn(error.name) ?? wordsIn(error.type) ?? ''
  const text = wordsIn(asRecord(error.data).message) ?? wordsIn(error.message)
  if (text === undefined || /abort|interrupt/i.test(name)) return undefined
  return { kind: 'text', text: `Error: ${text}` }
}
