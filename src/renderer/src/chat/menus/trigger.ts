/** What the text before the caret asks for. */
export type Trigger = SlashTrigger | FileTrigger

export interface SlashTrigger {
  kind: 'slash'
  prefix: CommandPrefix
  query: string
  /** Where the prefix stands. */
  start: number
  /** Inside a line: there, only skills and the person's own commands run. */
  inline?: true
}

/** "@": also for sessions and what plugins offer. */
interface FileTrigger {
  kind: 'file'
  query: string
  start: number
}

export type CommandPrefix = '/' | '$'

/** The prefix of an agent's skills, which it also takes inside a message. */
export const skillPrefix = (codex: boolean): CommandPrefix => (codex ? '$' : '/')

const AT_LINE_START = /(?:^|\n)([/$])([\w:.-]*)$/
const INSIDE_LINE = /[ \t]([/$])([\w:.-]*)$/
const FILE = /(?:^|\s)@([^\s@"]*)$/

export function activeTrigger(text: string, caret: number, codex: boolean): Trigger | null {
  const before = text.slice(0, caret)
  const slash = (match: RegExpExecArray): SlashTrigger => {
    const [, prefix, query = ''] = match
    return { kind: 'slash', prefix: prefix as CommandPrefix, query, start: before.length - query.length - 1 }
  }
  const first = AT_LINE_START.exec(before)
  if (first && (first[1] === '/' || codex)) return slash(first)
  const inline = INSIDE_LINE.exec(before)
  if (inline?.[1] === skillPrefix(codex)) return { ...slash(inline), inline: true }
  const [, query] = FILE.exec(before) ?? []
  return query === undefined ? null : { kind: 'file', query, start: before.length - query.length - 1 }
}
