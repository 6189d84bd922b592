/*
 * Recognizes when the agent is given or reads a skill's instruction file. Three sources are
 * covered: a block in the person's message, a finished command, and a call that has yet to run.
 * They share one path check, which builds the record, and then set the name or status that fits
 * their source.
 */
import type { SkillRecord } from '../../../shared/conversation/turns'
import { asRecord, type JsonRecord } from '../../disk/json-record'

const MAX_PATH_CHARS = 4_096
const MAX_NAME_CHARS = 200

/** The skill whose instruction file a path names. */
export function skillDocument(path: unknown): SkillRecord | undefined {
  if (typeof path !== 'string' || path.length > MAX_PATH_CHARS || /[\r\n]/.test(path)) return undefined
  // Reversed, "/s/draw/SKILL.md" starts with "SKILL.md" and "draw"; a bare "SKILL.md" leaves the
  // folder undefined. Backslashes are replaced just for this split, and the record keeps the path
  // as given.
  const [file, folder] = path.replaceAll('\\', '/').split('/').reverse()
  if (file !== 'SKILL.md' || folder === undefined || !isSkillName(folder) || folder === '.') return undefined
  return { name: folder, path, evidence: 'instructions', status: 'loaded' }
}

function isSkillName(name: string): boolean {
  return name.length > 0 && name.length <= MAX_NAME_CHARS && !/[\r\n<>]/.test(name)
}

const SELECTED_HEAD = /^<skill>\s*<name>([^<>\r\n]*)<\/name>\s*<path>([^<>\r\n]*)<\/path>/
const SELECTED_END = '</skill>'

/** The skill whose instructions a message block hands to the agent because the person selected it. */
export function selectedSkill(text: string): SkillRecord | undefined {
  const element = text.trim()
  if (!element.endsWith(SELECTED_END)) return undefined
  const head = SELECTED_HEAD.exec(element)
  const name = head?.[1] ?? ''
  // When the head doesn't match, the path is undefined and no skill results. Otherwise the tag's
  // name replaces the folder's.
  const document = skillDocument(head?.[2])
  return document && isSkillName(name) ? { ...document, name } : undefined
}

/** The skills whose instructions a finished command read. */
export function codexReadSkills(item: JsonRecord): SkillRecord[] {
  const { type, parsed_cmd: commands, status, exit_code: code } = item
  if (type !== 'CommandExecution' || !Array.isArray(commands)) return []
  // A declined command or one without a numeric exit code proves no read, so it yields nothing.
  if ((status !== 'completed' && status !== 'failed') || typeof code !== 'number') return []
  return commands
    .map(asRecord)
    .map(command => (command.type === 'read' ? skillDocument(command.path) : undefined))
    .filter(skill => skill !== undefined)
    .map(skill => ({ ...skill, status: code === 0 ? 'loaded' : 'failed' }))
}

const READ_TOOLS = ['read_file', 'Read']
const SHELL_TOOLS = ['exec_command', 'shell_command', 'shell']

/** Whatever makes a command more than one plain program with its arguments. */
const SHELL_SYNTAX = /[\r\n;&|<>`$]/
/**
 * The pattern takes exactly one path, so "cat a b" fails at the end anchor. A quoted sed range
 * must close with the quote that opened it.
 */
const READ_COMMAND =
  /^(?:cat|head(?:\s+-n\s*\d+)?|sed\s+-n\s+(?<quote>['"]?)\d+(?:,\d+)?p\k<quote>)\s+(?:"(?<double>[^"]*)"|'(?<single>[^']*)'|(?<word>\S+))$/

/** The skill whose instructions a call is about to read. */
export function codexReadCall(name: string, args: JsonRecord): SkillRecord | undefined {
  const document = skillDocument(readPath(name, args))
  // Whether the read succeeds isn't known yet; takeOutput later changes the status to loaded or
  // failed.
  return document && { ...document, status: 'requested' }
}

function readPath(name: string, args: JsonRecord): unknown {
  if (READ_TOOLS.includes(name)) return args.file_path ?? args.path
  if (!SHELL_TOOLS.includes(name)) return undefined
  const command = args.cmd ?? args.command
  if (typeof command !== 'string' || SHELL_SYNTAX.test(command)) return undefined
  const read = READ_COMMAND.exec(command.trim())?.groups
  return read?.double ?? read?.single ?? read?.word
}
