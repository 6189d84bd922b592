// OpenCode's screens. It draws on the alternate screen, which the caller turns on.
//
// idle        a panel with a "┃" edge, closed below by a half-block row "╹▀▀▀…": the draft, then a row with the
//             agent's and the model's name joined by a muted "·". An empty composer shows a muted hint. Below:
//             key hints.
// busy        the same, the last row with a bar of "■" and "⬝" and "esc interrupt", after a first Esc "esc again
//             to interrupt"
// question    in place of the composer: a panel without a closing row, with the question, a numbered menu and key
//             hints
// permission  the same with "△ Permission required", the command and the answers in one row

import { colored, ends, inverse, screen, wrap } from './draw.mjs'

const TEXT = 0xeeeeee
const MUTED = 0x808080
const ACCENT = 0x5c9cf5

/** The answers to a permission question, from left to right. */
export const PERMISSION_OPTIONS = [{ label: 'Allow once' }, { label: 'Allow always' }, { label: 'Reject' }]

/**
 * @typedef {object} ComposerState
 * @property {string} [draft]
 * @property {string} [hint] shown while there is no draft
 * @property {string} [model]
 */

/**
 * @param {number} width
 * @param {ComposerState} [state]
 */
export function idle(width, state = {}) {
  return screen([...composer(width, state), ends('', KEY_HINTS, width)])
}

/**
 * @param {number} width
 * @param {ComposerState & { escPressed?: boolean }} [state]
 */
export function busy(width, { escPressed = false, ...input } = {}) {
  const progress = `  ■■■⬝⬝⬝⬝⬝  esc ${escPressed ? 'again to ' : ''}interrupt`
  return screen([...composer(width, input), ends(progress, KEY_HINTS, width)])
}

/**
 * @param {number} width
 * @param {import('./draw.mjs').QuestionState} state
 */
export function question(width, { question, options, selected = 0 }) {
  const all = [...options, { label: 'Type your own answer' }]
  return screen(
    panel([
      '',
      ...wrap(question, width - 5).map(plain),
      '',
      ...all.flatMap(({ label, description }, index) => [
        colored(index === selected ? ACCENT : TEXT, `${index + 1}. ${label}`),
        ...(description ? [colored(MUTED, `   ${description}`)] : []),
      ]),
      '',
      plain('↑↓ select  enter submit  esc dismiss'),
    ]),
  )
}

/**
 * @param {number} width
 * @param {import('./draw.mjs').PermissionState} state
 */
export function permission(width, { command, selected = 0 }) {
  const answers = PERMISSION_OPTIONS.map(({ label }, index) =>
    index === selected ? inverse(` ${label} `) : ` ${label} `,
  )
  return screen(
    panel([
      plain('△ Permission required'),
      ...wrap(`$ ${command}`, width - 7).map(row => plain(`  ${row}`)),
      '',
      plain(`${answers.join(' ')}   ⇆ select  enter confirm`),
    ]),
  )
}

/**
 * What stands in the draft for a long paste.
 * @param {string} text
 */
export function folded(text) {
  return `[Pasted ~${text.split('\n').length} lines]`
}

/**
 * A message as it stands in the conversation once it is sent.
 * @param {number} width
 * @param {string} text
 */
export function sent(width, text) {
  return screen(panel(['', ...wrap(text, width - 5).map(plain), '']))
}

/**
 * @param {number} width
 * @param {string} text
 */
export function answer(width, text) {
  return screen(wrap(text, width - 5).map(row => `     ${row}`))
}

const KEY_HINTS = 'tab agents  ctrl+p commands'

/**
 * @param {number} width
 * @param {ComposerState} state
 */
function composer(width, { draft, hint = 'Ask anything... "Fix a failing test"', model = 'GPT-5' }) {
  const rows = draft ? wrap(draft, width - 5).map(plain) : [colored(MUTED, hint)]
  return [
    ...panel(['', ...rows, '', `${colored(ACCENT, 'Build')} ${colored(MUTED, '·')} ${plain(model)}`]),
    `  ${colored(ACCENT, `╹${'▀'.repeat(width - 3)}`)}`,
  ]
}

/** @param {string[]} rows */
const panel = rows => rows.map(row => `  ${colored(ACCENT, '┃')}${colored(TEXT, '  ')}${row}`)

/** @param {string} row */
const plain = row => colored(TEXT, row)
