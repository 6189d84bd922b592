// Claude Code's screens.
//
// idle        two rules over the full width; between them "❯", a no-break space and the draft, long drafts on
//             indented rows. The cursor is an inverse cell, under which the terminal's own is hidden. A suggestion is dim, its first letter under the cursor.
//             Below: the mode, then background shells and agents.
// busy        a spinner glyph, a word with "…" and the time in brackets, above the input box
// question    in place of the input box, below a rule: "Ask" with a heading, the question, a numbered menu, key hints
// permission  in the same place: the command between thin rules, "Do you want to proceed?", a numbered menu, key hints
// trust       the question at the first start in a folder, whose menu has no numbers

import { bold, colored, dim, HIDDEN_CURSOR, inverse, menu, onGround, screen, wrap } from './draw.mjs'

const GREY = 0x888888
const ORANGE = 0xd77757

/** The answers to a permission question, in the menu's order. */
export const PERMISSION_OPTIONS = [
  { label: 'Yes' },
  { label: "Yes, and don't ask again this session" },
  { label: 'No' },
]

/** The answers to the trust question, in the menu's order. */
export const TRUST_OPTIONS = [{ label: 'No, exit' }, { label: 'Yes, I trust this folder' }]

/**
 * @typedef {object} InputState
 * @property {string} [draft]
 * @property {boolean} [cursorAtStart] the cursor stands on the draft's first letter, not behind its last
 * @property {string} [suggestion] shown while there is no draft
 * @property {string} [selection] what a connected editor has selected, such as "12 lines"
 * @property {string} [mode] such as "plan mode"
 * @property {number} [shells] that run in the background
 * @property {number} [agents] that run in the background
 * @property {string} [statusLine] the person's own, above the mode
 */

/**
 * @param {number} width
 * @param {InputState} [state]
 */
export function idle(width, state = {}) {
  return screen(inputBox(width, state))
}

/**
 * @param {number} width
 * @param {InputState & { doing?: string, seconds?: number }} [state]
 */
export function busy(width, { doing = 'Pondering', seconds = 3, ...input } = {}) {
  const spinner = `${colored(ORANGE, `✻ ${doing}…`)} ${dim(`(${seconds}s · esc to interrupt)`)}`
  return screen([spinner, '', ...inputBox(width, input)])
}

/**
 * @param {number} width
 * @param {import('./draw.mjs').QuestionState & { heading?: string }} state
 */
export function question(width, { heading = 'Choice', question, options, selected = 0 }) {
  return screen([
    rule(width),
    `  Ask · ${heading}`,
    '',
    ...wrap(question, width - 4).map(row => `  ${bold(row)}`),
    '',
    ...menu('❯', [...options, { label: 'Type something else' }], selected).map(row => `  ${row}`),
    '',
    dim('  ↑/↓ to navigate · enter to select · esc to cancel'),
  ])
}

/**
 * @param {number} width
 * @param {import('./draw.mjs').PermissionState} state
 */
export function permission(width, { command, selected = 0 }) {
  return screen([
    rule(width),
    ` ${bold('Bash command')}`,
    '',
    thinRule(width),
    ...wrap(command, width - 3).map(row => ` ${command.includes('\n') ? '│ ' : ''}${row}`),
    thinRule(width),
    '',
    ' Do you want to proceed?',
    ...menu('❯', PERMISSION_OPTIONS, selected).map(row => ` ${row}`),
    '',
    dim(' tab to amend · esc to cancel'),
  ])
}

/**
 * @param {number} width
 * @param {{ folder: string, selected?: number }} state
 */
export function trust(width, { folder, selected = 0 }) {
  return screen([
    rule(width),
    ' Trust this folder?',
    '',
    ` ${folder}`,
    '',
    ...TRUST_OPTIONS.map(({ label }, index) => ` ${index === selected ? '❯' : ' '} ${label}`),
    '',
    dim(' enter to confirm · esc to cancel'),
  ])
}

/**
 * What stands in the draft for a long paste.
 * @param {string} text
 * @param {number} number of the paste, from 1
 */
export function folded(text, number) {
  return `[Pasted text #${number} +${text.split('\n').length - 1} lines]`
}

/**
 * A message as it stands in the conversation once it is sent, on a ground of its own.
 * @param {number} width
 * @param {string} text
 */
export function sent(width, text) {
  const rows = wrap(text, width - 2).map((row, index) => `${index === 0 ? '❯' : ' '} ${row}`)
  return screen(rows.map(row => onGround(width, row)))
}

/**
 * @param {number} width
 * @param {string} text
 */
export function answer(width, text) {
  return screen(wrap(text, width - 2).map((row, index) => `${index === 0 ? '⏺' : ' '} ${row}`))
}

/** @param {number} width */
const rule = width => colored(GREY, '─'.repeat(width))

/** @param {number} width */
const thinRule = width => colored(GREY, '╌'.repeat(width))

/**
 * @param {number} width
 * @param {InputState} state
 */
function inputBox(width, state) {
  const pill = state.selection ? `[⧉ ${state.selection}] ` : ''
  const rows = boxRows(width - 3 - pill.length, state)
  return [
    rule(width),
    ...rows.map((row, index) => (index === 0 ? `❯\u00a0${pill}${row}` : `  ${row}`)),
    rule(width),
    ...(state.statusLine ? [`  ${state.statusLine}`] : []),
    statusRow(state),
  ]
}

/**
 * @param {number} width
 * @param {InputState} state
 */
function boxRows(width, { draft = '', cursorAtStart, suggestion = '' }) {
  if (draft === '') return [cursorOnFirst(suggestion, dim)]
  const [first = '', ...more] = wrap(draft, width)
  if (cursorAtStart) return [cursorOnFirst(first), ...more]
  const [spaces] = / *$/.exec(draft) ?? ['']
  return [first, ...more].map((row, index) =>
    index === more.length ? row + spaces + HIDDEN_CURSOR + inverse(' ') : row,
  )
}

/**
 * @param {string} text an empty one shows the cursor on a space
 * @param {(rest: string) => string} [style]
 */
function cursorOnFirst(text, style = rest => rest) {
  const [first = ' ', ...rest] = text
  return HIDDEN_CURSOR + inverse(first) + style(rest.join(''))
}

/** @param {InputState} state */
function statusRow({ mode, shells, agents }) {
  const parts = [
    mode ? `⏵⏵ ${mode} on (shift+tab to cycle)` : '? for shortcuts',
    ...(shells ? [`${shells} ${shells === 1 ? 'shell' : 'shells'}`] : []),
    ...(agents ? [`${agents} background ${agents === 1 ? 'agent' : 'agents'}`] : []),
  ]
  return dim(`  ${parts.join(' · ')}`)
}
