/*
 * Checks the way from rows to what is stored and back: trimming, repeats, the limit and colours
 * that belong to no reply.
 */
import { expect, test } from 'vitest'
import type { QuickReplyColor } from '../../../../shared/conversation/preferences'
import { newRow, savedKey, toRows, toSaved } from './saved-replies'

const save = (...rows: [text: string, color?: QuickReplyColor][]) =>
  toSaved(rows.map(([text, color]) => newRow(text, color)))

test('replies are stored once, without blanks, in the colour of their first row', () => {
  // The blue ' yes ' comes first, so the green one is dropped. The first 'no' has no colour, and
  // the red of its repeat isn't taken over.
  expect(save([' yes ', 'blue'], [''], ['no'], ['no', 'red'], ['yes', 'green'])).toEqual({
    replies: ['yes', 'no'],
    colors: { yes: 'blue' },
  })
  expect(save(['a'], [' '])).toEqual({ replies: ['a'] })
  expect(
    save(
      ...Array.from({ length: 9 }, (_, index) => [`${index}`, 'red'] as const).map(
        row => [...row] as [string, QuickReplyColor],
      ),
    ),
  ).toMatchObject({
    replies: ['0', '1', '2', '3', '4', '5', '6', '7'],
  })
})

test('what is stored comes back as the same rows', () => {
  // '__proto__' must not pick up an inherited value as its colour.
  const saved = { replies: ['yes', '__proto__'], colors: { yes: 'blue', gone: 'red', no: 'brown' } }
  const rows = toRows(saved)
  expect(rows.map(({ color }) => color)).toEqual(['blue', null])
  expect(savedKey(toSaved(rows))).toBe(savedKey({ replies: saved.replies, colors: { yes: 'blue' } }))
})
