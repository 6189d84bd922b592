/*
 * Runs the real content search on a folder made anew for each test, with real files, links and
 * access rights. Most tests call searchContent, which tries the query as a pattern before plain
 * text; others call searchText directly, where noRipgrep can stand in for ripgrep and force the
 * built-in walk. The last tests pin the limits and the exact shape of a result.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { searchContent, searchText } from './content-search'
import { runInFolder, SearchTime } from './search-time'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'content-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

function write(path: string, text: string | Buffer) {
  mkdirSync(dirname(join(folder, path)), { recursive: true })
  writeFileSync(join(folder, path), text)
}

/**
 * Gives each found line as its place followed by the matched texts. Cutting these out of the line
 * by start and end shows that both count characters and not ripgrep's bytes. Sorted, because files
 * may be found in any order.
 */
const find = async (query: string) =>
  (await searchContent(folder, query)).results
    .map(({ relativePath, line, text, matches }) => [
      `${relativePath.replace('./', '')}:${line}`,
      ...matches.map(({ start, end }) => text.slice(start, end)),
    ])
    .sort()

/**
 * Null is the answer that makes searchText walk the folder itself.
 */
const noRipgrep = async () => null

test.each([
  ['useState\\(\\w+\\)', 'a pattern', ['a.ts:2', 'useState(null)']],
  ['useState(null)', 'a text that finds nothing as a pattern', ['a.ts:2', 'useState(null)']],
  ['items[0', 'a text that is no pattern', ['a.ts:3', 'items[0']],
  ['--flag $HOME', 'options and what a shell would read', ['a.ts:4', '--flag $HOME']],
  ['größe', 'characters of several bytes', ['a.ts:5', 'größe', 'Größe']],
  ['IGNORED', 'a text in a file that git ignores', ['out/b.txt:1', 'ignored']],
])('%s finds %s', async (query, _, found) => {
  // Ripgrep heeds a .gitignore only within a repository. "IGNORED" is then missed by the pattern
  // search, and the text search has to find it.
  execFileSync('git', ['init', '-q'], { cwd: folder })
  write('.gitignore', 'out')
  write('out/b.txt', 'ignored')
  write('a.ts', '\n  const [a] = useState(null)\nitems[0]\nrun --flag $HOME\nüü größe Größe\n')
  write('node_modules/a.ts', 'useState(null) items[0 --flag $HOME größe')
  expect(await find(query)).toEqual([found])
})

test.each([
  ['with ripgrep', undefined],
  ['without it', noRipgrep],
])('what lies behind a link is found once, %s', async (_, run) => {
  // Over 64 KiB, the record of this line is too long to be parsed whole, so its text is read again
  // from the file. That works only if the path through the link is right.
  write('elsewhere/a.txt', `word ${'x'.repeat(100_000)}`)
  write('project/own.txt', 'nothing')
  for (const name of ['one', 'two']) symlinkSync(join(folder, 'elsewhere'), join(folder, 'project', name))
  symlinkSync(join(folder, 'elsewhere/a.txt'), join(folder, 'project/b.txt'))
  const { results } = await searchText(join(folder, 'project'), 'word', undefined, run)
  expect(results.map(({ relativePath }) => relativePath).sort()).toEqual([
    './b.txt',
    expect.stringMatching(run ? /^(one|two)\/a.txt$/ : /^\.\/(one|two)\/a.txt$/),
  ])
  for (const { path } of results) expect(readFileSync(path, 'utf8')).toContain('word')
})

test('a search ends in time, and says that there may be more', async () => {
  const time = new SearchTime()
  // Leaves the command one second of its sixty. What it printed before that must be kept.
  vi.spyOn(time, 'leftMs', 'get').mockReturnValue(1000)
  let found = ''
  const take = (piece: Buffer) => {
    found += piece
    return false
  }
  expect(await runInFolder(folder, ['sh', '-c', 'echo found; sleep 60'], take, time)).toBe(true)
  expect([found, time.isCutShort]).toEqual(['found\n', true])
})

test('a long line is cut around what was found in it, however long it is', async () => {
  // Quotation marks and backslashes are escaped in ripgrep's JSON, and "é" takes two bytes, so a
  // cut by bytes can fall within a character. Three fillers make over 3 MB, more than the text
  // search reads, so only the pattern search can find this line.
  const filler = 'ab "c" \\ é '.repeat(100_000)
  write('min.js', `first\n${filler}needle${filler}needle${filler}\n`)
  // Short enough to be parsed whole and then cut: the match at 2001 moves to 160 in a text that
  // starts at 1841.
  write('short.js', `${'x'.repeat(2000)} needle`)
  const { results } = await searchContent(folder, 'needle')
  expect(results).toHaveLength(2)
  for (const { text, matches, line, path } of results) {
    expect(text.length).toBeLessThanOrEqual(500)
    expect(text.slice(matches[0]!.start, matches[0]!.end)).toBe('needle')
    expect(line).toBe(path.endsWith('min.js') ? 2 : 1)
  }
})

// Root can read a locked folder, too, so the test would prove nothing there.
test.runIf(process.getuid?.() !== 0)('what cannot be read does not spoil the rest', async () => {
  write('locked/a.txt', 'word')
  write('open.txt', 'word')
  chmodSync(join(folder, 'locked'), 0)
  expect(await find('word')).toEqual([['open.txt:1', 'word']])
  // Unlocked again, or afterEach could not delete what is in it.
  chmodSync(join(folder, 'locked'), 0o700)
})

test('ends at the two hundredth line', async () => {
  // 600 lines fit. The pattern search takes five from each file, which still leaves 300, so both
  // searches have to stop at the limit.
  for (let file = 0; file < 60; file++) write(`${file}.txt`, 'word\n'.repeat(10))
  expect((await searchContent(folder, 'word')).results).toHaveLength(200)
  expect((await searchText(folder, 'word', undefined, noRipgrep)).results).toHaveLength(200)
})

test('without ripgrep, the same files are walked', async () => {
  write('src/a.ts', 'one\n  The WORD and the word\n')
  write('picture.png', 'word')
  write('.hidden/a.txt', 'word')
  // A link back to the searched folder must not bring its files a second time.
  symlinkSync(folder, join(folder, 'src/again'))
  expect((await searchText(folder, 'word', undefined, noRipgrep)).results).toEqual([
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
