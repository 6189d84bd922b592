/*
 * Finds the answers of a dialog that gives them no numbers, going by the highlight and the width
 * of the rows. readConfirmMenu searches up from the key hint and scanUnnumbered down from the
 * question, and both hand a range of rows to readOptions. That takes the rows outside the range
 * too, since it judges the width of the terminal by them. "unsure" comes back where rows can't be
 * told apart or a highlighted block is no menu of the known form; readConfirmMenu passes it on,
 * scanUnnumbered makes it null.
 */
import type { PromptOption } from '../../../shared/conversation/agent-prompt'
import { NUMBERED_OPTION } from '../../agent-programs/screen/ruled-dialog'
import { collapseSpaces } from '../../agent-programs/screen/text'
import type { OptionScan } from './option-scan'
import {
  DIVIDER,
  ENDS_ASKING,
  ENTER_TO_CONFIRM,
  FOOTER,
  HIGHLIGHTED,
  PERMISSION,
  SEPARATOR,
  STYLE_QUESTION,
} from './patterns'
import { CONTEXT_MAX_LINES, MENU_REGION_LINES } from './rows'

export interface ConfirmMenu {
  options: PromptOption[]
  question: string
  context: string[]
}

const QUESTION_SENTENCE = /(?:^|[.:!]\s)([^.:!?]+\?)/
const MOST_OPTIONS = 9

/** Reads a menu without numbers above its "Enter to confirm". "unsure": its rows can't be told apart. */
export function readConfirmMenu(lines: readonly string[]): ConfirmMenu | 'unsure' | null {
  const hintRow = lines.findLastIndex(line => ENTER_TO_CONFIRM.test(line))
  const end = lines.findLastIndex((line, index) => index < hintRow && line.trim() !== '')
  if (end < 0) return null
  let start = end
  while (start > 0 && !endsBlock(lines[start - 1]!)) start--

  const options = readOptions(lines, start, end)
  if (options === 'unsure' || !options) return options
  return { options, ...readPanel(lines.slice(Math.max(0, start - MENU_REGION_LINES), start)) }
}

/** A permission's answers without numbers, between its question and the key hints. */
export function scanUnnumbered(dialog: readonly string[]): OptionScan | null {
  const asked = dialog.findLastIndex(row => PERMISSION.test(row.trim()))
  if (asked < 0) return scanStyles(dialog)
  // A long question breaks over several rows, so the search for its end begins on its first one.
  // Without an end, -1 + 1 gives 0, which the check below turns away.
  const firstRow = dialog.findIndex((row, index) => index >= asked && ENDS_ASKING.test(row.trim())) + 1
  const lastRow = dialog.findIndex((row, index) => index > firstRow && FOOTER.test(row)) - 1
  if (firstRow === 0 || lastRow < firstRow) return null
  const options = readOptions(dialog, firstRow, lastRow)
  return options && options !== 'unsure' ? { options, firstRow, lastRow } : null
}

/** The answers to a new one's first question are set in, and an example stands below them. */
function scanStyles(dialog: readonly string[]): OptionScan | null {
  const asked = dialog.findIndex(row => STYLE_QUESTION.test(row.trim()))
  // Answers are set in by three columns or have the highlight in the second. A row that explains
  // the question has one space before it and is passed over.
  const firstRow = dialog.findIndex((row, index) => index > asked && /^ (?:❯| {2})/.test(row))
  const lastRow = dialog.findIndex((row, index) => index > firstRow && SEPARATOR.test(row.trim())) - 1
  const options = asked < 0 || firstRow < 0 || lastRow < 0 ? null : readOptions(dialog, firstRow, lastRow)
  return options && options !== 'unsure' ? { options, firstRow, lastRow } : null
}

function readOptions(lines: readonly string[], start: number, end: number): PromptOption[] | 'unsure' | null {
  const outside = [...lines.slice(0, start), ...lines.slice(end + 1)]
  // The longest row outside the block stands for the width of the terminal. With 40 here, a row of
  // 36 and a next word of 6 make 36 + 1 + 6 = 43, so that word begins a wrapped row and no new
  // option.
  const width = Math.max(0, ...outside.map(line => line.trimEnd().length))
  const labels = readLabels(lines.slice(start, end + 1), width)
  if (labels === 'unsure') return 'unsure'
  const isMenu =
    labels.length >= 2 &&
    labels.length <= MOST_OPTIONS &&
    labels.filter(({ selected }) => selected).length === 1 &&
    labels.every(({ label }) => label !== '' && !NUMBERED_OPTION.test(label))
  // Something is highlighted that is no option as we know them.
  if (!isMenu) return labels.some(({ selected }) => selected) ? 'unsure' : null
  return labels.map(({ label, selected }, index) => ({ index, number: null, label, selected }))
}

/**
 * A question may stand right above its first answer, so a question mark ends the block just as a
 * blank row does.
 */
const endsBlock = (line: string) => line.trim() === '' || DIVIDER.test(line) || ENDS_ASKING.test(line.trim())

/** A row goes on with the option above it where its first word would not have fitted there. */
function readLabels(
  block: readonly string[],
  width: number,
): { label: string; selected: boolean }[] | 'unsure' {
  const labels: { label: string; selected: boolean }[] = []
  for (const [index, line] of block.entries()) {
    const text = line.trim()
    const selected = HIGHLIGHTED.test(text)
    const above = block[index - 1]?.trimEnd().length
    const isWrap = !selected && above !== undefined && above + 1 + text.split(/\s/, 1)[0]!.length > width
    if (!isWrap) {
      labels.push({ label: text.replace(HIGHLIGHTED, ''), selected })
      continue
    }
    // The row above is longer than the supposed width, so that width is wrong and a wrap can't be
    // told from a new option.
    if (above > width) return 'unsure'
    const last = labels.at(-1)!
    last.label = collapseSpaces(`${last.label} ${text}`)
  }
  return labels
}

function readPanel(above: readonly string[]): Pick<ConfirmMenu, 'question' | 'context'> {
  const top = above.findLastIndex(line => line !== '' && DIVIDER.test(line))
  const rows = above
    .slice(top + 1)
    .map(collapseSpaces)
    .filter(row => row !== '')
  const end = rows.findLastIndex(row => ENDS_ASKING.test(row))
  if (end < 0)
    return { question: rows[0]?.replace(/:$/, '') ?? '', context: rows.slice(1, 1 + CONTEXT_MAX_LINES) }
  // A question that was broken goes on in small letters.
  let start = end
  while (start > 0 && /^\p{Ll}/u.test(rows[start]!)) start--
  const asked = rows.slice(start, end + 1).join(' ')
  // "Select a theme. Which one do you like?" gives "Which one do you like?". The dot in "Edit
  // a.js?" has no space after it, so nothing matches and the whole text stays.
  const question = (QUESTION_SENTENCE.exec(asked)?.[1] ?? asked).trim()
  const context = [...rows.slice(0, start), ...rows.slice(end + 1)]
  return { question, context: context.slice(0, CONTEXT_MAX_LINES) }
}
