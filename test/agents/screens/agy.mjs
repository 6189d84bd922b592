// The screens of Antigravity's agy.
//
// idle        two rules over the full width; between them ">" and the draft, the cursor as an inverse cell. Below:
//             a key hint and the model.
// busy        a Braille spinner row above the input box; the last row begins with "esc to cancel" in place of the
//             key hint
// question    in place of the input box: the question, a numbered menu, key hints that begin "↑/↓ Navigate"
// permission  the same with the command
// trust       the question at the first start in a folder

import { bold, dim, ends, inverse, menu, screen, wrap } from './draw.mjs'

/** The answers to a permission question, in the menu's order. */
export const PERMISSION_OPTIONS = [
  { label: 'Yes' },
  { label: 'Yes, and always for this command' },
  { label: 'No' },
]

/** The answers to the trust question, in the menu's order. */
export const TRUST_OPTIONS = [{ label: 'Yes, trust it' }, { label: 'No, exit' }]

/**
 * @typedef {object} InputState
 * @property {string} [draft]
 * @property {string} [model]
 */

/**
 * @param {number} width
 * @param {InputState} [state]
 */
export function idle(width, state = {}) {
  return screen(inputBox(width, state, '? for shortcuts'))
}

/**
 * @param {number} width
 * @param {InputState & { doing?: string }} [state]
 */
export function busy(width, { doing = 'Generating', ...input } = {}) {
  return screen([`⣾ ${doing}...`, ...inputBox(width, input, 'esc to cancel')])
}

/**
 * @param {number} width
 * @param {import('./draw.mjs').QuestionState} state
 */
export function question(width, { question, options, selected = 0 }) {
  return dialog(wrap(question, width), options, selected, 'enter Select · esc Skip')
}

/**
 * @param {number} width
 * @param {import('./draw.mjs').PermissionState} state
 */
export function permission(width, { command, selected = 0 }) {
  const rows = ['Run this command?', ...wrap(command, width - 2).map(row => `  ${row}`)]
  return dialog(rows, PERMISSION_OPTIONS, selected, 'tab Amend · esc Reject')
}

/**
 * @param {number} width
 * @param {{ folder: string, selected?: number }} state
 */
export function trust(width, { folder, selected = 0 }) {
  return dialog(wrap(`Trust the files in ${folder}?`, width), TRUST_OPTIONS, selected, 'enter Confirm')
}

/**
 * What stands in the draft for a long paste.
 * @param {string} text
 */
export function folded(text) {
  return `[Pasted Text: ${text.split('\n').length} lines]`
}

/**
 * A message as it stands in the conversation once it is sent.
 * @param {number} width
 * @param {string} text
 */
export function sent(width, text) {
  return screen(wrap(text, width - 2).map((row, index) => `${index === 0 ? '>' : ' '} ${row}`))
}

/**
 * @param {number} width
 * @param {string} text
 */
export function answer(width, text) {
  return screen(wrap(text, width - 2).map(row => `  ${row}`))
}

/**
 * @param {number} width
 * @param {InputState} state
 * @param {string} keyHint
 */
function inputBox(width, { draft = '', model = 'Gemini 3 Pro' }, keyHint) {
  const rows = wrap(draft, width - 3)
  const rule = dim('─'.repeat(width))
  return [
    rule,
    ...rows.map((row, index) => {
      const cursor = index === rows.length - 1 ? inverse(' ') : ''
      return `${index === 0 ? '>' : ' '} ${row}${cursor}`
    }),
    rule,
    dim(ends(keyHint, model, width)),
  ]
}

/**
 * @param {string[]} asked
 * @param {import('./draw.mjs').Option[]} options
 * @param {number} selected
 * @param {string} keyHints
 */
function dialog(asked, options, selected, keyHints) {
  return screen([
    ...asked.map(bold),
    '',
    ...menu('>', options, selected),
    '',
    dim(`↑/↓ Navigate · ${keyHints}`),
  ])
}
