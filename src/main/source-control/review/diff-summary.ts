/*
 * Lists the files that differ from the chosen base, with their status and line counts. Git is
 * asked twice about tracked files, once for counts and once for statuses, and the two answers are
 * joined by a file's new name. Files that git doesn't know are in neither answer, so they are
 * listed apart and their lines counted from disk. The merged list is then sorted and summed up.
 */
import { join } from 'node:path'
import type { Workspace } from '../../../shared/records/workspaces'
import type { DiffBase, DiffFile, DiffSummary } from '../../../shared/source-control/review'
import { runGit, topFolder } from '../../git'
import { withOwnIndex } from '../own-index'
import { countLines } from './count-lines'
import { DIFF, listUntracked, resolveDiffRange } from './diff-range'

/** So many new files are read at a time. */
const READERS = 8

export async function readDiffSummary(workspace: Workspace, base: DiffBase): Promise<DiffSummary> {
  const { path: folder } = workspace
  const { range, label } = await resolveDiffRange(workspace, base)
  // Both comparisons share one env and have ended before the callback does. Untracked files are
  // named from the top folder, which may lie above the workspace, so top is needed to find them on
  // disk.
  const [[numstat, nameStatus], untracked, top] = await Promise.all([
    withOwnIndex(folder, env => {
      const compare = (what: string) =>
        runGit(folder, [...DIFF, '--find-renames', what, '-z', range, '--'], { env })
      return Promise.all([compare('--numstat'), compare('--name-status')])
    }),
    listUntracked(folder),
    topFolder(folder),
  ])
  const files = parseDiffSummary(numstat, nameStatus)
  // A path that git's comparison already names must not be added again, or it would be listed
  // twice.
  const known = new Set(files.map(({ path }) => path))
  const added = await readAdded(
    top,
    untracked.filter(path => !known.has(path)),
  )
  files.push(...added)
  files.sort(byPath)
  const sum = (count: 'additions' | 'deletions') => files.reduce((total, file) => total + file[count], 0)
  return {
    base,
    baseLabel: label,
    files,
    totalAdditions: sum('additions'),
    totalDeletions: sum('deletions'),
  }
}

/**
 * The readers draw from one shared iterator, so each path is taken once and a slow file holds up
 * only its own reader. Files arrive in the order they finish, which is why the caller sorts
 * afterwards.
 */
async function readAdded(top: string, paths: readonly string[]): Promise<DiffFile[]> {
  const files: DiffFile[] = []
  const left = paths.values()
  const read = async () => {
    for (const path of left) {
      const { lines, isBinary } = await countLines(join(top, path))
      files.push({ path, status: 'added', additions: lines, deletions: 0, binary: isBinary })
    }
  }
  await Promise.all(Array.from({ length: READERS }, read))
  return files
}

const { compare } = new Intl.Collator()
const byPath = (one: DiffFile, other: DiffFile) => compare(one.path, other.path)

type Change = Pick<DiffFile, 'status' | 'oldPath'>

/** Joins what git says of tracked files with `--numstat -z` and `--name-status -z`. */
function parseDiffSummary(numstat: string, nameStatus: string): DiffFile[] {
  const changes = parseNameStatus(nameStatus)
  const files: DiffFile[] = []
  const pieces = numstat.split('\0').filter(Boolean).values()
  for (const piece of pieces) {
    // An ordinary piece is "1\t1\tedited". A renamed file gives "1\t1\t" with an empty name, then
    // "old" and "sub/new". Joining the rest again keeps tabs that belong to a name.
    const [added, deleted, ...name] = piece.split('\t')
    if (deleted === undefined || name.length === 0) continue
    const inPiece = name.join('\t')
    // A renamed file's two names follow in pieces of their own.
    const oldPath: string | undefined = inPiece ? undefined : pieces.next().value
    const path: string | undefined = inPiece || pieces.next().value
    if (!path) continue
    // Git prints a dash for both counts of a binary file. parseInt makes NaN of it, and the
    // fallback makes that 0.
    const binary = added === '-' || deleted === '-'
    files.push({
      path,
      status: 'modified',
      ...(oldPath !== undefined && { oldPath }),
      ...changes.get(path),
      additions: Number.parseInt(added!, 10) || 0,
      deletions: Number.parseInt(deleted, 10) || 0,
      binary,
    })
    changes.delete(path)
  }
  // Whatever is left had no counts in numstat, and is listed with zeros rather than lost.
  for (const [path, change] of changes) {
    files.push({ path, ...change, additions: 0, deletions: 0, binary: false })
  }
  return files.sort(byPath)
}

function parseNameStatus(output: string): Map<string, Change> {
  const changes = new Map<string, Change>()
  const pieces = output.split('\0').filter(Boolean).values()
  for (const code of pieces) {
    const path = pieces.next().value
    if (path === undefined) break
    // A rename is a letter with a score, such as R090, followed by the old and the new name.
    // Taking only one name would put codes and names out of step from there on.
    if (!/^[RC]/.test(code)) {
      changes.set(path, { status: statusFromCode(code) })
      continue
    }
    const newPath = pieces.next().value
    if (newPath !== undefined) changes.set(newPath, { status: 'renamed', oldPath: path })
  }
  return changes
}

const STATUSES: Readonly<Record<string, DiffFile['status'] | undefined>> = {
  A: 'added',
  D: 'deleted',
  R: 'renamed',
}

/**
 * Only the first letter counts. One without an entry, such as M or T, becomes modified.
 */
const statusFromCode = (code: string) => STATUSES[code[0]!] ?? 'modified'
