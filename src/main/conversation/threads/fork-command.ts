import type { AgentThatCan } from '../../../shared/agents'
import { decideAgentCommand, type ResolveAlias } from '../../../shared/commands/agent-command'
import { type LastCommand, lastCommandWords } from '../../../shared/commands/shell-lexer'

/** What Claude Code calls its permission modes on screen and in transcripts, and what its option takes. */
const CLAUDE_PERMISSION_MODES: Readonly<Record<string, string>> = {
  bypass: 'bypassPermissions',
  auto: 'auto',
  plan: 'plan',
  'accept edits': 'acceptEdits',
  "don't ask": 'dontAsk',
  'manual mode': 'default',
}

export function claudePermissionMode(words: string | null | undefined): string | null {
  const name = words?.trim().toLowerCase() ?? ''
  return Object.hasOwn(CLAUDE_PERMISSION_MODES, name) ? CLAUDE_PERMISSION_MODES[name]! : null
}

/** What to type to start the session's agent anew, and what to keep as the new session's start command. */
export function forkBaseCommand(
  agent: AgentThatCan<'fork'>,
  saved: string | undefined,
  resolveAlias: ResolveAlias,
): { input: string; stored: string } {
  const { inputCommand, storedCommand, confident } = decideAgentCommand(saved ?? agent, agent, resolveAlias)
  return { input: inputCommand, stored: confident ? storedCommand.trim() : inputCommand }
}

/** Starts the agent with its own copy of a conversation. The id must be one that needs no quotes. */
export function forkCommand(
  agent: AgentThatCan<'fork'>,
  input: string,
  conversationId: string,
  mode: string | null,
  resolveAlias: ResolveAlias,
): string {
  switch (agent) {
    case 'claude':
      return `${withPermissionMode(input, mode, resolveAlias)} --resume ${conversationId} --fork-session`
    case 'codex':
      return `${input} fork ${conversationId}`
  }
}

type Word = LastCommand['words'][number]

/** Puts the mode on a start command, in place of one that it or an alias carries. */
export function withPermissionMode(command: string, mode: string | null, resolveAlias: ResolveAlias): string {
  if (mode === null) return command
  const option = `--permission-mode ${mode}`
  const last = lastCommandWords(command)
  if (!last) return `${command} ${option}`
  const [program, ...rest] = last.words
  const words = [...programWords(program!, resolveAlias), ...withoutModeFlags(rest)]
  return `${command.slice(0, last.start)}${words.map(({ raw }) => raw).join(' ')} ${option}`
}

function programWords(program: Word, resolveAlias: ResolveAlias): Word[] {
  const expansion = program.text === 'claude' ? undefined : resolveAlias(program.text)
  const expanded = expansion === undefined ? null : lastCommandWords(expansion)
  if (!expanded || expansion!.slice(0, expanded.start).trim() !== '') return [program]
  const kept = withoutModeFlags(expanded.words)
  return kept.length > 0 && kept.length < expanded.words.length ? kept : [program]
}

function withoutModeFlags(words: readonly Word[]): Word[] {
  return words.filter(
    ({ text }, index) =>
      text !== '--dangerously-skip-permissions' &&
      text !== '--permission-mode' &&
      !text.startsWith('--permission-mode=') &&
      words[index - 1]?.text !== '--permission-mode',
  )
}
