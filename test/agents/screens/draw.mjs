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

/** @param {string[]} rows */
export const screen = rows => rows.join('\r\n')

/**
 * Erases the screen that was printed last and prints the next one in its place.
 * @param {string} previous
 * @param {string} next
 */
export function redraw(previous, next) {
  const rowsUp = previous.split('\r\n').length - 1
  return `${rowsUp > 0 ? `\x1b[${rowsUp}A` : ''}\r\x1b[J${next}`
}

/**
 * The columns that plain text takes.
 * @param {string} text
 */
export function textWidth(text) {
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
