import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { namedFiles } from '../../shared/source-control/named-files'
import { NO_BRANCH, type ReadPlace, type ReadStaged } from '../../shared/source-control/status'
import { git, runGit, topFolder } from '../git'
import { placeAsRead, readStatus, readTracked } from './status'

/** What stands in a name for bytes that are no text. Nobody can hand those to git. */
const NO_TEXT = /\ufffd/g

/** Names a file as git's status does, from the repository's top folder, and taken letter by letter. */
export const filePattern = (path: string) =>
  path.search(NO_TEXT) < 0 ? `:(top,literal)${path}` : `:(top,glob)${globOf(path, '[!\x01-\x7f]')}`

const globOf = (path: string, noText: string) => path.replace(/[*?[\\]/g, '\\$&').replace(NO_TEXT, noText)

export async function stage(folder: string, files: readonly string[]): Promise<void> {
  const own = files.filter(isRepository)
  const rest = files.filter(file => !isRepository(file))
  if (rest.length > 0) await withFiles(folder, rest.map(filePattern), 'add')
  tellLeftOut(own)
}

/** So git names a repository that it doesn't know. It would keep only which commit that is on, and clones get an empty folder. */
const isRepository = (file: string) => file.endsWith('/')

function tellLeftOut(repositories: readonly string[]): void {
  if (repositories.length === 0) return
  const are =
    repositories.length === 1
      ? 'This folder is a repository of its own and was not staged:'
      : 'These folders are repositories of their own and were not staged:'
  throw new Error(`${are}\n\n${namedFiles(repositories)}`)
}

/** Stages files that were in conflict, save those that still have its markers. Answers how many these are. */
export async function stageResolved(folder: string, files: readonly string[]): Promise<number> {
  const marked = await withMarkers(folder, files)
  const resolved = files.filter(file => !marked.has(file))
  if (resolved.length > 0) await stage(folder, resolved)
  return marked.size
}

async function withMarkers(folder: string, files: readonly string[]): Promise<Set<string>> {
  const check = [
    '-c',
    'diff.autoRefreshIndex=false',
    '-c',
    'diff.relative=false',
    'diff',
    '--check',
    '--no-color',
  ]
  const output = `\n${await runGit(folder, check, { found: 2 })}`
  // Each place, and the number of the line there.
  const pieces = output.split(/:(\d+): leftover conflict marker(?=\n)/).slice(0, -1)
  const marked = new Set<string>()
  for (const file of files) {
    const lines = pieces.flatMap((piece, index) =>
      piece.endsWith(`\n${file}`) ? Number(pieces[index + 1]) : [],
    )
    if (lines.length > 0 && !(await areOfSides(folder, file, lines))) marked.add(file)
  }
  return marked
}

/** Git takes some headings for markers: those underlined with "=======". One of the two sides has them, too. */
async function areOfSides(folder: string, file: string, lines: readonly number[]): Promise<boolean> {
  const [text = '', ...sides] = await Promise.all([
    readFile(join(await topFolder(folder), file), 'utf8').catch(() => ''),
    ...[2, 3].map(side => git(folder, 'cat-file', 'blob', `:${side}:${file}`).catch(() => '')),
  ])
  const known = new Set(sides.flatMap(side => side.split('\n')))
  const present = text.split('\n')
  return lines.every(line => known.has(present[line - 1]!))
}

/** Files in conflict stay out: their markers would be committed. */
export async function stageAll(folder: string): Promise<void> {
  const { conflicted = [], untracked = [] } = (await readStatus(folder)) ?? {}
  const own = untracked.filter(isRepository)
  // Newer versions of git heed a pattern only once that is the very name of a file, and know one in conflict three times.
  const inConflict = conflicted.map(path => globOf(path, '*').replace(/^[^\\*]/, '\\$&'))
  const out = [...inConflict, ...own.map(path => globOf(path.slice(0, -1), '*'))]
  await withFiles(folder, [':(top)', ...out.map(glob => `:(top,exclude,glob)${glob}`)], 'add')
  tellLeftOut(own)
}

/** Takes a renamed file back under both names. The next commit would delete it otherwise. */
export async function unstage(folder: string, file: string): Promise<void> {
  const { renamed } = await readTracked(folder)
  const before = renamed.filter(({ to }) => to === file).map(({ from }) => from)
  await withFiles(folder, [file, ...before].map(filePattern), 'reset', '--quiet')
}

/** Names each file: without any, git would also end a merge, and nobody would notice. */
export async function unstageAll(folder: string): Promise<void> {
  const { staged, renamed } = await readTracked(folder)
  const files = [...staged, ...renamed.map(({ from }) => from)]
  if (files.length > 0) await withFiles(folder, files.map(filePattern), 'reset', '--quiet')
}

/** Commits what is staged, and nothing that an agent has staged since somebody read it. Answers the commit. */
export async function commit(
  folder: string,
  message: string,
  read: (ReadStaged & ReadPlace) | null,
): Promise<string> {
  if (read) {
    const now = await readTracked(folder)
    placeAsRead(now, read)
    const { staged, stagedHash } = now
    const more = staged.filter(file => !read.staged.includes(file)).length
    if (stagedHash !== read.stagedHash) throw new Error(describeStagedSince(more))
  }
  // Systems limit how long an argument may be.
  const output = await runGit(folder, ['commit', '--file=-'], { input: message })
  // Git says "[main 47f5ed2] Words". While hooks ran, others may have gone on, and to another branch.
  const [, branch, made = ''] = /^\[(.*?) (?:\(.*?\) )?([0-9a-f]+)\] /m.exec(output) ?? []
  if (made && read && branch !== read.branch && read.branch !== NO_BRANCH) {
    const isThere = await git(folder, 'for-each-ref', `--contains=${made}`, `refs/heads/${read.branch}`)
    if (!isThere) throw new Error(`This folder was switched while the commit was made. It is on “${branch}”.`)
  }
  return made
}

function describeStagedSince(files: number): string {
  if (files === 0) return 'What is staged was changed in the meantime.'
  return files === 1
    ? '1 more file was staged in the meantime.'
    : `${files} more files were staged in the meantime.`
}

async function withFiles(folder: string, patterns: string[], ...command: string[]): Promise<void> {
  try {
    const list = ['--pathspec-from-file=-', '--pathspec-file-nul']
    await runGit(folder, [...command, ...list], { input: patterns.join('\0') })
  } catch (error) {
    // The person knows the file by its name only.
    throw new Error((error as Error).message.replaceAll(':(top,literal)', ''), { cause: error })
  }
}

const LOCK_TRIES = 20
const LOCK_PAUSE_MS = 100

/** An agent's own git may have the repository to itself for a moment. Nothing was done then, so the step is repeated. */
export async function onceUnlocked<Answer>(step: () => Promise<Answer>): Promise<Answer> {
  for (let tries = 1; ; tries++) {
    try {
      return await step()
    } catch (error) {
      const isLocked = /Unable to create '.*\.lock': File exists/.test((error as Error).message)
      if (!isLocked || tries === LOCK_TRIES) throw error
      await new Promise(resolve => setTimeout(resolve, LOCK_PAUSE_MS))
    }
  }
}
