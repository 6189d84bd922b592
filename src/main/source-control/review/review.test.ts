/*
 * Runs the review's readers against real repositories, each made anew in a temporary folder and
 * removed after its test. The list of files and the comparison of single files are checked on the
 * same changes, so that they agree. The last test needs no repository and feeds DiffReader by
 * hand, to control where the pieces are cut and how much arrives.
 */
import { execFileSync } from 'node:child_process'
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { newWorkspace } from '../../records/new-workspace'
import { readStatus } from '../status'
import { DiffReader, MAX_LINES_PER_FILE } from './diff-reader'
import { readDiffSummary } from './diff-summary'
import { readFileDiff } from './file-diff'

let folder: string
const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, encoding: 'utf8' })
const write = (path: string, text: string | Buffer) => writeFileSync(join(folder, path), text)

// The temporary folder may itself be reached through a link, while git answers with resolved
// paths, hence realpathSync. HOME is replaced before git first runs, so that the .gitconfig of
// whoever runs the tests has no say.
beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'review-')))
  vi.stubEnv('HOME', folder)
  git('init', '-q', '-b', 'main')
  git('config', 'user.name', 'me')
  git('config', 'user.email', 'me')
  mkdirSync(join(folder, 'sub'))
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

const workspaceAt = (path: string) => ({
  ...newWorkspace({ name: 'a', path }),
  baseBranch: 'main',
  branchName: 'own',
})

test('all changes since the base are listed and compared, whatever the files and the settings are', async () => {
  const lines = Array.from({ length: 20 }, (_, index) => `line ${index}`)
  const text = `${lines.join('\n\n')}\n`
  // One name with a leading dash, quotes, a line break, brackets, letters beyond ASCII and a
  // dollar sign, each of which could be taken for something else on the way to git or back.
  const odd = '-a "b"\n[한글] $x'
  for (const name of ['edited', odd, 'old', 'picture']) write(name, text)
  write('gone', 'a\nb\n')
  git('add', '.')
  git('commit', '-qm', 'first')
  git('switch', '-qc', 'own')
  write('edited', text.replace('line 3\n', 'line three\n'))
  git('commit', '-qam', 'second')
  git('mv', 'old', 'sub/new')
  write('sub/new', text.replace('line 0', 'line zero'))
  rmSync(join(folder, 'gone'))
  write(odd, `${text}more`)
  write('picture', Buffer.of(0, 1))
  write('-', 'a\nb\nc')
  write('sub/empty', '')
  write('binary', Buffer.from('a\n\0'))
  // Reading through this link would never end. It has to count as one line, the path it leads to.
  symlinkSync('/dev/zero', join(folder, 'endless'))
  // Each of these would change git's output if it were obeyed. As diff.external, the command false
  // would make the comparison fail.
  const settings = {
    'diff.suppressBlankEmpty': 'true',
    'diff.external': 'false',
    'diff.relative': 'true',
    'diff.noprefix': 'true',
    'color.ui': 'always',
    'core.quotePath': 'true',
  }
  for (const [key, value] of Object.entries(settings)) git('config', key, value)

  // The workspace lies below the top folder, yet the names expected are those from the top.
  const workspace = workspaceAt(join(folder, 'sub'))
  const summary = await readDiffSummary(workspace, 'base-branch')
  expect(summary.baseLabel).toBe('main...own')
  const row = ({ path, status, additions, deletions, binary }: (typeof summary.files)[number]) => [
    path,
    `${status} +${additions} -${deletions}${binary ? ' binary' : ''}`,
  ]
  expect(Object.fromEntries(summary.files.map(row))).toEqual({
    '-': 'added +3 -0',
    [odd]: 'modified +1 -0',
    binary: 'added +0 -0 binary',
    edited: 'modified +1 -1',
    endless: 'added +1 -0',
    gone: 'deleted +0 -2',
    picture: 'modified +0 -0 binary',
    'sub/empty': 'added +0 -0',
    'sub/new': 'renamed +1 -1',
  })
  // Additions are 3 + 1 + 1 + 1 + 1 = 7 and deletions 1 + 2 + 1 = 4; binary files add nothing.
  expect(summary).toMatchObject({ totalAdditions: 7, totalDeletions: 4 })
  const uncommitted = await readDiffSummary(workspace, 'head')
  expect(uncommitted.baseLabel).toBe('uncommitted vs HEAD')
  // The change to edited was committed on own, so it differs from main but not from HEAD.
  expect(uncommitted.files.map(({ path }) => path)).not.toContain('edited')

  const changed = async (path: string, oldPath?: string) => {
    const { hunks, status, binary } = await readFileDiff(workspace, path, 'base-branch', oldPath)
    const words = hunks.flatMap(({ lines }) => lines.filter(({ type }) => type !== 'context'))
    return [status, binary, ...words.map(line => `${line.oldNumber}:${line.newNumber} ${line.content}`)]
  }
  expect(await changed('edited')).toEqual(['modified', false, '7:null line 3', 'null:7 line three'])
  const renamed = ['modified', false, '1:null line 0', 'null:1 line zero']
  expect(await changed('sub/new', 'old')).toEqual(renamed)
  // Without the old name, readFileDiff has to find the rename by itself and reach the same result.
  expect(await changed('sub/new')).toEqual(renamed)
  expect(await changed(odd)).toEqual(['modified', false, 'null:40 more'])
  expect(await changed('-')).toEqual(['added', false, 'null:1 a', 'null:2 b', 'null:3 c'])
  expect(await changed('endless')).toEqual(['added', false, 'null:1 /dev/zero'])
  expect(await changed('picture')).toEqual(['modified', true])
  expect(await changed('binary')).toEqual(['added', true])
  expect(await changed('sub/empty')).toEqual(['added', false])
})

