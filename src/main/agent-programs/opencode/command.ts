/*
 * Judges a command line of OpenCode: whether it holds a conversation on the screen, how to start
 * it again without its old session and prompt, and which session it names. For the first two, the
 * words are cut at the prompt, so that none of its text passes for a subcommand or flag.
 */
import { OPENCODE_SESSION_ID } from '../../../shared/conversation-ids'
import { argumentsOf, flagOf, startCommand } from '../command-words'

/** Words with which OpenCode holds no conversation on the screen. */
const NOT_INTERACTIVE: ReadonlySet<string> = new Set([
  'acp',
  'agent',
  'api',
  'attach',
  'auth',
  'completion',
  'db',
  'debug',
  'export',
  'github',
  'import',
  'machine',
  'mcp',
  'mini',
  'models',
  'pair',
  'plugin',
  'pr',
  'providers',
  'reload',
  'run',
  'serve',
  'service',
  'session',
  'stats',
  'uninstall',
  'update',
  'upgrade',
  'web',
  '-h',
  '--help',
  '-v',
  '--version',
  '--wizard',
  '--completions',
])

const SESSION_FLAGS: ReadonlySet<string> = new Set(['-s', '--session'])
const PROMPT_FLAG = '--prompt'

const FLAGS = {
  withValue: new Set([
    '-m',
    '--model',
    '--agent',
    '--port',
    '--hostname',
    '--log-level',
    '--mdns-domain',
    '--cors',
    '--server',
  ]),
  dropped: new Set(['-c', '--continue', '--fork']),
  droppedWithValue: SESSION_FLAGS,
}

export const opencodeArguments = (argv: string) => argumentsOf(argv, ['opencode', 'opencode.exe'])

/** Where a prompt ends cannot be told any more, so its words and all that follow are left out. */
function wordsBeforePrompt(words: readonly string[]): string[] {
  const prompt = words.findIndex(word => flagOf(word) === PROMPT_FLAG)
  return words.slice(0, prompt === -1 ? undefined : prompt)
}

export function isInteractiveOpencode(argv: string): boolean {
  const all = opencodeArguments(argv)
  if (!all) return false
  const words = wordsBeforePrompt(all)
  // In `opencode --port 4096 serve`, 4096 follows a flag that takes a value and is passed over, so
  // serve is the subcommand and the answer is false.
  const isValue = (index: number) => {
    const before = words[index - 1] ?? ''
    return FLAGS.withValue.has(before) || SESSION_FLAGS.has(before)
  }
  const subcommand = words.find((word, index) => !word.startsWith('-') && !isValue(index))
  const telling = [...words.filter(word => word.startsWith('-')).map(flagOf), subcommand ?? '']
  return telling.every(word => !NOT_INTERACTIVE.has(word))
}

export function resumableOpencodeCommand(argv: string): string {
  return startCommand('opencode', wordsBeforePrompt(opencodeArguments(argv) ?? []), FLAGS)
}

/** The session that OpenCode was started with. */
export function namedSession(words: readonly string[]): string | null {
  for (const [index, word] of words.entries()) {
    const value = SESSION_FLAGS.has(word) ? words[index + 1] : /^--session=(.+)/.exec(word)?.[1]
    // The first session flag with a value decides: a malformed id gives null, and later flags are
    // not looked at. A -s as the last word has no value and is passed over.
    if (value !== undefined) return OPENCODE_SESSION_ID.test(value) ? value : null
  }
  return null
}
