/*
 * Checks at which length a message folds, link targets left out, and where its head is then cut
 * off.
 */
import { expect, test } from 'vitest'
import { processorTime } from '../../../test/processor-time'
import { foldUserMessage, shouldFoldUserMessage } from './folded-message'

const link = (label: string, target: string) => `[${label}](${target})`

// Blanks at the ends don't count. The long targets leave only "a c"; a blank breaks off a target
// that has no angle brackets.
test.each([
  ['six lines', 'a\nb\nc\nd\ne\nf\n', false],
  ['seven lines', 'a\nb\nc\nd\ne\nf\ng', true],
  ['900 characters', ` ${'a'.repeat(900)} `, false],
  ['901 characters', 'a'.repeat(901), true],
  ['long targets', `${link('a', 'b'.repeat(500))} !${link('c', `<${'d '.repeat(300)}>`)}`, false],
  ['no target', `[a] ${link('b', 'c '.repeat(500))}`, true],
  ['nothing', ' \n\n\n\n\n\n\n\n ', false],
])('a message of %s', (_, text, folds) => {
  expect(shouldFoldUserMessage(text)).toBe(folds)
})

test('a folded message shows whole words of its first lines', () => {
  expect(foldUserMessage('a\nb')).toBeNull()
  expect(foldUserMessage(' 1\n2\n3\n4\n5\n6\n7\n')).toEqual({ head: '1\n2\n3\n4', hiddenLines: 3 })
  // The last blank up to 400 is at 399, right after the 80th word.
  expect(foldUserMessage(`${'word '.repeat(200)}\nend`)).toEqual({
    head: 'word '.repeat(80).trimEnd(),
    hiddenLines: 1,
  })
  expect(foldUserMessage('x'.repeat(1000))?.head).toHaveLength(400)
  // The x and 199 pairs make 399 units; a cut at 400 would split the next pair.
  expect(foldUserMessage(`x${'😀'.repeat(500)}`)?.head).toBe(`x${'😀'.repeat(199)}`)
})

// Searching to the end anew for each bracket would take quadratic time.
test('no brackets take long', () => {
  for (const part of ['[', '](', '[](', '[](<', '![a](b ']) {
    const text = part.repeat(100_000)
    expect(
      processorTime(() => shouldFoldUserMessage(text)),
      part,
    ).toBeLessThan(1000)
  }
})
