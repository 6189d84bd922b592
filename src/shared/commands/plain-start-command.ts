/** Whether every shell reads nothing but the word itself in it. */
export function isPlainWord(word: string): boolean {
  return /^[A-Za-z0-9_.:=/@+,-]+$/.test(word)
}

function plainStartCommand(program: string, stored: string): string {
  const command = stored.trim()
  const words = command.split(/[ \t]+/)
  return words[0] === program && words.every(isPlainWord) ? command : program
}

/** What starts Antigravity again: the stored command when it has nothing but plain arguments, else the bare name. */
export const agyStartCommand = (stored = '') => plainStartCommand('agy', stored)

/** As `agyStartCommand`, for OpenCode. */
export const opencodeStartCommand = (stored = '') => plainStartCommand('opencode', stored)
