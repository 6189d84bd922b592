// Codex's screens.
//
// idle        "›" in the first column, then the draft, long drafts on indented rows. An empty composer shows a dim
//             placeholder. It has the cursor. Below: a row with the model and what is left of the context.
// busy        "Working" with the time and "esc to interrupt" in brackets, above the composer
// answering   while it writes an answer, only the last row says "esc to interrupt", and in former versions only the title
//             tells. An Enter cuts that answer off; Tab sends the draft after it.
// question    in place of the composer: how many questions there are, the question, a numbered menu with the
//             descriptions beside the options, key hints that name "esc to interrupt" as well
// permission  in place of the composer: "Would you like to run …", the command, a numbered menu, a key hint
// trust       the question at the first start in a folder

import { bold, CURSOR, dim, menu, onGround, screen, textWidth, wrap } from './draw.mjs'

/** The answers to a permission question, in the menu's order. */
export const PERMISSION_OPTIONS = [
  { label: 'Yes, proceed (y)' },
  { label: "Yes, and don't ask again for this command (p)" },
  { label: 'No, and tell Codex what to do differently (esc)' },
]

/** The answers to the trust question, in the menu's order. */
export const TRUST_OPTIONS = [{ label: 'Trust and continue' }, { label: 'Back to Agent Command Center' }]

/**
 * @typedef {object} ComposerState
 * @property {string} [draft]
 * @property {string} [placeholder] shown while there is no draft
 */

/**
 * @param {number} width
 * @param {ComposerState} [state]
 */
export function idle(width, state = {}) {
  return screen(composer(width, state))
}

/**
 * @param {number} width
 * @param {ComposerState & { seconds?: number, writes?: boolean, isFormer?: boolean, inserts?: boolean }} [state] `inserts` with
 * vim's keys
 */
export function busy(
  width,
  { seconds = 3, writes = false, isFormer = false, inserts = false, ...input } = {},
) {
  if (writes) return isFormer ? idle(width, input) : answering(width, input)
  return screen([
    `• ${bold('Working')} ${dim(`(${seconds}s • esc ${inserts ? 'twice ' : ''}to interrupt)`)}`,
    ...composer(width, input),
  ])
}

/**
 * @param {number} width
 * @param {ComposerState} [state]
 */
export function answering(width, state = {}) {
  return screen(composer(width, state, 'esc to interrupt', 'tab to queue message'))
}

/**
 * @param {number} width
 * @param {import('./draw.mjs').QuestionState & { number?: number, total?: number, notes?: string }} state
 */
export function question(width, { question, options, selected = 0, number = 1, total = 1, notes }) {
  const all = [...options, { label: 'None of the above', description: 'Add details in the notes' }]
  const labelWidth = Math.max(...all.map(option => textWidth(option.label)))
  return screen([
    `  Question ${number}/${total}`,
    ...wrap(question, width - 2).map(row => `  ${row}`),
    '',
    ...all.map(({ label, description }, index) => {
      const row = `  ${index === selected ? '›' : ' '} ${index + 1}. ${label}`
      return description ? row + ' '.repeat(labelWidth - textWidth(label) + 2) + dim(description) : row
    }),
    '',
    ...(notes === undefined ? [] : [`  › ${notes}${CURSOR}`, '']),
    notes === undefined
      ? dim('  tab to add notes | enter to submit answer | esc to interrupt')
      : dim('  tab or esc to clear notes | enter to submit answer'),
  ])
}

/**
 * @param {number} width
 * @param {import('./draw.mjs').PermissionState} state
 */
export function permission(width, { command, selected = 0 }) {
  return screen([
    bold('  Would you like to run the following command?'),
    '',
    ...wrap(`$ ${command}`, width - 2).map(row => `  ${row}`),
    '',
    ...menu('›', PERMISSION_OPTIONS, selected),
    '',
    dim('  Press enter to confirm or esc to cancel'),
  ])
}

/**
 * @param {number} width
 * @param {{ folder: string, selected?: number }} state
 */
export function trust(width, { folder, selected = 0 }) {
  return screen([
    bold('  Folder access'),
    ...wrap(folder, width - 2).map(row => `  ${row}`),
    '',
    ...wrap('Trust this folder? Codex can change and run files here.', width - 2).map(row => `  ${row}`),
    '',
    ...menu('›', TRUST_OPTIONS, selected),
    '',
    dim('  enter continue · esc back · ^c quit'),
  ])
}

const COMMANDS = ['/clear', '/compact', '/exit', '/new', '/quit', '/review']

/** What Enter makes of a draft that looks like a command and is none. @param {string} draft */
export function misread(draft) {
  const isMisread = /^\/[a-z]+$/.test(draft) && !COMMANDS.includes(draft)
  return isMisread ? { draft, notice: `Unrecognized command '${draft}'. Type "/" for all of them.` } : null
}

/** Of a longer draft, the composer shows the end, and no row below it. */
const MOST_ROWS = 18

/** A long paste is folded, however many lines it has. */
export const PASTE_SHOWN = { lines: Infinity, characters: 1000 }

/**
 * What stands in the draft for a long paste.
 * @param {string} text
 */
export function folded(text) {
  return `[Pasted Content ${text.length} chars]`
}

/**
 * A message as it stands in the conversation once it is sent: with the composer's glyph, but dim, and on a ground of its own.
 * @param {number} width
 * @param {string} text
 */
export function sent(width, text) {
  const rows = wrap(text, width - 2).map((row, index) => `${index === 0 ? dim('›') : ' '} ${row}`)
  return screen(rows.map(row => onGround(width, row)))
}

/**
 * @param {number} width
 * @param {string} text
 */
export function answer(width, text) {
  return screen(wrap(text, width - 2).map((row, index) => `${index === 0 ? '•' : ' '} ${row}`))
}

/**
 * @param {number} width
 * @param {ComposerState} state
 */
function composer(
  width,
  { draft, placeholder = 'Ask for a change' },
  keys = '? for shortcuts',
  keysOfDraft = '← for agents',
) {
  const rows = draft ? wrap(draft, width - 2) : [`${CURSOR}${dim(placeholder)}`]
  if (draft) rows[rows.length - 1] += CURSOR
  const shown = rows.slice(-MOST_ROWS).map((row, index) => `${index === 0 ? bold('›') : ' '} ${row}`)
  if (rows.length > MOST_ROWS)
    return ['', `${shown[0]}${' '.repeat(width - 1 - textWidth(shown[0]))}↑`, ...shown.slice(1)]
  return [
    '',
    ...shown,
    '',
    dim('  gpt-5 · 100% context left'),
    dim(`  ${draft ? keysOfDraft : '← for agents'} · ${keys}`),
  ]
}
