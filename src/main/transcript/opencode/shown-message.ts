/*
 * Reduces a stored message to what the chat shows of it. `shownMessage` settles the kind first,
 * and `PARTS_OF` then picks the function that builds the parts. Tool outputs and pictures get
 * references made of the message id and a number, so the counting here has to agree with the order
 * in which they are looked up later. Values of an unexpected type are mostly dropped, since the
 * data is untyped JSON.
 */
import { fileMention, splitAppAttachments } from '../../../shared/conversation/file-mentions'
import type {
  PictureRef,
  SkillRecord,
  TextPart,
  ToolPart,
  TurnPart,
} from '../../../shared/conversation/turns'
import { beginning } from '../../beginning'
import { asRecord, isRecord, type JsonRecord, textOf } from '../../disk/json-record'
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

/** What a message adds to the conversation, without the long texts and pictures that are fetched when asked for. */
export interface ShownMessage {
  /** "none" adds nothing. */
  kind: 'prompt' | 'summary' | 'step' | 'none'
  parts: TurnPart[]
  /** In milliseconds since the epoch. */
  created: number | undefined
  /**
   * Undefined unless the message holds a usable time, as `timeIn` decides.
   */
  completed: number | undefined
  /** This step finished its answer. */
  stopped: boolean
  model: string | undefined
  tokens: JsonRecord | undefined
}

export function shownMessage(message: OpencodeMessage): ShownMessage {
  const { modelID, tokens, finish, time } = message.data
  const kind = kindOf(message)
  const stopped = kind === 'step' && finish === 'stop'
  // `PARTS_OF` has no entry for "none", so that kind must be caught before the lookup.
  const parts = kind === 'none' ? [] : PARTS_OF[kind](message)
  const last = parts.at(-1)
  // Marks the part in place. Thinking followed by text gets the phase on the text; a step that
  // ends with a tool call gets none.
  if (stopped && last?.kind === 'text') last.phase = 'final_answer'
  const { created, completed } = asRecord(time)
  return {
    kind,
    parts,
    created: timeIn(created),
    completed: timeIn(completed),
    stopped,
    model: wordsIn(modelID),
    tokens: isRecord(tokens) ? tokens : undefined,
  }
}

/**
 * For an assistant, nothing but the literal `true` makes a summary; every other value leaves a
 * step.
 */
function kindOf({ data, parts }: OpencodeMessage): ShownMessage['kind'] {
  if (data.role === 'assistant') return data.summary === true ? 'summary' : 'step'
  // The request to compact the conversation is nobody's words.
  return data.role === 'user' && !parts.some(part => part.type === 'compaction') ? 'prompt' : 'none'
}

const PARTS_OF = { prompt: userParts, summary: summaryParts, step: stepParts }

/**
 * Anchored at both ends: "[Image 2]" fits, "see [Image 2]" doesn't.
 */
const PICTURE_NAME = /^\[Image \d+\]$/

/** The last moment that a date can hold. */
const MAX_TIME = 8.64e15

/**
 * Zero, negative numbers, NaN and infinity fail the comparisons and become undefined; 8.64e15
 * itself still passes.
 */
function timeIn(value: unknown): number | undefined {
  return typeof value === 'number' && value > 0 && value <= MAX_TIME ? value : undefined
}

function summaryParts({ parts }: OpencodeMessage): TurnPart[] {
  const text = textsOf(parts)
  return text.trim() === '' ? [] : [{ kind: 'compact', text }]
}

function userParts(message: OpencodeMessage): TurnPart[] {
  // Synthetic parts add no words, but all parts go along as the second argument, since the paths
  // of the pictures are looked up in them.
  const typed = withPaths(textsOf(message.parts.filter(part => part.synthetic !== true)), message.parts)
  // Those are shown where the text names them.
  const attached = splitAppAttachments(typed).flatMap(piece => (typeof piece === 'string' ? [] : piece.path))
  // `index` counts the skipped pictures too, to stay in step with `opencodeImages`. If the text
  // names the first of two pictures, the second still gets index 1.
  const parts: TurnPart[] = opencodeImages(message).flatMap((picture, index) =>
    attached.includes(picture.path) ? [] : { kind: 'image', ...pictureRef(message.id, index, picture) },
  )
  // Only the end is trimmed, so a leading indent stays as typed.
  if (typed.trim() !== '') parts.push({ kind: 'text', text: opencodeSkillInvocation(typed.trimEnd()) })
  return parts
}

