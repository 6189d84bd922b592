import type { AgentKind } from '../../../shared/agents'

/** An agent program that takes the id of its new conversation from its command line. */
interface CliToolConfig {
  name: AgentKind
  commands: readonly string[]
  sessionFlag: string
  /** With one of these the program needs no new id, or starts no conversation on the screen. */
  skipIfFlags: readonly string[]
  nonInteractiveSubcommands: readonly string[]
}

export const DEFAULT_CLI_TOOLS: readonly CliToolConfig[] = [
  {
    name: 'claude',
    commands: ['claude'],
    sessionFlag: '--session-id',
    skipIfFlags: [
      '--session-id',
      '--resume',
      '-r',
      '--continue',
      '-c',
      '-p',
      '--print',
      '-h',
      '--help',
      '--version',
    ],
    nonInteractiveSubcommands: ['install', 'uninstall', 'update', 'config', 'mcp', 'doctor', 'api-key'],
  },
]
