import { endsInKeyHints, endsInPanelKeys } from './key-hints'
import { NUMBERED_OPTION } from './ruled-dialog'
import { isBlank } from './text'

/** What an agent's input box holds. */
export interface InputBoxReading {
  /** What a person typed, without the prompt glyph. */
  typed: string
  /** Box rows that hold typed text, the glyph included; unknown when the box is clipped. */
  typedRows?: number
  /** The cursor stands behind a space after the text. */
  endsInSpace?: true
  /** Dim text that the agent offers as the next prompt. */
  suggestion: string
  /** The first rows of the box are out of sight, so the beginning of its text, or all of it, can't be known. */
  clipped?: true
}

/** A rule that is nothing but a line. Tested on a trimmed row. */
export const INPUT_BOX_RULE = /^[─━]{8,}$/
const BOX_LABELED_RULE = /^─{2,}\s.*─$/
const SCROLLED_RULE = /^─+ ↑ \d+ more ─+$/
/** A prompt, not the highlighted option of a numbered menu. */
const PROMPT_LINE = /^[❯>](?!\s*\d+\.\s)/

/** What Claude Code leaves open above its box while that has the keys, such as the list of changes, has a frame. */
const FRAMED = /^[╭│╰].*[╮│╯]$/

/** Codex draws no lines around its box. */
const CODEX_COMPOSER = /^›(?!\s*\d+\.\s)/
/** The highlighted option of a menu of Codex has the same glyph. */
const CODEX_GLYPH = /^\s*›/
/** In a wide terminal, a column beside the conversation may go on in the same row. */
const OPENCODE_COMPOSER_END = /^\s*╹▀{8,}(?:\s|$)/
/** Its status, which names agent and model, or says that commands are run. */
const OPENCODE_STATUS = /^\s*┃ {2}(?:\S.* · \S|Shell(?:\s{3}|$))/
const OPENCODE_PANEL = /^\s*┃/
const OPENCODE_EMPTY_ROW = /^\s*┃(?:\s{3}|$)/

/** The line above and below Claude Code's input box. Lines that are set in belong to the person's own status line. */
export function isInputBoxRule(row: string): boolean {
  return INPUT_BOX_RULE.test(row.trimEnd()) || BOX_LABELED_RULE.test(row.trimEnd())
}

/** The upper line of a box whose first rows don't fit into it. */
export const isScrolledRule = (row: string) => SCROLLED_RULE.test(row.trim())

/** The rows of the two lowest rules, the lowest first; fewer when there are fewer. */
export function lowestRules(rows: readonly string[]): number[] {
  const rules: number[] = []
  for (let index = rows.length - 1; index >= 0 && rules.length < 2; index--) {
    if (isInputBoxRule(rows[index]!)) rules.push(index)
  }
  return rules
}

/** The row of the box's upper rule, or null when no whole box is drawn. */
export function inputBoxTop(rows: readonly string[]): number | null {
  return lowestRules(rows)[1] ?? null
}

/** The agent's status rows: those under the lowest rule. Null without a rule. */
export function rowsUnderLowestRule(rows: readonly string[]): string[] | null {
  const [bottom] = lowestRules(rows)
  return bottom === undefined ? null : rows.slice(bottom + 1)
}

/**
 * Where a live dialog can stand: under the input box when one waits for a prompt, whichever agent's it is, else anywhere.
 * What stands above it was said before.
 */
export function linesUnderInputBox(rows: readonly string[]): readonly string[] {
  const end = inputBoxEnd(rows)
  return end < 0 ? rows : rows.slice(end + 1)
}

/** Whether an agent has drawn the box that takes its prompts, whichever agent's it is. A menu is none. */
export const showsInputBox = (rows: readonly string[]) => inputBoxEnd(rows) >= 0

const inputBoxEnd = (rows: readonly string[]) =>
  Math.max(ruledBoxEnd(rows), tallBoxEnd(rows), codexComposerEnd(rows), opencodeComposerEnd(rows))

/** The row of the lower rule, -1 without such a box. A numbered menu between two rules is itself a dialog. */
export function ruledBoxEnd(rows: readonly string[]): number {
  const [bottom, top] = lowestRules(rows)
  if (top === undefined) return -1
  const inBox = rows.slice(top + 1, bottom)
  return holdsPrompt(inBox) && inBox.slice(1).every(isFurtherRow) ? bottom! : -1
}