/** A pasted picture stands in the text as "[Image 1]". With its path, the message is the one that was sent. */
function withPaths(text: string, parts: readonly JsonRecord[]): string {
  // Each part replaces the first place where its name still stands. The replacement is a function
  // because a `$&` in a path would otherwise be read as a pattern.
  return parts.reduce((words, part) => {
    const { path, text } = asRecord(part.source)
    const name = textOf(asRecord(text).value)
    return PICTURE_NAME.test(name) && textOf(path)
      ? words.replace(name, () => fileMention(textOf(path)))
      : words
  }, text)
}

/** What one step of an answer shows: words, reasoning, calls and, when it failed, why. */
function stepParts(message: OpencodeMessage): TurnPart[] {
  const shown: TurnPart[] = []
  // Runs on across the calls of the message: two pictures in the first call and one in the second
  // are numbered 0, 1 and 2.
  let pictures = 0
  // `index` is the place among all parts, shown or not. For a text followed by a call, the
  // reference of the call ends in ":1".
  message.parts.forEach((part, index) => {
    const { type, tool: name } = part
    const text = wordsIn(part.text)
    if (type === 'text' && text !== undefined) shown.push({ kind: 'text', text })
    if (type === 'reasoning' && text !== undefined) shown.push({ kind: 'thinking', text })
    if (type !== 'tool') return
    // Comes before the check of the name, so that a call without one still uses up its numbers.
    const images = toolPictures(part).map(picture => pictureRef(message.id, pictures++, picture))
    if (typeof name === 'string') shown.push(toolPart(name, part, `${message.id}:${index}`, images))
  })
  const error = errorPart(asRecord(message.data.error))
  return error ? [...shown, error] : shown
}

const REFUSED = /^The user rejected permission to use this\b/

function toolPart(name: string, part: JsonRecord, ref: string, images: PictureRef[]): ToolPart {
  const state = asRecord(part.state)
  const input = callInput(asRecord(state.input))
  const skill = name === 'skill' ? toolSkill(input, state.status) : undefined
  const tool: ToolPart = {
    kind: 'tool',
    name,
    summary: skill?.name ?? callSummary(name, input),
    input: JSON.stringify(input, null, 2),
    output: '',
  }
  // Must run before the test for a refusal, which reads `tool.output`.
  trimOutput(tool, opencodeToolText(part), ref)
  const outcome = toolState(state.status)
  if (outcome) tool.state = outcome
  // A command can complete and still fail: status "completed" with exit code 1 gives state "ok"
  // and `error` true.
  if (outcome === 'error' || failedExit(asRecord(state.metadata).exit)) tool.error = true
  if (outcome === 'error' && REFUSED.test(tool.output)) tool.refused = true
  if (skill) tool.skill = skill
  if (images.length > 0) tool.images = images
  return tool
}

/** As other agents call them, so that the chat knows the file of a call and what it changes there. */
const FIELD_NAMES = new Map([
  ['filePath', 'file_path'],
  ['oldString', 'old_string'],
  ['newString', 'new_string'],
])

/**
 * Keys that aren't in the map stay as they are. Should two keys end up with the same name, the
 * later one wins.
 */
function callInput(input: JsonRecord): JsonRecord {
  return Object.fromEntries(Object.entries(input).map(([key, value]) => [FIELD_NAMES.get(key) ?? key, value]))
}

/**
 * A summary equal to the bare name tells nothing more, so the query takes its place, cut to
 * `SUMMARY_CHARS`.
 */
function callSummary(name: string, input: JsonRecord): string {
  const summary = toolSummary(name, input)
  const query = wordsIn(input.query)
  return summary === name && query !== undefined ? beginning(query, SUMMARY_CHARS) : summary
}

const SKILL_NAME = /^[^\r\n<>]{1,200}$/

/**
 * An unusable `name` falls through to `id`; with neither, the call is shown without a skill. Any
 * status besides "completed" and "error" counts as requested.
 */
function toolSkill(input: JsonRecord, status: unknown): SkillRecord | undefined {
  const name = [input.name, input.id].find(value => typeof value === 'string' && SKILL_NAME.test(value))
  if (typeof name !== 'string') return undefined
  const outcome = status === 'completed' ? 'loaded' : status === 'error' ? 'failed' : 'requested'
  return { name, evidence: 'invocation', status: outcome }
}

/**
 * An unknown status gives undefined, and `toolPart` then sets no state.
 */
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
  // The name is matched in any case and at any place, so "AbortError" is dropped as well as
  // "interrupted".
  const name = wordsIn(error.name) ?? wordsIn(error.type) ?? ''
  const text = wordsIn(asRecord(error.data).message) ?? wordsIn(error.message)
  if (text === undefined || /abort|interrupt/i.test(name)) return undefined
  return { kind: 'text', text: `Error: ${text}` }
}
