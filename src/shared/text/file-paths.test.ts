/*
 * Checks path detection in running text and in inline code, then that neither search slows down
 * badly on long repetitive input.
 */
import { expect, test } from 'vitest'
import { processorTime } from '../../../test/processor-time'
import { codeIsFilePath, splitFilePaths } from './file-paths'

test.each([
  ['see src/main.py:42:7 now', 'see |[src/main.py:42:7]| now'],
  ['main.py, ~/notes/plan.md#L10-L20.', 'main.py, |[~/notes/plan.md#L10-L20]|.'],
  [
    '(./a/b-c.d.ts) ../x/y.z /etc/hosts /etc/x.conf',
    '(|[./a/b-c.d.ts]|) |[../x/y.z]| /etc/hosts |[/etc/x.conf]',
  ],
  ['파일src/main.py를 봐', '파일|[src/main.py]|를 봐'],
  ['설정/값.md', '[설정/값.md]'],
  ['2024/01/02.10 and 1/2.5', '2024/01/02.10 and 1/2.5'],
  ['https://x.y/a/b.html a@b/c.d', 'https://x.y/a/b.html |[a@b/c.d]'],
  ['a/b.c/ a/b.toolongextension a/.env a+~/b/c.d', 'a/b.c/ a/b.toolongextension a/.env a+|[~/b/c.d]'],
])('%j', (text, expected) => {
  // Pieces are joined with "|" and paths put in brackets, so one string shows both the order and
  // the kind of each piece.
  const pieces = splitFilePaths(text)
  expect(pieces.map(piece => (typeof piece === 'string' ? piece : `[${piece.path}]`)).join('|')).toBe(
    expected,
  )
})

test('inline code is a path when it names one file', () => {
  const paths = [
    'main.py',
    'main.py:3',
    'src/my notes/plan one.md',
    '~/a b.md#L3',
    './a.b',
    'beta.2',
    '@a/b.c',
  ]
  // "src/a.ts src/b.ts" fits the pattern as one path with a blank in a folder name; it is refused
  // because both words are paths by themselves.
  const others = [
    'my plan.md',
    'a.ts b.ts',
    'src/a.ts src/b.ts',
    '1.2.3',
    'process.env',
    'process.env.HOME',
    'Math.max',
  ]
  others.push('src/', '/etc/hosts', 'a  b/c.d', 'npm test', '.env', '', 'a.b()', 'x/ a.ts')
  // Filtering leaves the wrongly judged entries, so a failure names them.
  expect(paths.filter(code => !codeIsFilePath(code))).toEqual([])
  expect(others.filter(codeIsFilePath)).toEqual([])
})

test('long texts are searched at once', () => {
  for (const part of ['a', 'a/', '/', 'a.b/', '.', 'a/b.c ', 'a b/', '가a', '+~/', '-a/b']) {
    // About 256 Ki code units, the size of `FILE_LINK_LIMIT`; `repeat` drops the fraction when the
    // part's length doesn't divide evenly.
    const text = part.repeat(256 * (1024 / part.length))
    const taken = processorTime(() => {
      splitFilePaths(text)
      codeIsFilePath(text)
    })
    expect(taken, part).toBeLessThan(500)
  }
})
