import type { AgentPrompt, PromptOption } from '../../../shared/conversation/agent-prompt'
import { isKeyHints } from '../../agent-programs/screen/key-hints'
import { NUMBERED_OPTION } from '../../agent-programs/screen/ruled-dialog'
import { collapseSpaces } from '../../agent-programs/screen/text'
import {
  CHECKBOX_LABEL,
  CODEX_ASK_CUSTOM,
  CODEX_KEY_SUFFIX,
  CUSTOM_OPTION,
  FOOTER,
  MORE_OPTIONS,
  SEPARATOR,
  SUBMIT_ROW,
} from './patterns'

export interface OptionScan {
  options: PromptOption[]
  /** The rows of the first option and of the end of the last one; -1 without options. */
  firstRow: number
  lastRow: number
  submitRow?: NonNullable<AgentPrompt['submitRow']>
}

/** Reads a numbered menu. Of several lists, such as one in the agent's own words above it, the last one counts. */
export function scanOptions(rows: readonly string[]): OptionScan {
  let scan: OptionScan = { options: [], firstRow: -1, lastRow: -1 }
  let column = 0
  for (const [index, row] of rows.entries()) {
    const text = row.trim()
    const last = scan.options.at(-1)
    const follows = last !== undefined && index === scan.lastRow + 1
    const submit =
      follows && scan.options.some(({ checked }) => checked !== undefined) && SUBMIT_ROW.exec(text)
    if (submit) {
      scan.submitRow = { label: submit[2]!, selected: submit[1] !== undefined, after: last.index }
      continue
    }
    const numbered = NUMBERED_OPTION.exec(text)
    const numberAt = numbered ? row.indexOf(`${numbered[2]}.`) : 0
    const describes = numbered ? numberAt > column + 1 : /^\s{4}/.test(row) && !isDecoration(text)
    if (follows && describes) {
      last.description = last.description ? `${last.description} ${text}` : text
      scan.lastRow = index
    } else if (numbered) {
      const number = Number(numbered[2])
      if (last && number <= last.number!) scan = { options: [], firstRow: -1, lastRow: -1 }
      scan.options.push(readOption(numbered, number, scan.options.length))
      if (scan.firstRow < 0) scan.firstRow = index
      scan.lastRow = index
      column = numberAt
    }
  }
  return scan
}

/** Stands in place of what the screen doesn't show. */
export const CUT_OFF = '…'

/**
 * In a low terminal, the list of answers to the agent's own question scrolls. Each that isn't shown gets its place, so that keys
 * can choose it; what it says, the conversation knows. The last one takes words of the person's own.
 */
export function withHiddenOptions(scan: OptionScan, below: readonly string[]): OptionScan {
  const hidden = below.map(row => MORE_OPTIONS.exec(row.trim())?.[1]).find(count => count !== undefined)
  const total = scan.options.length + Number(hidden ?? 0)
  if (!hidden || scan.options.some(({ number }) => number! > total)) return scan
  const hasBoxes = scan.options.some(({ checked }) => checked !== undefined)
  const options = Array.from({ length: total }, (_, index): PromptOption => {
    const number = index + 1
    const shown = scan.options.find(option => option.number === number)
    if (shown) return { ...shown, index }
    const place = { index, number, selected: false }
    if (number < total) return { ...place, label: CUT_OFF }
    return { ...place, label: 'Type something else', custom: true, ...(hasBoxes && { checked: false }) }
  })
  const { submitRow } = scan
  return { ...scan, options, ...(submitRow && { submitRow: { ...submitRow, after: total - 1 } }) }
}

/** Descriptions may speak of keys, too. */
const isDecoration = (text: string) =>
  SEPARATOR.test(text) || (FOOTER.test(text) && text.split('·').some(isKeyHints))

function readOption([, glyph, , text]: RegExpExecArray, number: number, index: number): PromptOption {
  const box = CHECKBOX_LABEL.exec(text!)
  const label = box ? box[2]! : text!
  return {
    index,
    number,
    label,
    selected: glyph !== undefined,
    ...(CUSTOM_OPTION.test(label) && { custom: true }),
    ...(box && { checked: box[1] !== ' ' }),
  }
}

/** What stands under an option belongs to its label. */
export function withWholeLabel({ description, ...option }: PromptOption): PromptOption {
  return description ? { ...option, label: `${option.label} ${description}` } : option
}

/** Codex draws the descriptions of its questions in a column of their own. */
export function codexQuestionOption({ description = '', ...option }: PromptOption): PromptOption {
  const [label = '', ...more] = option.label.split(/\s{2,}/)
  const beside = collapseSpaces([...more, description].join(' '))
  return {
    ...option,
    label: label.trim(),
    ...(CODEX_ASK_CUSTOM.test(label.trim()) && { custom: true }),
    ...(beside && { description: beside }),
  }
}

/** Codex breaks rows within a path or an option of the command, too. */
const MAYBE_BROKEN = /([\w.~/-]*[/-]) (?=([\w.~/-]+))/g

/** Codex names the key of each answer to a request behind it. An answer may repeat the command that is `asked` about. */
export function codexApprovalOption(option: PromptOption, asked: string): PromptOption {
  const { label: text, ...rest } = withWholeLabel(option)
  const label = text.replace(MAYBE_BROKEN, (broken, before: string, after: string) =>
    asked.includes(before + after) && !asked.includes(broken + after) ? before : broken,
  )
  const key = CODEX_KEY_SUFFIX.exec(label)
  if (!key) return { ...rest, label }
  return {
    ...rest,
    label: label.slice(0, key.index).trim(),
    ...(key[1]!.toLowerCase() === 'esc' && { escape: true }),
  }
}
