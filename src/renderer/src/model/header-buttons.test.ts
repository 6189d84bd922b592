/*
 * Checks the header button settings through the functions that read and write them, without a
 * window.
 */
import { expect, test } from 'vitest'
import {
  HEADER_BUTTONS,
  headerButtonShown,
  pluginHeaderButtonShown,
  withHeaderButton,
  withPluginHeaderButton,
} from './header-buttons'
import { testSettings } from './test-window'

const shownIn = (settings: typeof testSettings) =>
  HEADER_BUTTONS.filter(({ id }) => headerButtonShown(settings, id)).map(({ id }) => id)

test('every button but the AI mark is shown until it is hidden', () => {
  const all = HEADER_BUTTONS.map(({ id }) => id)
  expect(shownIn(testSettings)).toEqual(all.filter(id => id !== 'aiBadge'))
  for (const id of all) {
    const flipped = withHeaderButton(testSettings, id, !headerButtonShown(testSettings, id))
    expect(headerButtonShown(flipped, id)).toBe(id === 'aiBadge')
    // Hiding a shown button leaves two fewer than all, because the AI mark is hidden already.
    // Flipping the AI mark itself shows all of them.
    expect(shownIn(flipped).length).toBe(all.length - (id === 'aiBadge' ? 0 : 2))
  }
})

test('a plugin named like a button has one of its own, and showing one forgets every copy', () => {
  // The plugin is stored under 'plugin:related', so the built-in 'related' stays visible.
  const hidden = withPluginHeaderButton(testSettings, 'related', false)
  expect(pluginHeaderButtonShown(hidden, 'related')).toBe(false)
  expect(headerButtonShown(hidden, 'related')).toBe(true)
  const twice = { ...testSettings, hiddenHeaderButtons: ['related', 'loop', 'related'] }
  expect(withHeaderButton(twice, 'related', true).hiddenHeaderButtons).toEqual(['loop'])
})
