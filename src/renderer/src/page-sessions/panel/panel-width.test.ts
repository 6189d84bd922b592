/*
 * Pins down how a stored, dragged or key-chosen panel width becomes whole pixels within its
 * limits, or null where there is none to use.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { fittingWidth, readPanelWidth, widthAfterKey } from './panel-width'

afterEach(() => vi.unstubAllGlobals())

test.each([
  ['250', null],
  ['wide', null],
  [null, null],
  ['300', 300],
  ['2000', 960],
])('a stored width of %s', (stored, width) => {
  vi.stubGlobal('localStorage', { getItem: () => stored })
  expect(readPanelWidth('any')).toBe(width)
})

// Each key starts from 400, so an arrow moves it by 24.
test.each([
  ['Home', 1000, 622],
  ['End', 1000, 300],
  ['Home', 600, 300],
  ['ArrowLeft', 1000, 424],
  ['ArrowRight', 1000, 376],
  ['Enter', 1000, null],
])('%s in a row of %d pixels', (key, row, width) => expect(widthAfterKey(key, 400, row)).toBe(width))

test('whole pixels', () => expect(fittingWidth(400.6, 1000)).toBe(401))