/** The rows above Claude Code's box that end in a panel, which has the keys then; null without one. It opens some so at work. */
export function panelAboveBox(rows: readonly string[]): readonly string[] | null {
  const top = ruledBoxEnd(rows) < 0 ? null : inputBoxTop(rows)
  const above = rows.slice(0, top ?? 0).filter(row => !isBlank(row) && !FRAMED.test(row.trim()))
  return endsInKeyHints(above) ? above : null
}

/**
 * Of Claude Code's box with a text that is taller than the terminal, only the lower rule is in sight. The keys that may stand below
 * it are no dialog's. Some panels look alike, but name the key that closes them.
 */
function tallBoxEnd(rows: readonly string[]): number {
  const [bottom = 0, top] = lowestRules(rows)
  const [first = '', ...further] = rows.slice(0, bottom)
  const below = rows.slice(bottom + 1).filter(row => !isBlank(row))
  const holdsText =
    (isSetIn(first) || /^❯\s/.test(first)) && further.every(isSetIn) && !further.every(isBlank)
  const isDialog = endsInPanelKeys(below) || below.some(row => NUMBERED_OPTION.test(row))
  return top === undefined && holdsText && below.every(isSetIn) && !isDialog ? bottom : -1
}

const isSetIn = (row: string) => isBlank(row.slice(0, 2))

/** An agent that was killed leaves its upper rule and its prompt behind, and a shell goes on right there. */
const isFurtherRow = (row: string) => isBlank(row) || /^\s/.test(row)

/** The last row that surely belongs to the draft. Earlier prompts have the same glyph, but something else below them. */
export function codexComposerEnd(rows: readonly string[]): number {
  const start = rows.findLastIndex(row => CODEX_GLYPH.test(row))
  if (start < 0 || !CODEX_COMPOSER.test(rows[start]!)) return -1
  const next = rows.findIndex((row, index) => index > start && isBlank(row))
  return next < 0 ? start : next
}

/** The row that closes it. In a theme without a background there is none, and this is the status. */
export function opencodeComposerEnd(rows: readonly string[]): number {
  const end = rows.findLastIndex(row => OPENCODE_COMPOSER_END.test(row))
  if (end >= 0) return end
  const last = rows.findLastIndex(row => OPENCODE_PANEL.test(row))
  const isStatus = OPENCODE_STATUS.test(rows[last] ?? '') && OPENCODE_EMPTY_ROW.test(rows[last - 1] ?? '')
  return isStatus ? last : -1
}

/** What stands above a box that has no rules around it, as Codex and OpenCode draw theirs; all rows without one. */
export function rowsAboveOpenBox(rows: readonly string[]): readonly string[] {
  const codex = rows.findLastIndex(row => CODEX_GLYPH.test(row))
  const opencodeEnd = opencodeComposerEnd(rows)
  const opencode = rows.findLastIndex((row, index) => index < opencodeEnd && !/^\s*┃/.test(row)) + 1
  const [top, end] =
    opencodeEnd > codex
      ? [opencode, opencodeEnd]
      : [codex, CODEX_COMPOSER.test(rows[codex] ?? '') ? codex : -1]
  // A shell that came back writes at the edge; an agent's status rows are set in.
  return end >= 0 && rows.slice(end + 1).every(row => /^(?:\s|$)/.test(row)) ? rows.slice(0, top) : rows
}

/** The next box below the row isn't the last thing that an agent drew there, so its agent has ended. */
export function isAboveFormerBox(rows: readonly string[], index: number): boolean {
  const below = rows.slice(index + 1)
  if (below.filter(row => CODEX_COMPOSER.test(row)).length > 1) return true
  const [top, bottom, next] = below.flatMap((row, at) => (isInputBoxRule(row) ? at : []))
  return next !== undefined && holdsPrompt(below.slice(top! + 1, bottom))
}

function holdsPrompt(rowsInBox: readonly string[]): boolean {
  const first = rowsInBox.find(row => !isBlank(row))
  return first !== undefined && PROMPT_LINE.test(first.trim())
}
