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
  /** Only one of the box's two rules is on screen, so its text can't be known. */
  clipped?: true
}

/** A rule that is nothing but a line. Tested on a trimmed row. */
export const INPUT_BOX_RULE = /^[─━]{8,}$/
const BOX_LABELED_RULE = /^─{2,}\s.*─$/
/** A prompt, not the highlighted option of a numbered menu. */
const PROMPT_LINE = /^[❯>](?!\s*\d+\.\s)/

/** Codex draws no lines around its box. */
const CODEX_COMPOSER = /^›(?!\s*\d+\.\s)/

/** The line above and below Claude Code's input box. */
export function isInputBoxRule(trimmedRow: string): boolean {
  return INPUT_BOX_RULE.test(trimmedRow) || BOX_LABELED_RULE.test(trimmedRow)
}

/** The rows of the two lowest rules, the lowest first; fewer when there are fewer. */
export function lowestRules(rows: readonly string[]): number[] {
  const rules: number[] = []
  for (let index = rows.length - 1; index >= 0 && rules.length < 2; index--) {
    if (isInputBoxRule(rows[index]!.trim())) rules.push(index)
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
 * Where a live dialog can stand: under the input box when one waits for a prompt, else anywhere. A numbered
 * menu that is drawn between two rules is itself the dialog.
 */
export function linesUnderInputBox(rows: readonly string[]): readonly string[] {
  const [bottom, top] = lowestRules(rows)
  if (bottom === undefined || top === undefined) return rows
  return holdsPrompt(rows.slice(top + 1, bottom)) ? rows.slice(bottom + 1) : rows
}

/** The next box below the row isn't the last thing that an agent drew there, so its agent has ended. */
export function isAboveFormerBox(rows: readonly string[], index: number): boolean {
  const below = rows.slice(index + 1)
  if (below.filter(row => CODEX_COMPOSER.test(row)).length > 1) return true
  const [top, bottom, next] = below.flatMap((row, at) => (isInputBoxRule(row.trim()) ? at : []))
  return next !== undefined && holdsPrompt(below.slice(top! + 1, bottom))
}

function holdsPrompt(rowsInBox: readonly string[]): boolean {
  const first = rowsInBox.find(row => !isBlank(row))
  return first !== undefined && PROMPT_LINE.test(first.trim())
}
