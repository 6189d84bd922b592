/*
 * Checks the way from a chord to a key press: that no two defaults collide, how stored bindings
 * displace them, which action a press stands for on several keyboard layouts, and how chords are
 * written. The platform is passed to the functions that take one, so both sides are checked on any
 * machine. Only the last test leaves it out, and it builds the expected text with the same
 * default.
 */
import { expect, test } from 'vitest'
import type { ShortcutBinding, ShortcutModifier } from '../../../shared/records/settings'
import {
  DEFAULT_SHORTCUTS,
  effectiveShortcuts,
  isSameChord,
  platformShortcuts,
  type ShortcutAction,
  UNBOUND,
} from './bindings'
import { formatBinding, withShortcut } from './format'
import { type KeyPress, keyFromCode, matchShortcut, pressedShortcuts } from './platform-keys'

/**
 * The key is the code unchanged, so bound('b', 'mod') shows "b" where the default shows "B". They
 * are the same chord, but not equal to toEqual.
 */
const bound = (code: string, ...modifiers: ShortcutModifier[]): ShortcutBinding => ({
  key: code,
  modifiers,
  code,
})

test('no two actions share a chord, and every one carries the primary modifier', () => {
  // Unbound actions are left out, because they would all count as the same chord.
  const bindings = Object.values(DEFAULT_SHORTCUTS).filter(binding => binding.code)
  for (const binding of bindings) {
    expect(bindings.filter(other => isSameChord(other, binding))).toEqual([binding])
    expect(binding.modifiers).toContain('mod')
  }
})

test('a default gives way to whatever the person bound to its chord', () => {
  expect(effectiveShortcuts(null, true)).toEqual(DEFAULT_SHORTCUTS)
  // macOS keeps this one for itself.
  expect(effectiveShortcuts({ nextSplitPane: bound('`', 'mod') }, true)).toEqual(DEFAULT_SHORTCUTS)
  // The upper case B still takes the chord of toggleSidebar, and alt before mod still that of
  // memoNewPage. "gone" is no action, yet its binding counts.
  const own = { toggleMemo: bound('B', 'mod'), gone: bound('n', 'alt', 'mod'), closeTab: UNBOUND }
  const table = effectiveShortcuts(own, true)
  expect(table).toMatchObject({ ...own, toggleSidebar: UNBOUND, memoNewPage: UNBOUND })
  // An override without keys, like that of closeTab, takes nothing from the other actions.
  expect(table.closeSession).toEqual(DEFAULT_SHORTCUTS.closeSession)
  // Only defaults give way: two stored bindings with one chord both stay.
  expect(effectiveShortcuts({ a: bound('x', 'mod'), b: bound('x', 'mod') }, true)).toMatchObject({
    a: bound('x', 'mod'),
    b: bound('x', 'mod'),
  })
})

test('outside macOS, Control with a letter or a bracket stays with the programs in the terminals', () => {
  const table = platformShortcuts(false)
  // A single modifier is mod here, so such a chord would be Control with the key alone.
  for (const [action, { code, modifiers }] of Object.entries(table)) {
    // There is no program in a chat.
    if (modifiers.length === 1 && action !== 'findInChat') expect(code).not.toMatch(/^[a-z[\]]$/)
  }
  const keys = (actions: ShortcutAction[]) => actions.map(action => formatBinding(table[action], false))
  expect(keys(['toggleSidebar', 'clearSession', 'renameSession', 'newSession', 'closeTab'])).toEqual([
    'Ctrl+Shift+B',
    'Ctrl+Shift+K',
    'Ctrl+Shift+R',
    'Ctrl+Shift+T',
    'Ctrl+Shift+W',
  ])
  // Another action has the same keys with Shift: Ctrl+Shift+W must never end a session.
  expect(keys(['nextSession', 'prevSession', 'closeSession'])).toEqual([
    'Ctrl+PgDn',
    'Ctrl+PgUp',
    'Ctrl+Alt+W',
  ])
  // Adding Shift or another chord could make two actions collide that don't on macOS, so this
  // table needs the check as well.
  const bindings = Object.values(table).filter(binding => binding.code)
  for (const binding of bindings) {
    expect(bindings.filter(other => isSameChord(other, binding))).toEqual([binding])
  }
  // A whole table that was stored on macOS, and one key of the person's own.
  const own = { ...DEFAULT_SHORTCUTS, toggleSidebar: bound('y', 'mod') }
  // The stored macOS defaults fall away where this platform has its own, as "mod w" does for
  // closeSession. "mod y" differs from the default "mod b" and stays.
  expect(effectiveShortcuts(own, false)).toEqual({ ...table, toggleSidebar: bound('y', 'mod') })
})

/**
 * The modifiers come as one string: "ctrl shift" sets ctrlKey and shiftKey and leaves the other
 * two false.
 */
const press = (key: string, code: string, held: string): KeyPress => ({
  key,
  code,
  metaKey: held.includes('meta'),
  ctrlKey: held.includes('ctrl'),
  shiftKey: held.includes('shift'),
  altKey: held.includes('alt'),
})

/**
 * key is what the layout makes of the press, code the place on the keyboard, and null means that
 * no action answers. The layout's name only labels the test. In the first row, "w" lies where
 * Comma is elsewhere, and the letter decides: Control and Alt with it give closeSession.
 */
