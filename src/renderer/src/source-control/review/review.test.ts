/*
 * Checks the prompt text for picked lines, the picking itself, and the store's way through opening
 * and closing with a stubbed `window.api`.
 */
import { expect, test, vi } from 'vitest'
import { eventually } from '../../../../../test/eventually'
import type { Workspace } from '../../../../shared/records/workspaces'
import type { DiffLine } from '../../../../shared/source-control/review'
import { NO_PICKS, pickedLines, toggleLine } from './picks'
import { buildReviewPrompt } from './prompt'
import { closeReview, openReview, useReview } from './review-state'

const line = (
  type: DiffLine['type'],
  oldNumber: number | null,
  newNumber: number | null,
  content: string,
) => ({
  type,
  oldNumber,
  newNumber,
  content,
})

test('an agent is told the file, the lines as they stand there, and the comment', () => {
  const lines = [
    line('add', null, 12, '\tconst a'),
    line('context', 11, 13, 'b'),
    line('del', 12345, null, 'c'),
  ]
  // The prompt cites 12, the first line's number. Numbers are padded to four places, so 12 gets
  // two more spaces, while 12345 is longer and pushes its bar one place to the right.
  expect(buildReviewPrompt('src/a b.ts', lines, 'Why?\nTest it.')).toBe(
    'src/a b.ts:12 를 봐줘\n\n    12 |+\tconst a\n    13 | b\n  12345 |-c\n\nWhy?\nTest it.',
  )
  expect(buildReviewPrompt('a', [], 'Why?')).toBe('a 를 봐줘\n\nWhy?')
})

test('lines are picked one by one, or with Shift in a row within their hunk', () => {
  // Runs the steps from no picks and lists the keys in the order they were added, written as
  // `hunk:line`.
  const pick = (...steps: [hunk: number, line: number, shift?: boolean][]) => [
    ...steps.reduce(
      (picks, [hunk, line, shift = false]) => toggleLine(picks, { hunk, line }, shift),
      NO_PICKS,
    ).keys,
  ]
  expect(pick([0, 3], [0, 1])).toEqual(['0:3', '0:1'])
  expect(pick([0, 3], [0, 3])).toEqual([])
  expect(pick([0, 3], [0, 5, true], [0, 2, true])).toEqual(['0:3', '0:4', '0:5', '0:2'])
  // Also from a line that isn't picked any more.
  expect(pick([0, 3], [0, 3], [0, 4, true])).toEqual(['0:3', '0:4'])
  // Shift doesn't reach across hunks: only the line itself is added.
  expect(pick([0, 3], [1, 5, true])).toEqual(['0:3', '1:5'])

  const hunks = [0, 1].map(hunk => ({
    header: '',
    lines: [0, 1].map(at => line('add', null, at, `${hunk}:${at}`)),
  }))
  // The keys stand in reverse on purpose, as the result must follow the hunks.
  const picks = { keys: new Set(['1:0', '0:1']), last: null }
  expect(pickedLines(hunks, picks).map(({ content }) => content)).toEqual(['0:1', '1:0'])
})

test('a review that is opened again shows its first file again', async () => {
  const answer = (data: object) => async () => ({ success: true, data })
  const api = {
    getDiffSummary: answer({ files: [{ path: 'a' }] }),
    getFileDiff: answer({ path: 'a', hunks: [] }),
  }
  vi.stubGlobal('window', { api })
  // The same path comes back in the same workspace and in another one, so a path remembered from
  // before must not hold back the diff.
  for (const id of ['shop', 'shop', 'docs']) {
    openReview({ id } as Workspace)
    await eventually(() => expect(useReview.getState().fileDiff?.path).toBe('a'))
    closeReview()
  }
  vi.unstubAllGlobals()
})
