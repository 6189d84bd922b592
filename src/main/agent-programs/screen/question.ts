import { isAgyCancelFooter, isCodexAskHint } from './busy'
import { endsInKeyHints, endsInPanelKeys } from './key-hints'
import { openPanel, panelAsks, panelQuestion } from './panel'
import { agentQuestion, panelTitle, ruledDialog } from './ruled-dialog'
import { collapseSpaces, isBlank } from './text'

/** Dialogs stand at the bottom of the screen: only so many non-blank rows are looked at. */
const REGION_ROWS = 15
/** In characters, not in code units: East Asian text and emoji count one each. */
const QUESTION_LINE_MAX = 160

const AWAITING_INPUT_PATTERNS = [
  // A narrow terminal breaks these rows.
  /Enter\s+to\s+confirm/i,
  /Esc\s+to\s+cancel/i,
  /trust\s+this\s+folder/i,
  /Do you trust the contents of this directory/i,
  /Press enter to continue/i,
  /Do\s+you\s+want\s+to\s+(?:proceed|make|create|allow|run)/i,
  /No, and tell Claude what to do differently/,
  /Would you like to (?:run|make|apply|proceed)/i,
  /Ready to submit your answers\?/,
  /\bYes, proceed\b/i,
  // Claude Code's /memory, which names no keys in 2.0
  /Select\s+memory\s+to\s+edit/,
  // What a new Claude Code asks first (seen in 2.1.358)
  /Choose\s+the\s+text\s+style|Select\s+login\s+method:/,
  // Antigravity's question, permission prompt and folder-trust question
  /↑\/↓ Navigate · (?:enter Select · esc Skip|tab Amend|enter Confirm)/,
]

const BOX_BORDER = /[│┃╭╮╰╯─━┌┐└┘]/g
const FIRST_OPTION = /^[❯›>]?\s*1\.\s/
const QUESTION_END = /[?？]$/
const QUESTION_START = /^(?:Do you want|Would you like) to\b/i
const MOST_QUESTION_ROWS = 4
/** What a frame and the space within it take from a row. */
const FRAME_WIDTH = 4

/** The rows at the bottom of the screen in which a dialog is looked for. */
export function questionRegion(rows: readonly string[]): readonly string[] {
  const filled = (ruledDialog(rows) ?? []).filter(row => !isBlank(row))
  if (endsInKeyHints(filled)) return filled
  return openPanel(rows) ?? rows.filter(row => !isBlank(row)).slice(-REGION_ROWS)
}

/** Whether the region shows a dialog that waits for an answer. */
export function showsQuestion(region: readonly string[]): boolean {
  if (ruledDialog(region) === region && endsInKeyHints(region)) return true
  const panel = openPanel(region)
  if (panel) return panelAsks(panel)
  const rows = region.filter(row => !isAgyCancelFooter(row))
  return isCodexAskHint(region.at(-1) ?? '') || endsInPanelKeys(rows) || hasDialogWords(rows.join('\n'))
}

/** The one line that says best what the dialog in these rows asks. */
export function questionIn(rows: readonly string[]): string {
  const dialog = ruledDialog(rows)
  const said = dialog && (panelTitle(dialog) ?? agentQuestion(dialog))
  return cutQuestionLine(said || questionLine(questionRegion(dialog ?? rows)))
}

function questionLine(region: readonly string[]): string {
  const panel = openPanel(region)
  if (panel) return panelQuestion(panel)
  const lines = region.map(lineOf)
  const firstOption = lines.findLastIndex(line => FIRST_OPTION.test(line))
  const above = firstOption < 0 ? lines : lines.slice(0, firstOption)

  const end = above.findLastIndex(line => QUESTION_END.test(line))
  const asked = end < 0 ? undefined : above.slice(startOfQuestion(region, end), end + 1).join(' ')
  const matched = lines.find((line, index) => !isAgyCancelFooter(region[index]!) && hasDialogWords(line))
  const heading = firstOption > 0 ? above.findLast(line => line !== '') : undefined
  return asked ?? matched ?? heading ?? lines.at(-1) ?? ''
}

const lineOf = (row: string) => collapseSpaces(row.replace(BOX_BORDER, ' '))

/**
 * The first row of a question that the agent wrapped: it begins as all of its kind do, or its rows are full, and the next ones
 * begin within a sentence.
 */
export function startOfQuestion(region: readonly string[], end: number): number {
  const top = Math.max(0, end - MOST_QUESTION_ROWS + 1)
  const begun = region.slice(top, end + 1).findLastIndex(row => QUESTION_START.test(lineOf(row)))
  if (begun >= 0) return top + begun

  const width = Math.max(...region.map(row => row.trimEnd().length)) - FRAME_WIDTH
  let start = end
  while (start > 0 && /^[\p{Ll}\d]/u.test(lineOf(region[start]!))) {
    const before = region[start - 1]!.replace(BOX_BORDER, ' ').trimEnd()
    const [firstWord = ''] = lineOf(region[start]!).split(' ')
    if (before === '' || before.length + 1 + firstWord.length <= width) break
    start--
  }
  return start
}

function hasDialogWords(text: string): boolean {
  return AWAITING_INPUT_PATTERNS.some(pattern => pattern.test(text))
}

export function cutQuestionLine(line: string): string {
  const characters = Array.from(line)
  if (characters.length <= QUESTION_LINE_MAX) return line
  return `${characters.slice(0, QUESTION_LINE_MAX - 1).join('')}…`
}