const LAYOUTS: readonly [layout: string, key: string, code: string, held: string, action: string | null][] = [
  // Letters and signs are where the layout has them.
  ['Dvorak', 'w', 'Comma', 'ctrl alt', 'closeSession'],
  ['Dvorak', ',', 'KeyW', 'ctrl', 'toggleSettings'],
  ['Dvorak', '<', 'KeyW', 'ctrl shift', 'prevTab'],
  ['Dvorak', '{', 'Minus', 'ctrl shift', 'prevWorkspace'],
  ['Dvorak', 'V', 'Period', 'ctrl shift', null],
  ['French', 'Z', 'KeyW', 'ctrl shift', null],
  ['French', 'W', 'KeyZ', 'ctrl shift', 'closeTab'],
  ['French', ',', 'KeyM', 'ctrl', 'toggleSettings'],
  ['French', '?', 'KeyM', 'ctrl shift', null],
  ['German', '>', 'IntlBackslash', 'ctrl shift', 'nextTab'],
  // Everything else goes by its place.
  ['French', '&', 'Digit1', 'ctrl', 'viewFolders'],
  ['French', 'é', 'Digit2', 'ctrl', 'viewList'],
  ['French', '²', 'Backquote', 'ctrl', 'nextSplitPane'],
  ['German', ':', 'Period', 'ctrl shift', 'nextTab'],
  ['German', 'Ü', 'BracketLeft', 'ctrl shift', 'prevWorkspace'],
  ['German', 'Dead', 'Backquote', 'ctrl', 'nextSplitPane'],
  ['Russian', 'И', 'KeyB', 'ctrl shift', 'toggleSidebar'],
  ['Russian', 'б', 'Comma', 'ctrl', 'toggleSettings'],
  // So do signs that mean nothing with these keys.
  ['German', '+', 'BracketRight', 'ctrl alt', 'sessionHistoryForward'],
  ['French', '$', 'BracketRight', 'ctrl alt', 'sessionHistoryForward'],
  ['French', ';', 'Comma', 'ctrl', 'toggleSettings'],
  ['American', '}', 'BracketRight', 'ctrl shift', 'nextWorkspace'],
]

test.each(LAYOUTS)('on a %s keyboard, %s at %s with %s is %s', (_, key, code, held, action) => {
  const bindings = Object.entries(platformShortcuts(false))
  // Comparing the whole list also shows that no second action answers the same press.
  expect(pressedShortcuts(press(key, code, held), bindings, false)).toEqual(action === null ? [] : [action])
})

// The two values at the end are whether it runs as on macOS and whether the press should match.
// The last row has an empty key, which must not match the empty code of an unbound action.
test.each([
  ['next tab by the place of its key', press('>', 'Period', 'meta shift'), 'nextTab', true, true],
  ['a letter on another layout', press('и', 'KeyB', 'meta'), 'toggleSidebar', true, true],
  [
    'Option that makes another character',
    press('“', 'BracketLeft', 'meta alt'),
    'sessionHistoryBack',
    true,
    true,
  ],
  ['one modifier too many', press('b', 'KeyB', 'meta shift'), 'toggleSidebar', true, false],
  ['Control on macOS', press('b', 'KeyB', 'ctrl'), 'toggleSidebar', true, false],
  ['Control elsewhere', press('b', 'KeyB', 'ctrl'), 'toggleSidebar', false, true],
  ['an unbound action', press('', '', 'meta'), 'closeAllTabs', true, false],
] as const)('matches %s', (_, keyPress, action, mac, matches) => {
  // These are the macOS defaults even in the row for other platforms. There mod stands for
  // Control, so Control with b matches "mod b".
  expect(matchShortcut(keyPress, DEFAULT_SHORTCUTS[action], mac)).toBe(matches)
})

// Numpad1 and Space have no name by place and give null; namedKey then goes by the key itself.
test('names keys by their place', () => {
  expect(['KeyQ', 'Digit7', 'Backslash', 'Numpad1', 'Space'].map(keyFromCode)).toEqual([
    'q',
    '7',
    '\\',
    null,
    null,
  ])
})

test.each([
  ['memoDeletePage', '⌘⌥⌫', 'Ctrl+Alt+Backspace'],
  ['scrollPaneUp', '⌘⇧PgUp', 'Ctrl+Shift+PgUp'],
  ['nextTab', '⌘⇧>', 'Ctrl+Shift+>'],
] as const)('writes %s as %s or %s', (action, mac, other) => {
  expect(formatBinding(DEFAULT_SHORTCUTS[action], true)).toBe(mac)
  expect(formatBinding(DEFAULT_SHORTCUTS[action], false)).toBe(other)
})

test('a tooltip names the chord only when there is one', () => {
  expect(withShortcut('Close All', UNBOUND, 'Closes')).toBe('Close All\nCloses')
  // The expected text is built with formatBinding, since it depends on the platform that the test
  // runs on. Without a description there is no second line.
  expect(withShortcut('Hide', DEFAULT_SHORTCUTS.toggleSidebar)).toBe(
    `Hide (${formatBinding(DEFAULT_SHORTCUTS.toggleSidebar)})`,
  )
})
