/*
 * Checks how a key press becomes a chord, when a chord is refused, and what the table holds after
 * one is accepted. The presses are plain objects, and the platform is passed to each call, so the
 * cases for macOS and for other systems run on any machine. The tables come from the real
 * defaults: a changed default or label can break a case here.
 */
import { expect, test } from 'vitest'
import { effectiveShortcuts, isSameChord, platformShortcuts } from '../../shortcuts/bindings'
import { type KeyPress, matchShortcut } from '../../shortcuts/platform-keys'
import { chordOf, whyTaken, withChord } from './record-chord'

/**
 * `held` is searched for the names of modifiers: 'meta shift' sets metaKey and shiftKey and leaves
 * the other two false. `key` is the character that came out, `code` the place on the keyboard.
 */
const press = (key: string, code: string, held: string): KeyPress => ({
  key,
  code,
  metaKey: held.includes('meta'),
  ctrlKey: held.includes('ctrl'),
  shiftKey: held.includes('shift'),
  altKey: held.includes('alt'),
})

// The third value says whether it is macOS. It decides what Control is: 'mod' elsewhere, while on
// macOS Control+K makes no chord at all.
test.each([
  ['a letter with Shift', press('K', 'KeyK', 'shift'), true, { key: 'K', modifiers: ['shift'], code: 'K' }],
  [
    'what Option makes of a letter',
    press('˜', 'KeyN', 'alt'),
    true,
    { key: 'N', modifiers: ['alt'], code: 'n' },
  ],
  [
    'a key that waits for another',
    press('Dead', 'Backquote', 'ctrl'),
    false,
    { key: '`', modifiers: ['mod'], code: '`' },
  ],
  [
    'a character that Shift makes',
    press('!', 'Digit1', 'meta shift'),
    true,
    { key: '!', modifiers: ['mod', 'shift'], code: '!' },
  ],
  ['a letter alone', press('k', 'KeyK', ''), true, null],
  ['a modifier alone', press('Meta', 'MetaLeft', 'meta'), true, null],
  ['Control on macOS', press('k', 'KeyK', 'ctrl'), true, null],
])('records %s', (_, keys, mac, chord) => {
  expect(chordOf(keys, mac)).toEqual(chord)
})

test.each([
  // The default holds another character for the same key.
  ['the key of another action', press('>', 'Period', 'meta shift'), true, 'Already used by “Next Tab”'],
  ['its own', press('r', 'KeyR', 'meta'), true, null],
  ['a key of the programs in terminals', press('c', 'KeyC', 'ctrl'), false, 'Ctrl+C belongs to the terminal'],
  ['the same on macOS', press('y', 'KeyY', 'meta'), true, null],
  ['the keys of a paste', press('V', 'KeyV', 'ctrl shift'), false, 'Ctrl+Shift+V belongs to the terminal'],
  ['a scroll key', press('Home', 'Home', 'ctrl shift'), false, 'Already used by “Scroll Shortcuts”'],
  ['the same on macOS', press('ArrowUp', 'ArrowUp', 'meta'), true, 'Already used by “Scroll Shortcuts”'],
  ['a key for the size of letters', press('=', 'Equal', 'ctrl'), false, 'Already used by “Font Size”'],
  ['a capital letter', press('A', 'KeyA', 'shift'), false, 'Shift+A is needed for typing'],
])('Rename Tab and %s', (_, keys, mac, problem) => {
  // Table, chord and check must get the same platform; the `!` holds because each press above has
  // a modifier that counts there.
  const table = platformShortcuts(mac)
  expect(whyTaken('renameSession', keys, chordOf(keys, mac)!, table, mac)).toBe(problem)
})

test('what is recorded answers its press alone, and all other actions are stored with it', () => {
  const keys = press('j', 'KeyJ', 'ctrl alt')
  const table = withChord('renameSession', keys, chordOf(keys, false)!, platformShortcuts(false), false)
  const stored = effectiveShortcuts(table, false)
  // Asks every action whether it answers the press, so a second one that did would fail the test,
  // too.
  expect(Object.entries(stored).filter(([, binding]) => matchShortcut(keys, binding, false))).toEqual([
    ['renameSession', { key: 'J', modifiers: ['mod', 'alt'], code: 'j' }],
  ])
  // Stands for the actions nobody touched: their keys come through storing and reading unchanged.
  expect(isSameChord(stored.closeTab, platformShortcuts(false).closeTab)).toBe(true)
})
