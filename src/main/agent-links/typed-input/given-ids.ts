import { createHash, randomUUID } from 'node:crypto'
import type { TerminalMirror } from '../../terminal/mirror/terminal-mirror'
import { BEHIND_PROMPT } from './typed-command'

const MARK_LENGTH = 12
/** How a command ends that was given an id. */
const ID_AT_END = / --session-id ([\da-f-]{36})$/
/** While somebody searches the shell's history, the cursor doesn't stand behind the line that was found. bash has it here ... */
const BASH_SEARCH = /^\((?:reverse-)?i-search\)`/
/** ... and zsh in the rows above. */
const ZSH_SEARCH = /^(?:bck|fwd)-i-search: /

/** A command that can't run a second time as it is. */
export interface UsedCommand {
  text: string
  id: string
  isSearched: boolean
}

export const withoutId = ({ text }: UsedCommand) => text.replace(/\s*--session-id \S+$/, '')

const markOf = (start: string) => createHash('sha256').update(start).digest('hex').slice(0, MARK_LENGTH)

/** For a new conversation. It tells by itself that it is one of ours: shells keep commands for longer than Orvane runs. */
export function newConversationId(): string {
  const start = randomUUID().slice(0, -MARK_LENGTH)
  return start + markOf(start)
}

const isOurs = (id: string) => id.endsWith(markOf(id.slice(0, -MARK_LENGTH)))

/** The command from the shell's history that an Enter is about to run, if an id of ours ends it: the agent takes each only once. */
export function usedCommand(
  screens: Pick<TerminalMirror, 'inputLine' | 'screen' | 'textUpToCursor'>,
  terminalId: string,
  /** The conversation that the session has. Former versions gave it an id that doesn't tell. */
  linked?: string,
): UsedCommand | null {
  const found = foundInHistory(screens.screen(terminalId))
  const [end, id = ''] = ID_AT_END.exec(found ?? screens.textUpToCursor(terminalId)) ?? []
  if (!end || !(isOurs(id) || id === linked)) return null
  const command = BEHIND_PROMPT.exec(screens.inputLine(terminalId).before)?.[1]
  return { text: command?.endsWith(end) ? command : end.trim(), id, isSearched: found !== null }
}

function foundInHistory(rows: readonly string[]): string | null {
  const bash = rows.findLastIndex(row => BASH_SEARCH.test(row))
  if (bash >= 0) return rows.slice(bash).join('')
  return ZSH_SEARCH.test(rows.at(-1) ?? '') ? rows.slice(0, -1).join('') : null
}
