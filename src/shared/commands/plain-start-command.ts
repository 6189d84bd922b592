import type { AgentKind } from '../agents'

/** Whether every shell reads nothing but the word itself in it. */
export function isPlainWord(word: string): boolean {
  return /^[A-Za-z0-9_.:=/@+,-]+$/.test(word)
}

/** What starts an agent again: the stored command when it has nothing but plain arguments, else the bare name. */
export function plainStartCommand(agent: AgentKind, stored = ''): string {
  const command = stored.trim()
  const words = command.split(/[ \t]+/)
  return words[0] === agent && words.every(isPlainWord) ? command : agent
}
