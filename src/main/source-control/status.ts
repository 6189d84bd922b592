import { createHash } from 'node:crypto'
import { resolve } from 'node:path'
import { type GitStatus, NO_BRANCH, type ReadPlace } from '../../shared/source-control/status'
import { exists } from '../disk/paths'
import { git, topFolder } from '../git'

/** Null when the folder lies in no repository. */
export async function readStatus(folder: string): Promise<GitStatus | null> {
  try {
    const [top, merging, remotes, output] = await Promise.all([
      topFolder(folder),
      isMerging(folder),
      git(folder, 'remote'),
      git(folder, ...STATUS, '--untracked-files=all'),
    ])
    const { head, upstream: _, hasCommits, isCompared, ...status } = parseStatus(output)
    const isUnpublished = head !== null && hasCommits && !isCompared && remotes !== ''
    return { top, branch: head ?? NO_BRANCH, ...status, isUnpublished, isMerging: merging }
  } catch (error) {
    if (/not a git repository|must be run in a work tree/i.test((error as Error).message)) return null
    throw error
  }
}

/** Whatever the person's own settings say, renamed files are told and copied ones aren't. */
const STATUS = ['-c', 'status.renames=true', 'status', '--porcelain=v2', '--branch', '-z']

/** A merge that waits for its commit. In a worktree, git keeps the mark elsewhere. */
export async function isMerging(folder: string): Promise<boolean> {
  const mark = await git(folder, 'rev-parse', '--git-path', 'MERGE_HEAD')
  return exists(resolve(folder, mark.replace(/\n$/, '')))
}

/** All but the files that git doesn't know, for which it would have to look everywhere. */
export const readTracked = async (folder: string): Promise<ParsedStatus> =>
  parseStatus(await git(folder, ...STATUS, '--untracked-files=no'))

/** Answers where the folder is, and fails when an agent has taken it elsewhere since somebody read that. */
export function placeAsRead({ head, commit }: ParsedStatus, read?: ReadPlace | null): Required<ReadPlace> {
  const branch = head ?? NO_BRANCH
  if (read && read.branch !== branch) {
    const now = head === null ? 'no branch' : `“${head}”`
    throw new Error(`This folder is on ${now} by now, so nothing was done.`)
  }
  if (read && (read.commit ?? commit) !== commit) {
    throw new Error('Commits have come or gone here in the meantime, so nothing was done.')
  }
  return { branch, commit }
}

interface ParsedStatus extends Omit<GitStatus, 'top' | 'branch' | 'isUnpublished' | 'isMerging'> {
  head: string | null
  upstream: string | null
  hasCommits: boolean
  /** Git has counted what the branch and its upstream lack. It can't when a remote has deleted that. */
  isCompared: boolean
}

/** Reads `git status --porcelain=v2 --branch -z`. */
function parseStatus(output: string): ParsedStatus {
  const status: ParsedStatus = {
    head: null,
    upstream: null,
    commit: '',
    hasCommits: true,
    isCompared: false,
    modified: [],
    staged: [],
    stagedHash: '',
    untracked: [],
    conflicted: [],
    deleted: [],
    renamed: [],
    created: [],
    ahead: 0,
    behind: 0,
  }
  const entries = output.split('\0')
  for (let index = 0; index < entries.length; index++) {
    const entry = entries[index]!
    const kind = entry[0]
    if (kind === '#') readHeader(status, entry)
    else if (kind === '?') status.untracked.push(entry.slice(2))
    else if (kind === 'u') status.conflicted.push(pathIn(entry, 10))
    else if (kind === '1') readChange(status, entry, pathIn(entry, 8))
    else if (kind === '2') readRename(status, entry, pathIn(entry, 9), entries[++index]!)
  }
  const staged = [entries.flatMap(entry => STAGED.exec(entry)?.slice(1) ?? []), status.renamed]
  return { ...status, stagedHash: createHash('sha256').update(JSON.stringify(staged)).digest('hex') }
}

/** Of a change, what the next commit takes: how the file changes, its mode, its content and its name. */
const STAGED = /^[12] ([^.]). \S+ \S+ (\S+) \S+ \S+ (.+)$/s

function readHeader(status: ParsedStatus, entry: string): void {
  const [, name, value = ''] = /^# branch\.(\S+) (.*)$/s.exec(entry) ?? []
  if (name === 'head' && value !== '(detached)') status.head = value
  if (name === 'oid') {
    status.hasCommits = value !== '(initial)'
    if (status.hasCommits) status.commit = value
  }
  if (name === 'upstream') status.upstream = value
  const [, ahead, behind] = (name === 'ab' && /^\+(\d+) -(\d+)$/.exec(value)) || []
  if (ahead) Object.assign(status, { ahead: Number(ahead), behind: Number(behind), isCompared: true })
}

function readChange(status: ParsedStatus, entry: string, path: string): void {
  const [inIndex, inTree] = [entry[2], entry[3]]
  if (inIndex !== '.') status.staged.push(path)
  if (inIndex === 'A' || inTree === 'A') status.created.push(path)
  // What was staged and then deleted is still committed: the deletion is a further change.
  if (inTree === 'M' || inTree === 'T' || (inTree === 'D' && inIndex !== '.')) status.modified.push(path)
  if (inIndex === 'D' || (inTree === 'D' && inIndex === '.')) status.deleted.push(path)
}

function readRename(status: ParsedStatus, entry: string, to: string, from: string): void {
  const [inIndex, inTree] = [entry[2], entry[3]]
  if (inIndex === '.') {
    // Only announced with `git add --intent-to-add`.
    status.created.push(to)
    status.deleted.push(from)
    return
  }
  status.renamed.push({ from, to })
  status.staged.push(to)
  if (inTree !== '.') status.modified.push(to)
}

/** The path follows a number of fields and may hold blanks itself. */
function pathIn(entry: string, fields: number): string {
  let start = 0
  for (let field = 0; field < fields; field++) start = entry.indexOf(' ', start) + 1
  return entry.slice(start)
}
