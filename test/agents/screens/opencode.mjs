// OpenCode's screens. It draws on the alternate screen, which the caller turns on.
//
// All panels have a "┃" edge and a background of their own. In a terminal of more than 120 columns, a column with the
// conversation's title, its costs and the folder stands beside them, in the same rows.
//
// idle        a panel closed below by a half-block row "╹▀▀▀…": the draft, then a row with the agent's and the model's name
//             joined by a muted "·". An empty composer shows a muted hint. It has the cursor. Below: key hints.
//             A single word that begins with "/" opens a list of commands right above, with an edge on either side.
// busy        the same, the last row with a bar of "■" and "⬝" and "esc interrupt", after a first Esc "esc again
//             to interrupt". While it tries again, the reason stands between them, and covers both where it's narrow.
// question    in place of the composer: a panel without a closing row, with the question, a numbered menu and key
//             hints. Several questions have tabs above.
// permission  the same with "△ Permission required", what it is for and the answers in one row. "Allow always" leads to
//             another one, "△ Always allow".

import { CURSOR, colored, ends, inverse, screen, textWidth, wrap } from './draw.mjs'

const TEXT = 0xeeeeee
const MUTED = 0x808080
const ACCENT = 0x5c9cf5

export const ESCAPES_TO_STOP = 2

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
  return page(width, [...composer(width, state), ends('', KEY_HINTS, ownWidth(width) - 2)])
}

/**
 * @param {number} width
 * @param {ComposerState & { escPressed?: boolean, reason?: string }} [state] with the reason for which it tries again
 */
export function busy(width, { escPressed = false, reason, ...input } = {}) {
  const key = `esc ${escPressed ? 'again to ' : ''}interrupt`
  if (!reason)
    return page(width, [...composer(width, input), ends(`  ${BAR}  ${key}`, KEY_HINTS, ownWidth(width) - 2)])
  const rows = wrap(`${reason} [retrying in 4s attempt #2]`, ownWidth(width) - 12)
  const isRoomy = rows.length === 1 && textWidth(rows[0]) + key.length + 14 < ownWidth(width)
  const first = isRoomy ? ends(`  ${BAR} ${rows[0]}`, key, ownWidth(width) - 2) : `  ${BAR[0]}${rows[0]}`
  return page(width, [...composer(width, input), first, ...rows.slice(1).map(row => `          ${row}`)])
}

/**
 * @param {number} width
 * @param {import('./draw.mjs').QuestionState & { tabs?: string[], many?: boolean }} state
 */
export function question(width, { question, options, selected = 0, tabs = [], many = false }) {
  const all = [...options, { label: 'Type your own answer' }]
  const key = many ? 'toggle' : tabs.length > 0 ? 'confirm' : 'submit'
  return page(
    width,
    panel(width, [
      '',
      ...(tabs.length > 0 ? [[...tabs, 'Confirm'].join('   '), ''] : []),
      ...wrap(question, ownWidth(width) - 8).map(plain),
      '',
      ...all.flatMap(({ label, description }, index) => [
        colored(index === selected ? ACCENT : TEXT, `${index + 1}. ${many ? '[ ] ' : ''}${label}`),
        ...(description ? [colored(MUTED, `   ${description}`)] : []),
      ]),
      '',
      plain(`${tabs.length > 0 ? '⇆ tab  ' : ''}↑↓ select  enter ${key}  esc dismiss`),
      '',
    ]),
  )
}

/**
 * @param {number} width
 * @param {Partial<import('./draw.mjs').PermissionState> & { file?: string, lines?: string[] }} state with a command, or a
 *   file and its new lines
 */
export function permission(width, { command, file, lines = [], selected = 0 }) {
  const about = file
    ? [plain(`  → Edit ${file}`), '', ...lines.map((line, index) => ` ${index + 1} + ${line}`)]
    : [plain('  # Shell command'), '', ...wrap(`$ ${command}`, ownWidth(width) - 8).map(plain)]
  return page(
    width,
    panel(width, [
      '',
      plain('△ Permission required'),
      ...about,
      '',
      '',
      ...answers(width, PERMISSION_OPTIONS, selected),
    ]),
  )
}

