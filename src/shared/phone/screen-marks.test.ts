/*
 * Pins down which differences between two terminal rows leave their marks equal and which don't.
 */
import { expect, test } from 'vitest'
import { screenMarks } from './screen-marks'

test.each([
  ['what blinks before it', '⏺ Bash(git push)', '  Bash(git push)', true],
  ['a bar that moves', '■⬝⬝⬝ esc interrupt', '⬝⬝■⬝ esc interrupt', true],
  ['how long it takes', 'Running… (9s · esc)', 'Running… (1.2s · esc)', true],
  ['a sign within', 'rm -r ./build', 'rm -r /build', false],
  ['a number', 'kill 4711', 'kill 4712', false],
])('two rows that differ by %s', (_, one, other, isSame) => {
  // The empty row and the drawn line have no words left, so neither adds a mark.
  expect(screenMarks([one, '', '────']).join() === screenMarks([other]).join()).toBe(isSame)
})
