import type { ShellPart } from '../../../shared/conversation/turns'
import { asRecord, type JsonRecord } from '../../disk/json-record'

const TEXT_BLOCKS: readonly unknown[] = ['input_text', 'output_text', 'text', 'summary_text']
const PICTURE_BLOCKS: readonly unknown[] = ['input_image', 'local_image']

/**
 * The text of a message, a summary or an output, which is plain text or a list of blocks. Of a user's message
 * only what the person typed: without the context that Codex records beside it and without the tags around
 * pictures, so that it equals the plain text that Codex logs of the same message.
 */
export function contentText(value: unknown, user = false): string {
  if (typeof value === 'string') return user && contextOnly(value) ? '' : value
  const blocks = blocksOf(value)
  const texts = blocks.filter((_, index) => !user || !isPictureTag(blocks, index)).map(blockText)
  return texts.filter(text => text !== undefined && !(user && contextOnly(text))).join('\n')
}

export function blocksOf(value: unknown): JsonRecord[] {
  return Array.isArray(value) ? value.map(asRecord) : []
}

export function blockText(block: JsonRecord): string | undefined {
  const text = block.text
  return typeof text === 'string' && TEXT_BLOCKS.includes(block.type) ? text : undefined
}

const PICTURE_OPENING = /^<image name=\[Image #\d+\](?: path="[^"\r\n]*")?>$/
const PICTURE_CLOSING = '</image>'

function isPictureTag(blocks: JsonRecord[], index: number): boolean {
  const { type, text } = blocks[index]!
  if (type !== 'input_text' || typeof text !== 'string') return false
  if (text === PICTURE_CLOSING) return PICTURE_BLOCKS.includes(blocks[index - 1]?.type)
  return PICTURE_OPENING.test(text) && PICTURE_BLOCKS.includes(blocks[index + 1]?.type)
}

const CONTEXT_TAGS = [
  'environment_context',
  'permissions instructions',
  'turn_aborted',
  'subagent_notification',
  'user_action',
]

/** Whether a text is nothing but context that Codex records as a user message. */
export function contextOnly(text: string): boolean {
  const trimmed = text.trim()
  return isProjectInstructions(trimmed) || CONTEXT_TAGS.some(tag => isElement(trimmed, tag))
}

const INSTRUCTIONS_HEAD = /^# AGENTS\.md instructions(?: for [^\r\n]*)?[\r\n]\s*<INSTRUCTIONS>/
const INSTRUCTIONS_END = '</INSTRUCTIONS>'

function isProjectInstructions(text: string): boolean {
  const head = INSTRUCTIONS_HEAD.exec(text)
  const end = text.lastIndexOf(INSTRUCTIONS_END)
  if (!head || end < head[0].length) return false
  const rest = text.slice(end + INSTRUCTIONS_END.length).trimStart()
  return rest === '' || isElement(rest, 'environment_context')
}

function isElement(text: string, tag: string): boolean {
  const opening = `<${tag}>`
  const closing = `</${tag}>`
  return text.length >= opening.length + closing.length && text.startsWith(opening) && text.endsWith(closing)
}

const QUESTION_REPLY =
  /^<\s*send_user_message_question_reply\s*>([\s\S]*)<\s*\/\s*send_user_message_question_reply\s*>$/

/** The person's answers, when a user message is the reply to questions that the agent asked. */
export function questionReply(text: string): string | undefined {
  const json = QUESTION_REPLY.exec(text.trim())?.[1]
  if (json === undefined) return undefined
  try {
    const answers = blocksOf(JSON.parse(json)).map(({ answer }) =>
      typeof answer === 'string' ? answer.trim() : '',
    )
    return answers.filter(answer => answer !== '').join('\n') || undefined
  } catch {
    return undefined
  }
}

const SHELL_COMMAND =
  /^<user_shell_command>\s*<command>\n?([\s\S]*?)\n?<\/command>\s*<result>\n?([\s\S]*)<\/result>\s*<\/user_shell_command>$/

/** The command that the person ran in place of a message, with what it printed. */
export function shellCommand(text: string): ShellPart | null {
  const [, command, result] = SHELL_COMMAND.exec(text.trim()) ?? []
  if (command === undefined || result === undefined) return null
  const end = result.indexOf('Output:\n')
  const stdout = (end < 0 ? result : result.slice(end + 'Output:\n'.length)).trimEnd()
  return { kind: 'shell', command, ...(stdout && { stdout }) }
}

/** A plan is part of an answer. Only Codex's own screen draws it apart. */
export const withoutPlanTags = (text: string) => text.replace(/^<\/?proposed_plan>\n?/gm, '')