/** What it asks after "Allow always". @param {number} width */
export function always(width) {
  const rows = ['', plain('△ Always allow'), '', plain('This will allow edit until the end.'), '', '']
  return page(
    width,
    panel(width, [...rows, ...answers(width, [{ label: 'Confirm' }, { label: 'Cancel' }], 0)]),
  )
}

/** @param {number} width @param {import('./draw.mjs').Option[]} options @param {number} selected */
function answers(width, options, selected) {
  const buttons = options.map(({ label }, index) =>
    index === selected ? inverse(` ${label} `) : ` ${label} `,
  )
  const keys = plain('⇆ select  enter confirm')
  return ownWidth(width) < 90 ? [buttons.join(' '), '', keys, ''] : [`${buttons.join(' ')}   ${keys}`, '']
}

/** With another name for one of them. */
const COMMANDS = [['/review'], ['/new', '/clear'], ['/exit', '/quit'], ['/undo']]

/** The command that is marked in the list, which Enter takes: what looks most alike. @param {string} [draft] */
function marked(draft = '') {
  if (!/^\/\S*$/.test(draft)) return null
  return (COMMANDS.find(names => names.includes(draft)) ?? COMMANDS[0])[0]
}

/** What Enter makes of a draft that looks like a command and is none. @param {string} draft */
export function misread(draft) {
  const isMisread = marked(draft) !== null && !COMMANDS.flat().includes(draft)
  return isMisread ? { draft: `${marked(draft)} ` } : null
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
  return page(width, panel(width, ['', ...wrap(text, ownWidth(width) - 8).map(plain), '']))
}

/**
 * @param {number} width
 * @param {string} text
 */
export function answer(width, text) {
  return page(
    width,
    wrap(text, ownWidth(width) - 8).map(row => `     ${row}`),
  )
}

const KEY_HINTS = 'tab agents  ctrl+p commands'
const BAR = '■■■⬝⬝⬝⬝⬝'

/**
 * @param {number} width
 * @param {ComposerState} state
 */
function composer(width, { draft, hint = 'Ask anything... "Fix a failing test"', model = 'GPT-5' }) {
  const rows = draft ? wrap(draft, ownWidth(width) - 8).map(plain) : [`${CURSOR}${colored(MUTED, hint)}`]
  if (draft) rows[rows.length - 1] += CURSOR
  const command = marked(draft)
  const list = command ? panel(width - 1, [`${command}   What it does`]) : []
  return [
    ...list.map(row => `${row}┃`),
    ...panel(width, ['', ...rows, '', `${colored(ACCENT, 'Build')} ${colored(MUTED, '·')} ${plain(model)}`]),
    `  ${colored(ACCENT, `╹${'▀'.repeat(ownWidth(width) - 5)}`)}`,
  ]
}

/** Without what stands beside the conversation. @param {number} width */
const ownWidth = width => (width > 120 ? width - SIDE_WIDTH : width)

/** @param {number} width @param {string[]} rows */
const panel = (width, rows) =>
  rows.map(row => `  ${colored(ACCENT, '┃')}${background(0x141414, filled(`  ${row}`, ownWidth(width) - 5))}`)

const SIDE_WIDTH = 42
const SIDE = ['• OpenCode 1.0.0', '', '~/code:main', '', 'LSPs are disabled', '', '2,480 tokens', 'Context']

/** @param {number} width @param {string[]} rows */
function page(width, rows) {
  if (ownWidth(width) === width) return screen(rows)
  const beside = (/** @type {number} */ index) => SIDE[(rows.length - 1 - index) % SIDE.length]
  return screen(
    rows.map(
      (row, index) =>
        filled(row, ownWidth(width)) + background(0x141414, filled(`  ${beside(index)}`, SIDE_WIDTH - 1)),
    ),
  )
}

/** @param {string} row @param {number} width */
const filled = (row, width) => row + ' '.repeat(Math.max(0, width - textWidth(row)))

/** @param {number} rgb @param {string} text */
const background = (rgb, text) => `\x1b[48;2;${rgb >> 16};${(rgb >> 8) & 255};${rgb & 255}m${text}\x1b[49m`

/** @param {string} row */
const plain = row => colored(TEXT, row)
