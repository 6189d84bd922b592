import { execFileSync } from 'node:child_process'
import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { searchByWalk, searchContent } from './content-search'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'content-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

function write(path: string, text: string | Buffer) {
  mkdirSync(dirname(join(folder, path)), { recursive: true })
  writeFileSync(join(folder, path), text)
}

const find = async (query: string) =>
  (await searchContent(folder, query)).results
    .map(({ relativePath, line, text, matches }) => [
      `${relativePath.replace('./', '')}:${line}`,
      ...matches.map(({ start, end }) => text.slice(start, end)),
    ])
    .sort()

test.each([
  ['useState\\(\\w+\\)', 'a pattern', ['a.ts:2', 'useState(null)']],
  ['useState(null)', 'a text that finds nothing as a pattern', ['a.ts:2', 'useState(null)']],
  ['items[0', 'a text that is no pattern', ['a.ts:3', 'items[0']],
  ['--flag $HOME', 'options and what a shell would read', ['a.ts:4', '--flag $HOME']],
  ['größe', 'characters of several bytes', ['a.ts:5', 'größe', 'Größe']],
  ['IGNORED', 'a text in a file that git ignores', ['out/b.txt:1', 'ignored']],
])('%s finds %s', async (query, _, found) => {
  execFileSync('git', ['init', '-q'], { cwd: folder })
  write('.gitignore', 'out')
  write('out/b.txt', 'ignored')
  write('a.ts', '\n  const [a] = useState(null)\nitems[0]\nrun --flag $HOME\nüü größe Größe\n')
  write('node_modules/a.ts', 'useState(null) items[0 --flag $HOME größe')
  expect(await find(query)).toEqual([found])
})

test('a long line is cut around what was found in it, however long it is', async () => {
  const filler = 'ab "c" \\ é '.repeat(100_000)
  write('min.js', `first\n${filler}needle${filler}needle${filler}\n`)
  write('short.js', `${'x'.repeat(2000)} needle`)
  const { results } = await searchContent(folder, 'needle')
  expect(results).toHaveLength(2)
  for (const { text, matches, line, path } of results) {
    expect(text.length).toBeLessThanOrEqual(500)
    expect(text.slice(matches[0]!.start, matches[0]!.end)).toBe('needle')
    expect(line).toBe(path.endsWith('min.js') ? 2 : 1)
  }
})

test.runIf(process.getuid?.() !== 0)('what cannot be read does not spoil the rest', async () => {
  write('locked/a.txt', 'word')
  write('open.txt', 'word')
  chmodSync(join(folder, 'locked'), 0)
  expect(await find('word')).toEqual([['open.txt:1', 'word']])
  chmodSync(join(folder, 'locked'), 0o700)
})

test('ends at the two hundredth line', async () => {
  for (let file = 0; file < 60; file++) write(`${file}.txt`, 'word\n'.repeat(10))
  expect((await searchContent(folder, 'word')).results).toHaveLength(200)
  expect(await searchByWalk(folder, 'word')).toHaveLength(200)
})

test('without ripgrep, the same files are walked', async () => {
  write('src/a.ts', 'one\n  The WORD and the word\n')
  write('picture.png', 'word')
  write('.hidden/a.txt', 'word')
  symlinkSync(folder, join(folder, 'src/again'))
  expect(await searchByWalk(folder, 'word')).toEqual([
    {
      path: join(folder, 'src/a.ts'),
      relativePath: 'src/a.ts',
      line: 2,
      column: 6,
      text: '  The WORD and the word',
      matches: [
        { start: 6, end: 10 },
        { start: 19, end: 23 },
      ],
    },
  ])
})
