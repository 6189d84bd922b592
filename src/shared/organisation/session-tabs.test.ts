/*
 * Pins the pure functions behind the row of session tabs: following the screen, closing, stepping,
 * moving and reading stored state. Most states are written as short text and turned into objects
 * by the tabs helper, so before and after can be compared at a glance. Where a test uses toBe on a
 * state or list, it demands the very same object back, which is how callers can tell that nothing
 * changed.
 */
import { expect, test } from 'vitest'
import {
  closeSessionTab,
  EMPTY_SESSION_TABS,
  moveSessionTab,
  normalizeSessionTabs,
  previewSessionTab,
  type SessionTabState,
  showSessionTabs,
  stepSessionTab,
  tabsToClose,
  withTabIds,
} from './session-tabs'

/** Tabs as text: "a b* c!" has the preview b and the active c. */
function tabs(text: string): SessionTabState {
  // At most one word should carry "!", as the first one found becomes the active tab.
  const words = text.split(' ').filter(Boolean)
  const plain = (word: string) => word.replace(/[*!]/g, '')
  const active = words.find(word => word.includes('!'))
  return {
    ids: words.map(plain),
    activeId: active ? plain(active) : null,
    previewIds: words.filter(word => word.includes('*')).map(plain),
  }
}

// The viewed session is the first on screen. For "a b* c*!" showing a, b and d, c is the preview
// that leaves, so d takes its place while b stays a preview. For "a! z" showing a, b and c, no
// place is free: b opens right of a, then c right of b, both before z.
test.each([
  { from: '', shown: 'a', preview: true, to: 'a*!', why: 'a new tab is a preview' },
  { from: 'a*!', shown: 'b', preview: true, to: 'b*!', why: 'the next session takes the preview’s place' },
  { from: 'x p*! y', shown: 'q', preview: true, to: 'x q*! y', why: 'it takes that place inside the row' },
  { from: 'x p*!', shown: 'x', preview: true, to: 'x!', why: 'a preview goes when a kept tab is shown' },
  { from: 'a! z', shown: 'a b c', preview: true, to: 'a! b* c* z', why: 'panes follow one another' },
  { from: 'a b* c*!', shown: 'a b d', preview: true, to: 'a! b* d*', why: 'a replaced pane gives its place' },
  { from: 'p*!', shown: '', preview: true, to: 'p*!', why: 'nothing on screen changes nothing' },
  { from: 'a! z', shown: 'b', preview: false, to: 'a b! z', why: 'kept tabs open beside the active one' },
  { from: 'a p*!', shown: 'p', preview: false, to: 'a p!', why: 'without previews, previews are kept' },
])('tabs follow the screen: $why', ({ from, shown, preview, to }) => {
  const onScreen = shown.split(' ').filter(Boolean)
  const before = tabs(from)
  const after = showSessionTabs(before, onScreen, onScreen[0] ?? null, preview)
  expect(after).toEqual(tabs(to))
  // Showing the same screen again must settle at once, with the same object and not an equal copy.
  expect(showSessionTabs(after, onScreen, onScreen[0] ?? null, preview)).toBe(after)
})

// The neighbour is looked up at the closed tab's old index in the shortened row. Closing c leaves
// nothing at index 2, so b at index 1 is taken.
test.each([
  ['b', ['a', 'c'], 'c'],
  ['c', ['a', 'b'], 'b'],
  ['gone', ['a', 'b', 'c'], null],
])('closing tab %s leaves %j and goes to %s', (id, ids, neighbor) => {
  expect(closeSessionTab(['a', 'b', 'c'], id)).toEqual({ ids, neighbor })
})

// From a, a step back gives (0 - 1 + 3) % 3 = 2, which is c. Without a current tab the step enters
// the row from the matching end.
test('steps around both ends', () => {
  expect(stepSessionTab(['a', 'b', 'c'], 'c', 1)).toBe('a')
  expect(stepSessionTab(['a', 'b', 'c'], 'a', -1)).toBe('c')
  expect(stepSessionTab(['a', 'b', 'c'], null, -1)).toBe('c')
  expect(stepSessionTab([], 'a', 1)).toBeNull()
})

test('names the tabs that a menu entry closes', () => {
  expect(tabsToClose(['a', 'b', 'c'], 'b', 'others')).toEqual(['a', 'c'])
  expect(tabsToClose(['a', 'b', 'c'], 'b', 'right')).toEqual(['c'])
  // An id without a tab must close nothing; slicing from its index of -1 plus one would close the
  // whole row.
  expect(tabsToClose(['a', 'b', 'c'], 'gone', 'right')).toEqual([])
})

// The target index counts places in the row without the moved tab, so 9 becomes 2 and -1 becomes
// 0.
test('moves a tab, and no further than the ends of the row', () => {
  const ids = ['a', 'b', 'c']
  expect(moveSessionTab(ids, 'a', 9)).toEqual(['b', 'c', 'a'])
  expect(moveSessionTab(ids, 'c', -1)).toEqual(['c', 'a', 'b'])
  expect(moveSessionTab(ids, 'b', 1)).toBe(ids)
  expect(moveSessionTab(ids, 'gone', 0)).toBe(ids)
})

// Previews are listed in tab order, so b comes before the older preview c. A tab off screen, such
// as a in the second state, stays kept.
test('a tab on screen can become a preview again', () => {
  expect(previewSessionTab(tabs('a b! c*'), 'b', ['b'])).toEqual(tabs('a b*! c*'))
  const state = tabs('a b!')
  expect(previewSessionTab(state, 'a', ['b'])).toBe(state)
})

// The unchanged state comes back only for the same ids array; a copy with equal ids gives a new
// object.
test('tabs that go are neither active nor previews', () => {
  const state = tabs('a b* c!')
  expect(withTabIds(state, ['a'])).toEqual(tabs('a'))
  expect(withTabIds(state, state.ids)).toBe(state)
})

test('reads whatever was stored', () => {
  expect(normalizeSessionTabs(null)).toEqual(EMPTY_SESSION_TABS)
  expect(
    normalizeSessionTabs({ ids: ['a', 'a', '', 7, 'b'], activeId: 'c', previewIds: ['b', 'x', 'b'] }),
  ).toEqual({ ids: ['a', 'b'], activeId: null, previewIds: ['b'] })
})
