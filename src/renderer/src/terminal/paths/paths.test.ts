/*
 * Checks path links and path selections against a real emulator without a screen, so that wrapping
 * and character widths are its own. Text is written into a small terminal, and a helper finds the
 * cells of a given piece of it, which stand in for a person's selection. The link tests ask the
 * provider for one row and click on what it answers.
 */
import headless from '@xterm/headless'
import type { ILink, Terminal } from '@xterm/xterm'
import { expect, test, vi } from 'vitest'
import { FilePathLinkProvider } from './path-links'
import { joinedPathForCopy, resolvePathSelection, type Selection } from './wrapped-paths'

/**
 * A bare line feed would go down without going back to the first column. Writing is asynchronous,
 * so the buffer is read after the callback.
 */
async function terminalWith(text: string, cols = 80) {
  const terminal = new headless.Terminal({ cols, rows: 10, allowProposedApi: true })
  await new Promise<void>(resolve => terminal.write(text.replaceAll('\n', '\r\n'), resolve))
  return terminal as unknown as Terminal
}

/** From the first cell that shows the first text to the last that shows the second. */
function select(terminal: Terminal, first: string, last = first): Selection {
  const rows = Array.from(
    { length: terminal.rows },
    (_, y) => terminal.buffer.active.getLine(y)?.translateToString() ?? '',
  )
  // An index in the row's text equals a column just as long as no wide character stands before it.
  const place = (text: string) => {
    const y = rows.findIndex(row => row.includes(text))
    return { x: rows[y]!.indexOf(text), y }
  }
  const end = place(last)
  return { start: place(first), end: { x: end.x + last.length, y: end.y } }
}

/**
 * This ends at column 73 of 80, one short of counting as the edge. It still counts as broken
 * there, because the 10 cells of /b/File.py would not have fitted: 73 + 10 > 80.
 */
const BROKEN = `  ⏺ I changed the file at${' '.repeat(9)}/Users/me/projects/app/src/components/a`
const WHOLE = '/Users/me/projects/app/src/components/a/b/File.py'

test.each([
  ['the upper part', `${BROKEN}\n    /b/File.py now`, 'projects', 'projects', WHOLE],
  ['the lower part', `${BROKEN}\n    /b/File.py now`, 'File', 'File', WHOLE],
  ['both parts', `${BROKEN}\n    /b/File.py now`, '/Users', 'File.py', WHOLE],
  [
    'a wrapped path',
    `${'x'.repeat(70)} /Users/me/projects/app.py`,
    'projects',
    'projects',
    '/Users/me/projects/app.py',
  ],
])('selecting %s finds the whole path', async (_part, text, first, last, path) => {
  const terminal = await terminalWith(text)
  const selection = select(terminal, first, last)
  expect(resolvePathSelection(terminal.buffer.active, 80, selection)?.[0]).toBe(path)
})

// Without its nine blanks the first row ends at column 64, where /b still fits. The last one
// reaches column 79, but its word has 19 characters and a broken one needs 20.
test.each([
  ['has room for the next word', `${BROKEN.replace(/ {9}/, '')}\n    /b`],
  ['has no indented row below', `${BROKEN}\n/b/File.py`],
  ['has a list item below', `${BROKEN}\n    - /b/File.py`],
  ['has a numbered item below', `${BROKEN}\n    12. /b/File.py`],
  ['has a tree below', `${BROKEN}\n    └ /b/File.py`],
  ['ends with a short word', `${' '.repeat(60)}/some/short/path.py\n    /b/File.py`],
])('a row that %s is not joined', async (_reason, text) => {
  const terminal = await terminalWith(text)
  const lastRow = terminal.buffer.active.getLine(1)!.translateToString(true)
  const selection = select(terminal, '/', lastRow)
  // Rows that are not joined keep a line break between them, and any whitespace in the text makes
  // the answer null.
  expect(joinedPathForCopy(terminal.buffer.active, 80, selection)).toBeNull()
})

// The order is the path cut out of the word, the whole word without punctuation around it, then
// the selection itself; repeated ones are dropped. A selection with a blank inside is taken as it
// is.
test.each([
  ['path=./src/b.py:12;', 'b.py', ['./src/b.py:12', 'path=./src/b.py:12', 'b.py']],
  ['(see ./src/b.py:12)', 'b.py', ['./src/b.py:12', 'b.py']],
  ['see src/a b.py', 'a b', ['a b']],
  ['https://example.com/a.py.', 'example', ['https://example.com/a.py', 'example']],
  ['    ', '  ', null],
])('in %j, selecting %j may mean %j', async (text, part, candidates) => {
  const terminal = await terminalWith(text)
  expect(resolvePathSelection(terminal.buffer.active, 80, select(terminal, part))).toEqual(candidates)
})

test('copying over a break joins paths and leaves words apart', async () => {
  const copy = async (text: string, first: string, last: string) => {
    const terminal = await terminalWith(text)
    return joinedPathForCopy(terminal.buffer.active, 80, select(terminal, first, last))
  }
  expect(await copy(`${BROKEN}\n    /b/File.py now`, '/Users', 'File.py')).toBe(WHOLE)
  expect(await copy(`${BROKEN}\n    /b/File.py now`, '/Users', 'now')).toBeNull()
  // The blank between the words is in the last column.
  expect(await copy(`${'-'.repeat(74)}hello world`, 'hello', 'world')).toBeNull()
})

async function linksIn(text: string, row = 1, cols = 80) {
  const open = vi.fn()
  const provider = new FilePathLinkProvider(await terminalWith(text, cols), open)
  let links: ILink[] = []
  provider.provideLinks(row, found => {
    links = found ?? []
  })
  // The first click holds no key and must open nothing; if it did, the path would turn up twice in
  // the calls.
  for (const link of links) {
    link.activate({ metaKey: false, ctrlKey: false } as MouseEvent, link.text)
    link.activate({ metaKey: true, ctrlKey: false } as MouseEvent, link.text)
  }
  return { links, opened: open.mock.calls }
}

// Relative paths come before absolute ones, whatever their order in the text. The last row has an
// address, a name without a folder, a longer extension and one in capitals.
test.each([
  ['see ./lib/util.py:10:5 for details', [['./lib/util.py', 10, 5]]],
  ['src/main.go:3: error', [['src/main.go', 3, undefined]]],
  ['/Users/me/app/main.py and ../lib/other.ts', [['../lib/other.ts'], ['/Users/me/app/main.py']]],
  ['app/[id]/page.tsx', [['app/[id]/page.tsx']]],
  ['https://example.com/src/a.py foo.py src/a.pyc src/A.PY', []],
])('Command and a click in %j opens %j', async (text, opened) => {
  const complete = opened.map(([path, line, column]) => [path, line, column])
  expect((await linksIn(text)).opened).toEqual(complete)
})

// What stands before the path takes 7 cells, so it begins at 8. Of its 20 characters 13 fit in the
// first row and 7 go below, which is the row asked for.
test('a link covers its cells, over wrapped rows and beside wide characters', async () => {
  const { links } = await linksIn('한글 é src/components/a.tsx', 2, 20)
  expect(links).toMatchObject([{ range: { start: { x: 8, y: 1 }, end: { x: 7, y: 2 } } }])
  expect((await linksIn('see src/comp\n  onents/a.tsx')).links).toEqual([])
})
