import type { SkillRecord } from '../../../shared/conversation/turns'
import type { JsonRecord } from '../../disk/json-record'
import { messageContent } from './blocks'
import { bashStreams } from './tagged-text'

/**
 * Built-in commands: they steer Claude Code itself, so their echo is no prompt. The list differs on purpose
 * from the commands that the chat's menu offers.
 */
const CLAUDE_COMMANDS: ReadonlySet<string> = new Set([
  'add-dir',
  'agents',
  'bashes',
  'bug',
  'clear',
  'compact',
  'config',
  'context',
  'cost',
  'doctor',
  'exit',
  'export',
  'help',
  'hooks',
  'ide',
  'init',
  'install-github-app',
  'login',
  'logout',
  'mcp',
  'memory',
  'model',
  'output-style',
  'permissions',
  'plugin',
  'pr-comments',
  'privacy-settings',
  'release-notes',
  'resume',
  'rewind',
  'status',
  'statusline',
  'terminal-setup',
  'todos',
  'upgrade',
  'usage',
  'vim',
  'fast',
  'goal',
])

const CONTEXT_CLEAR =
  /^\s*<command-name>\s*\/clear\s*<\/command-name>\s*(?:<command-message>clear<\/command-message>\s*)?(?:<command-args>\s*<\/command-args>\s*)?$/

/** Whether the person emptied the conversation with "/clear". */
export function isContextClear(record: JsonRecord): boolean {
  if (record.type !== 'user' || record.isMeta === true || record.isCompactSummary === true) return false
  const content = messageContent(record)
  if (typeof content !== 'string' || !content.includes('/clear')) return false
  return (record.message as JsonRecord).role === 'user' && CONTEXT_CLEAR.test(content)
}

const COMMAND_ECHO =
  /^<command-message>([\p{L}\p{N}_:-]+)<\/command-message>\s*<command-name>\/([\p{L}\p{N}_:-]+)<\/command-name>(?:\s*<command-args>([\s\S]*)<\/command-args>)?$/u

interface CommandEcho {
  /** The command as the person typed it. */
  text: string
  skill: SkillRecord
}

/** A command of the person's own, or a skill, that was called by name; it is shown as a prompt. */
export function claudeCommandEcho(text: string): CommandEcho | null {
  const trimmed = text.trim()
  if (!trimmed.startsWith('<command-message>')) return null
  const [, message, name, args = ''] = COMMAND_ECHO.exec(trimmed) ?? []
  if (name === undefined || name !== message || CLAUDE_COMMANDS.has(name)) return null
  return {
    text: `/${name} ${args.trim()}`.trimEnd(),
    skill: { name, evidence: 'invocation', status: 'requested' },
  }
}

/** Whether Claude Code wrote a user record itself: what a person sends has one of these fields. */
export function isOwnRecord(record: JsonRecord): boolean {
  return record.origin === undefined && record.permissionMode === undefined
}

const COMMAND_OPENERS = ['<command-', '<local-command', '<task-'] as const

/** Whether a text is what Claude Code notes about commands and tasks, and so no prompt. */
export function isCommandEntry(text: string, record: JsonRecord): boolean {
  if (COMMAND_OPENERS.some(opener => text.startsWith(opener))) return claudeCommandEcho(text) === null
  return isOwnRecord(record) && text.trimStart().startsWith('<bash-std') && bashStreams(text) !== null
}

/** The skill that a tool call loads, if it does. */
export function invokedSkill(tool: string, input: JsonRecord): SkillRecord | null {
  const { skill } = input
  if (tool !== 'Skill' || typeof skill !== 'string' || !/^[^\r\n<>]{1,200}$/.test(skill)) return null
  return { name: skill, evidence: 'invocation', status: 'requested' }
}
