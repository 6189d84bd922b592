import { collapseSpaces, paragraphsOf, trimTrailingBlank } from './text'

/** OpenCode draws this along its messages, its composer and its questions. */
const EDGE_ROW = /^\s*┃/
/** The foot of a sub-agent's conversation stands there, too, and asks nothing. */
const ASKING = /△|\b(?:enter|esc)\b|^\s*┃\s+1\.\s/m
/** The edge, and a sign for people who only glance at it. */
const FRAME = /^\s*┃(?:\s*△)?/
const FIRST_OPTION = /^1\.\s/
const COMMAND = /^\$\s/
const TABS = /^⇆ tab\b/

/**
 * The panel that OpenCode draws in place of its composer, mostly to ask something; null without one. It reaches down to the
 * screen's end, which may cut off its lower part with the key hints.
 */
export function openPanel(rows: readonly string[]): readonly string[] | null {
  const filled = trimTrailingBlank([...rows])
  const panel = filled.slice(filled.findLastIndex(row => !EDGE_ROW.test(row)) + 1)
  return panel.length > 0 ? panel : null
}

export const panelAsks = (panel: readonly string[]) => ASKING.test(panel.join('\n'))

/** The question right above its options or, without any, the heading and what it is about. */
export function panelQuestion(panel: readonly string[]): string {
  const paragraphs = paragraphsOf(panel.map(row => collapseSpaces(row.replace(FRAME, ' '))))
  const options = paragraphs.findIndex(([row]) => FIRST_OPTION.test(row!))
  if (options > 0) return paragraphs[options - 1]!.join(' ')

  // Several questions have tabs in front.
  const [heading = [], ...below] = paragraphs.slice(TABS.test(paragraphs.at(-1)?.[0] ?? '') ? 1 : 0)
  const command = below.find(([row]) => COMMAND.test(row!))
  const about = command ?? (heading.length > 1 ? heading.slice(1) : below[0])
  return [heading.slice(0, 1), about ?? []]
    .map(rows => rows.join(' '))
    .filter(text => text !== '')
    .join(': ')
}
