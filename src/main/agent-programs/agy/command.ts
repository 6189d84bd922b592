/*
 * Judges from the argument string of a process whether an agy there talks with a person, and
 * builds the command that starts it again. Both take the words from the same helper but differ
 * when it yields none: the first then says no, the second goes on with an empty list.
 */
import { argumentsOf, flagOf, startCommand } from '../command-words'

/** Words with which agy holds no conversation on the screen. */
const NOT_INTERACTIVE: ReadonlySet<string> = new Set([
  'acp',
  'agent',
  'agents',
  'changelog',
  'help',
  'install',
  'mcp',
  'mic-serve',
  'models',
  'plugin',
  'plugins',
  'remote-control',
  'update',
  '-p',
  '--print',
  '--prompt',
  '-h',
  '--help',
  '--version',
  '-v',
])

const FLAGS = {
  withValue: new Set([
    '--add-dir',
    '--agent',
    '--effort',
    '--input-format',
    '--json-schema',
    '--log-file',
    '--mode',
    '--model',
    '--output-format',
    '--print-timeout',
    '--project',
    '--settings',
  ]),
  dropped: new Set(['-c', '--continue']),
  droppedWithValue: new Set(['--conversation', '-r', '--resume']),
}

const agyArguments = (argv: string) => argumentsOf(argv, ['agy'])

export function isInteractiveAgy(argv: string): boolean {
  // `every` is true for an empty list, so an agy without arguments counts as interactive.
  return agyArguments(argv)?.every(word => !NOT_INTERACTIVE.has(flagOf(word))) ?? false
}

export function resumableAgyCommand(argv: string): string {
  return startCommand('agy', agyArguments(argv) ?? [], FLAGS)
}
