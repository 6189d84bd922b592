import { type AgentKind, can } from '../agents'
import { BOOLEAN, MANY_VALUES, ONE_START, ONE_VALUE } from './agent-flags'

const FLAG = /^(-[^\s=]*)(?:=(.*))?$/s
const TASK_FLAG = /^(?:-p|--print|--prompt|-i|--prompt-interactive)$/
const SWITCH = /^(?:--|-c|--continue|--fork|--fork-session|--last)$/
/** A conversation's name may have blanks. */
const CONVERSATION_FLAG = /^(?:-r|--resume|--session-id|-s|--session|--conversation)$/
/** Codex's own words for the same. */
const CONVERSATION_COMMAND = /^(?:resume|fork)$/

const mayBeSentence = (text: string) => /\s|`|\$\(/.test(text)

/** Whether the words behind an agent's name tell it what to do. An unknown flag counts as having a value of one word. */
export function isTaskIn(agent: AgentKind, words: readonly string[]): boolean {
  const isIn = (table: typeof BOOLEAN, flag: string) => can(agent, 'keepFlags') && table[agent].has(flag)
  const takesAnyText = (flag: string) =>
    isIn(ONE_VALUE, flag) || isIn(MANY_VALUES, flag) || CONVERSATION_FLAG.test(flag)
  /** The flag whose value may come next. */
  let open = ''
  for (const word of words) {
    const [, flag, value] = FLAG.exec(word) ?? []
    if (flag) {
      const isKnown = takesAnyText(flag)
      if (!isKnown && (TASK_FLAG.test(flag) || mayBeSentence(value ?? ''))) return true
      const isSwitch = !isKnown && (SWITCH.test(flag) || isIn(BOOLEAN, flag) || isIn(ONE_START, flag))
      open = isSwitch || value !== undefined ? '' : flag
    } else if (open && (takesAnyText(open) || !mayBeSentence(word))) {
      if (!isIn(MANY_VALUES, open)) open = ''
    } else if (agent === 'codex' && CONVERSATION_COMMAND.test(word)) {
      open = word
    } else if (agent !== 'opencode' || word === 'run' || mayBeSentence(word)) {
      // A single word is the folder that OpenCode works in, and a digit belongs to something like "2>errors.log".
      if (!/^\d$/.test(word)) return true
    }
  }
  return false
}
