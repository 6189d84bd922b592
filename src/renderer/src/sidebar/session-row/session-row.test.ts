/*
 * Checks the short texts and the measures of a session row: tags, the room for a path, and the
 * lines of the tree.
 */
import { expect, test } from 'vitest'
import { describeLabels, tagsText } from '../../session-parts/marks/label-words'
import { pathWidth } from './name-with-path'
import { treeLines } from './tree-row'

test('shows the first tag and how many more there are', () => {
  expect(tagsText(['api', 'ui', 'db'])).toBe('#api +2')
  expect(tagsText(['api'])).toBe('#api')
  expect(tagsText()).toBe('')
  expect(describeLabels({ role: 'lead', tags: ['api', 'ui'] })).toBe('Lead · #api #ui')
})

// “site” has 4 characters and 2 are added, which makes 6. The long folder would need 28 and is
// capped at 16. “/” has no folder, so its own length counts: 1 + 2.
test.each([
  ['/home/me/site/', 6],
  ['C:\\work\\api', 5],
  ['/a/very-long-name-of-a-folder', 16],
  ['/', 3],
])('keeps room for the last folder of %s', (path, width) => {
  expect(pathWidth(path)).toBe(width)
})

// As `continues` is false, the line at 22 ends halfway down.
test('joins a row of the tree to its neighbours', () => {
  const guide = { through: [1], continues: false, opensDown: true }
  expect(treeLines(2, true, guide)).toEqual([
    { left: 12, top: '0px', bottom: '-2px' },
    { left: 22, top: '0px', bottom: '50%' },
    { left: 22, top: '50%', width: 6 },
    { left: 32, top: 'calc(50% + 6px)', bottom: '-2px' },
  ])
})
