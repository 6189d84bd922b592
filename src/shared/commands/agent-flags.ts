/*
 * Sorts the words of a start command, per agent, by the values that follow them and by whether
 * they may be typed again. keptFlags in agent-command.ts looks a bare word up among the
 * subcommands, and a flag in the one-start, valueless, many-value and one-value tables, in that
 * order; a flag found nowhere makes it give up, and the agent's bare name is typed instead.
 * isTaskIn in agent-task.ts reads the flag tables too, but lets an unknown flag have one value. A
 * spelling can differ by agent: --add-dir takes one value for codex and several for claude.
 */
import type { AgentThatCan } from '../agents'

/** The agents whose start commands can be read word by word. */
export type CommandAgent = AgentThatCan<'keepFlags'>

/**
 * A table that lacks one of the agents does not compile, so an agent with nothing to list still
 * needs an empty set, as codex has in MANY_VALUES.
 */
type FlagTable = Readonly<Record<CommandAgent, ReadonlySet<string>>>

/** Flags followed by exactly one value. */
export const ONE_VALUE: FlagTable = {
  codex: new Set([
    '-c',
    '--config',
    '-m',
    '--model',
    '-p',
    '--profile',
    '-C',
    '--cd',
    '-s',
    '--sandbox',
    '-a',
    '--ask-for-approval',
    '-i',
    '--image',
    '--enable',
    '--disable',
    '--add-dir',
    '--remote',
    '--remote-auth-token-env',
    '--local-provider',
  ]),
  claude: new Set([
    '--plugin-dir',
    '--model',
    '--fallback-model',
    '-n',
    '--name',
    '--max-budget-usd',
    '--output-format',
    '--input-format',
    '--permission-mode',
    '--effort',
    '--agent',
    '--agents',
    '--settings',
    '--setting-sources',
    '--append-system-prompt',
    '--append-system-prompt-file',
    '--system-prompt',
    '--system-prompt-file',
  ]),
}

/** Flags followed by one value or more. */
export const MANY_VALUES: FlagTable = {
  codex: new Set(),
  claude: new Set([
    '--tools',
    '--file',
    '--add-dir',
    '--mcp-config',
    '--allowedTools',
    '--allowed-tools',
    '--disallowedTools',
    '--disallowed-tools',
    '--betas',
  ]),
}

/** Flags without a value. */
export const BOOLEAN: FlagTable = {
  codex: new Set([
    '--dangerously-bypass-approvals-and-sandbox',
    '--yolo',
    '--full-auto',
    '--oss',
    '--search',
    '--no-alt-screen',
    '--no-daemon',
    '--approve-for-me',
    '--strict-config',
    '--dangerously-bypass-hook-trust',
  ]),
  claude: new Set([
    '--dangerously-skip-permissions',
    '--allow-dangerously-skip-permissions',
    '--verbose',
    '--chrome',
    '--no-chrome',
    '--ide',
    '--strict-mcp-config',
    '--no-session-persistence',
    '--disable-slash-commands',
    '--include-partial-messages',
  ]),
}

/** Flags for one start alone: a conversation goes on where that has brought it. */
export const ONE_START: FlagTable = {
  codex: new Set(['--worktree']),
  claude: new Set(),
}

/** Subcommands that hold no conversation. */
export const NONINTERACTIVE: FlagTable = {
  codex: new Set([
    'exec',
    'e',
    'login',
    'logout',
    'mcp',
    'mcp-server',
    'app-server',
    'completion',
    'sandbox',
    'debug',
    'apply',
    'a',
    'cloud',
    'features',
    'fork',
    'help',
    'agents',
    'review',
    'queue',
    'update',
    'plugin',
    'remote-control',
    'doctor',
    'archive',
    'unarchive',
    'delete',
    'exec-server',
    'migrate-rollouts',
    'migrate-nfs-db',
  ]),
  claude: new Set(['install', 'uninstall', 'update', 'config', 'mcp', 'doctor', 'api-key']),
}
