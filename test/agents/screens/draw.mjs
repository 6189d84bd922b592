// What the drawn screens have in common. A screen is the text that an agent prints for its live part, the rows
// under the conversation: rows joined by line breaks, with attributes and colours as escape sequences. They
// fit into 64 columns and more. `redraw` replaces one by the next, as the agents do with every change.

/**
 * @typedef {object} Option
 * @property {string} label
 * @property {string} [description]
 */

/**
 * @typedef {object} QuestionState
 * @property {string} question
 * @property {Option[]} options
 * @property {number} [selected] position of the highlighted option, from 0
 */

/**
 * @typedef {object} PermissionState
 * @property {string} command what the agent wants to run
 * @property {number} [selected] position of the highlighted option, from 0
 */

/** @param {string} text */
export const bold = text => `\x1b[1m${text}\x1b[22m`
/** @param {string} text */
export const dim = text => `\x1b[2m${text}\x1b[22m`
/** @param {string} text */
export const inverse = text => `\x1b[7m${text}\x1b[27m`

/**
 * @param {number} rgb such as 0xff8800
 * @param {string} text
 */
export function colored(rgb, text) {
  return `\x1b[38;2;${rgb >> 16};${(rgb >> 8) & 255};${rgb & 255}m${text}\x1b[39m`
}

/**
 * A row on a ground of its own.
 * @param {number} width
 * @param {string} row
 */
export const onGround = (width, row) => `\x1b[48;5;236m${row}${' '.repeat(width - textWidth(row))}\x1b[49m`

/** Stands in a row where the program leaves the cursor, which it hides. No screen has more than one. */
export const HIDDEN_CURSOR = '\0'
/** The same for one that is shown. */
export const CURSOR = `\x1b[?25h${HIDDEN_CURSOR}`
const ESCAPE_SEQUENCE = /\x1b\[[\d;?]*[a-z]/gi
const TO_CURSOR = /\x1b\[(\d+)A\x1b\[\d+G$/

/**
 * Joins rows to a screen, whose cursor stands behind its last row or where one of them has it.
 * @param {string[]} rows
 */
export function screen(rows) {
  const text = rows.join('\r\n')
  const at = text.indexOf(HIDDEN_CURSOR)
  if (at < 0) return text
  const [row = ''] = text.slice(0, at).split('\r\n').slice(-1)
  const rowsBelow = text.slice(at).split('\r\n').length - 1
  // No row up would still be one.
  const up = rowsBelow > 0 ? `\x1b[${rowsBelow}A` : ''
  return `${text.replace(HIDDEN_CURSOR, '')}${up}\x1b[${textWidth(row) + 1}G`
}

/**
 * Erases the screen that was printed last and prints the next one in its place.
 * @param {string} previous
 * @param {string} next
 */
export function redraw(previous, next) {
  const rowsUp = previous.split('\r\n').length - 1 - rowsBelowCursor(previous)
  return `\x1b[?25l${rowsUp > 0 ? `\x1b[${rowsUp}A` : ''}\r\x1b[J${next}`
}

/**
 * Leaves a screen as it is, with the cursor below it.
 * @param {string} last
 */
export function leave(last) {
  const rowsDown = rowsBelowCursor(last)
  return `${rowsDown > 0 ? `\x1b[${rowsDown}B` : ''}\r\n\x1b[?25h`
}

/** @param {string} drawn */
const rowsBelowCursor = drawn => Number(TO_CURSOR.exec(drawn)?.[1] ?? 0)

/**
 * The columns that a text takes.
 * @param {string} drawn with or without attributes
 */
export function textWidth(drawn) {
  const text = drawn.replace(ESCAPE_SEQUENCE, '').replace(HIDDEN_CURSOR, '')
  const wide = text.match(
    /[\p{sc=Han}\p{sc=Hangul}\p{sc=Hiragana}\p{sc=Katakana}\u3000-\u303f\uff01-\uff60]/gu,
  )
  return Array.from(text).length + (wide?.length ?? 0)
}

/**
 * Breaks text into rows, between words where it can. There is always a row.
 * @param {string} text
 * @param {number} width
 */
export function wrap(text, width) {
  return text.split('\n').flatMap(line => {
    const rows = ['']
    const add = (/** @type {string} */ piece) => {
      if (textWidth((rows.at(-1) + piece).trimEnd()) > width) rows.push('')
      rows[rows.length - 1] += piece
    }
    for (const word of line.split(/(?<=\s)(?=\S)/)) {
      if (textWidth(word.trimEnd()) > width) for (const character of word) add(character)
      else add(word)
    }
    return rows.map(row => row.trimEnd())
  })
}

/**
 * The rows of a numbered menu, descriptions below their options.
 * @param {string} pointer stands before the highlighted option
 * @param {Option[]} options
 * @param {number} selected
 */
export function menu(pointer, options, selected) {
  return options.flatMap(({ label, description }, index) => [
    `${index === selected ? pointer : ' '} ${index + 1}. ${label}`,
    ...(description ? [`     ${dim(description)}`] : []),
  ])
}

/**
 * A row with one text at each end.
 * @param {string} left
 * @param {string} right
 * @param {number} width
 */
export function ends(left, right, width) {
  return left + ' '.repeat(Math.max(2, width - textWidth(left) - textWidth(right))) + right
}