// Without HEAD the range is the empty tree. One file is staged and the other unknown to git, so
// both ways of finding new files are covered.
test('where nothing was committed yet, all is new', async () => {
  write('one', 'a\nb\n')
  write('two', 'a\n')
  git('add', 'one')
  const summary = await readDiffSummary(workspaceAt(folder), 'head')
  expect(summary.files.map(({ path, status, additions }) => [path, status, additions])).toEqual([
    ['one', 'added', 2],
    ['two', 'added', 1],
  ])
  expect((await readFileDiff(workspaceAt(folder), 'one', 'head')).hunks[0]!.lines).toHaveLength(2)
})

// The index holds lib at its first commit while the folder is on its second. In the short form
// that is one line removed and one added; the log form set here would give no such lines.
test('a submodule shows which commit it is on, whatever the settings are', async () => {
  const inLibrary = (...args: string[]) =>
    git('-C', 'lib', '-c', 'user.name=me', '-c', 'user.email=me', ...args)
  git('init', '-q', 'lib')
  inLibrary('commit', '-q', '--allow-empty', '-m', 'one')
  git('add', 'lib')
  git('commit', '-qm', 'first')
  inLibrary('commit', '-q', '--allow-empty', '-m', 'two')
  git('config', 'diff.submodule', 'log')
  const { hunks } = await readFileDiff(workspaceAt(folder), 'lib', 'head')
  expect(hunks[0]!.lines.map(({ type }) => type)).toEqual(['del', 'add'])
})

// Git prints this as two parts, a deletion and an addition, under the same heading. The reader
// must go on into the second part instead of stopping there as it does at another file.
test('a file that became a link shows what it was and where it leads', async () => {
  write('a', 'text\n')
  git('add', '.')
  git('commit', '-qm', 'first')
  rmSync(join(folder, 'a'))
  symlinkSync('sub', join(folder, 'a'))
  const { hunks } = await readFileDiff(workspaceAt(folder), 'a', 'head')
  expect(hunks.flatMap(({ lines }) => lines)).toEqual([
    { type: 'del', oldNumber: 1, newNumber: null, content: 'text' },
    { type: 'add', oldNumber: null, newNumber: 1, content: 'sub' },
  ])
})

test('whoever reads leaves the index to the agents that work there', async () => {
  write('a', 'a')
  git('add', '.')
  git('commit', '-qm', 'first')
  // Git would note that the file is the same as before.
  utimesSync(join(folder, 'a'), 1, 1)
  const index = () => readFileSync(join(folder, '.git/index'))
  const before = index()
  await readStatus(folder)
  await readDiffSummary(workspaceAt(folder), 'head')
  await readFileDiff(workspaceAt(folder), 'a', 'head')
  expect(index()).toEqual(before)
  // A plain status does rewrite the index, which proves that the changed time was there to be
  // noted and that the equality above means something.
  git('status')
  expect(index()).not.toEqual(before)
})

// The default size of 7 cuts through a letter: the last one of the heading takes bytes 19 to 21,
// and the third piece ends with byte 20. Feeding stops as soon as the reader says enough.
test('what is too much is left out, and git isn’t waited for', () => {
  const read = (text: string, size = 7) => {
    const reader = new DiffReader()
    const bytes = Buffer.from(`@@ -1,2 +1,2 @@ 한글\n${text}`)
    let answer = 'more'
    for (let at = 0; at < bytes.length && answer === 'more'; at += size) {
      answer = reader.take(bytes.subarray(at, at + size))
    }
    const { hunks, truncated } = reader.end()
    return { answer, truncated, lines: hunks[0]!.lines, header: hunks[0]!.header }
  }
  // The unended last line has no carriage return, but it doesn't count, so the other line still
  // loses its own.
  const whole = read('+한글\r\n-b\n\\ No newline at end of file\n')
  expect(whole).toMatchObject({ answer: 'more', truncated: false, header: '@@ -1,2 +1,2 @@ 한글' })
  expect(whole.lines.map(({ content }) => content)).toEqual(['한글', 'b'])
  // A file with both kinds of line ends has changed in them.
  expect(read(' a\r\n-b\r\n+b\n').lines.map(({ content }) => content)).toEqual(['a\r', 'b\r', 'b'])

  // Exactly the limit is still whole. Only a line beyond it marks the result as truncated and ends
  // the reading.
  const most = '+\n'.repeat(MAX_LINES_PER_FILE)
  expect(read(most, 1000)).toMatchObject({ answer: 'more', truncated: false })
  const more = read(`${most}+\n`, 1000)
  expect(more).toMatchObject({ answer: 'enough', truncated: true })
  expect(more.lines).toHaveLength(MAX_LINES_PER_FILE)

  // The long line arrives in many pieces and is cut to 20,000 characters. That alone doesn't end
  // the reading, so the short line after it is kept.
  const long = read(`+${'x'.repeat(100_000)}\n+b\n`, 1000)
  expect(long.truncated).toBe(true)
  expect(long.lines.map(({ content }) => content.length)).toEqual([20_000, 1])
})
