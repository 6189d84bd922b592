/** Words in which no shell reads anything but the word itself. */
const PLAIN_ARGUMENTS = /^(?:[ \t]+[A-Za-z0-9_.:=/@+,-]+)*$/

function plainStartCommand(program: string, stored: string): string {
  const command = stored.trim()
  const isPlain = command.startsWith(program) && PLAIN_ARGUMENTS.test(command.slice(program.length))
  return isPlain ? command : program
}

/** What starts Antigravity again: the stored command when it has nothing but plain arguments, else the bare name. */
export const agyStartCommand = (stored = '') => plainStartCommand('agy', stored)

/** As `agyStartCommand`, for OpenCode. */
export const opencodeStartCommand = (stored = '') => plainStartCommand('opencode', stored)
