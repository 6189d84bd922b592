import { isKeyHints } from '../../agent-programs/screen/key-hints'
import {
  BOX_BORDER,
  ENTER_TO_CONFIRM,
  FOOTER,
  PREVIEW_BOX_BOTTOM,
  PREVIEW_BOX_TOP,
  PREVIEW_EDGE,
  PREVIEW_NOTES,
  TRAILING_RULE,
} from './patterns'

/** A dialog stands at the bottom of the screen. */
export const MENU_REGION_LINES = 30
export const CONTEXT_MAX_LINES = 6
const PREVIEW_MAX_LINES = 40
const QUESTION_MAX = 300

/** A row without the borders of a box around it. */
export const cleanRow = (row: string) => row.replace(BOX_BORDER, ' ').trimEnd()

export const joinRows = (rows: readonly string[]) => rows.map(row => row.trim()).join(' ')

export const cutQuestion = (question: string) =>
  question.length > QUESTION_MAX ? `${question.slice(0, QUESTION_MAX - 1)}…` : question

/** Takes out the box that shows what the highlighted option would look like. `preview` is null without one. */
export function withoutPreview(rows: readonly string[]): {
  rows: readonly string[]
  preview: string[] | null
} {
  const top = rows.findIndex(row => PREVIEW_BOX_TOP.test(row))
  const bottom = top < 0 ? -1 : rows.findIndex((row, index) => index > top && PREVIEW_BOX_BOTTOM.test(row))
  if (bottom < 0) return { rows, preview: null }
  const preview = rows.slice(top + 1, bottom).map(row => {
    const edge = row.search(PREVIEW_EDGE)
    return edge < 0 ? '' : row.slice(edge).trim().replace(/^│ ?/, '').replace(/ ?│$/, '').trimEnd()
  })
  const left = rows.map((row, index) => {
    if (index < top || index > bottom + 3) return row
    const edge = row.search(index <= bottom ? PREVIEW_EDGE : PREVIEW_NOTES)
    return edge < 0 ? row : row.slice(0, edge)
  })
  const first = preview.findIndex(line => line !== '')
  const last = preview.findLastIndex(line => line !== '')
  return { rows: left, preview: first < 0 ? [] : preview.slice(first, last + 1).slice(0, PREVIEW_MAX_LINES) }
}

/** Whether nothing but key hints follows a menu: after anything else, the menu is history. */
export function menuIsLast(rows: readonly string[], lastOptionRow: number, isUnnumbered = false): boolean {
  const hintRow = isUnnumbered
    ? rows.findLastIndex(row => ENTER_TO_CONFIRM.test(row))
    : rows.findIndex((row, index) => index > lastOptionRow && FOOTER.test(row))
  if (hintRow < 0) return true
  const hints = rows.slice(hintRow).filter(row => !TRAILING_RULE.test(row.trim()))
  return isKeyHints(hints.join(' '))
}
