import { opencodeComposerEnd } from '../screen/input-box'
import type { TerminalScreen } from '../screen/terminal-screen'

/** An edge, and the blanks between it and the text. */
const EDGE = /^\s*┃ {0,2}/
/** What stands below a message: that it waits, or a file that came with it. */
const BADGE = /^ [A-Z]\w+(?: {2}\S.*)?$/
/** Fewer characters of a message whose beginning has left the screen could be of any. */
const FEWEST_CHARACTERS = 20

/** The texts in the panels of the conversation, which are the person's messages, what commands printed, and errors. */
export function readOpencodeMessages(screen: TerminalScreen): string[] {
  const rows = screen.shown().map(line => line.text().trimEnd())
  const composerEnd = opencodeComposerEnd(rows)
  const messages: string[] = []
  let top = 0
  for (const [index, row] of rows.entries()) {
    if (EDGE.test(row)) continue
    const panel = rows.slice(top, index).map(row => row.replace(EDGE, ''))
    const isWhole = top > 0 || panel[0] === ''
    const isComposer = top <= composerEnd && composerEnd <= index
    top = index + 1
    while (panel.length > 0 && (panel.at(-1) === '' || BADGE.test(panel.at(-1)!))) panel.pop()
    const text = panel.join('\n').trim()
    if (text === '' || isComposer) continue
    if (isWhole) messages.push(text)
    else if (text.length >= FEWEST_CHARACTERS) messages.push(`…${text}`)
  }
  return messages
}
