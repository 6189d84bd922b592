/*
 * Runs raw titles, due dates and item texts through the checkers and compares the cleaned value on
 * success, or the exact message on refusal.
 */
import { expect, test } from 'vitest'
import { checkChecklistInput, checkItemTexts } from './checklists'

const DUE = 'due must be a date written YYYY-MM-DD, or null to clear it'

// The impossible 2026-02-29 rolls over to 1 March, so its key no longer equals the text, while the
// leap day of 2028 survives. An empty due clears the date.
test.each([
  [{ title: '  two   words ' }, { title: 'two words' }],
  [
    { title: 'x'.repeat(250), due: null },
    { title: 'x'.repeat(200), due: null },
  ],
  [{ title: ' ' }, 'title is required'],
  [{ title: 7 }, 'title is required'],
  [{}, {}],
  [{ due: '' }, { due: null }],
  [{ due: ' 2026-03-01 ' }, { due: '2026-03-01' }],
  [{ due: '2028-02-29' }, { due: '2028-02-29' }],
  [{ due: '2026-02-29' }, DUE],
  [{ due: '2026-3-1' }, DUE],
  [{ due: 20260301 }, DUE],
])('checks %j', (input, expected) => {
  const checked = checkChecklistInput(input, false)
  expect(checked.ok ? checked.value : checked.message).toEqual(expected)
})

// Blank texts are dropped rather than refused, but one non-string fails the whole list.
test('takes one text or several, and no others', () => {
  expect(checkItemTexts([' a ', ' ', 'b'])).toEqual({ ok: true, value: ['a', 'b'] })
  expect(checkItemTexts('a')).toEqual({ ok: true, value: ['a'] })
  expect(checkItemTexts(['a', 7])).toMatchObject({ ok: false })
  expect(checkChecklistInput({}, true)).toMatchObject({ ok: false })
})
