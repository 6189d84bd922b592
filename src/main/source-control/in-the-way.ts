import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { namedFiles } from '../../shared/source-control/named-files'
import { entriesOf, git, isUnknownOption, runGit, topFolder } from '../git'
import { hiddenChanges } from './hidden-changes'
import { filePattern } from './staging'

/**
 * What git ignores, it takes for worthless: whatever comes with a commit replaces it without a word, and the person's own
 * passwords may be among that. So whoever moves a working tree asks here first what would have to give way.
 */

/** Something that a step will put into the working tree, where the index has nothing of that name. */
interface Coming {
  path: string
  /** Git makes a folder for it, and takes one that is there. */
  isSubmodule: boolean
}

/** Fails when something on the disk would have to give way. */
export async function refuseToReplace(folder: string, coming: readonly Coming[]): Promise<void> {
  const files = await findInTheWay(folder, coming)
  if (files.length > 0) throw new Error(inTheWayWords(folder, files))
}

export const inTheWayWords = (folder: string, files: readonly string[]) =>
  `No file was changed in ${folder}, because these are not in git and would be replaced:\n\n${namedFiles(files)}\n\nMove them somewhere else or remove them first.`

/** So many names are given to git at a time: systems limit how long a command may be. */
const AT_ONCE = 500

/** Names the files that would be replaced or deleted, and repositories that would be written into. */
export async function findInTheWay(folder: string, coming: readonly Coming[]): Promise<string[]> {
  const top = await topFolder(folder)
  const onDisk = new DiskBelow(top)
  const repositories = new Set<string>()
  const met = new Set<string>()
  for (const entry of coming) {
    const found = await onDisk.meet(entry)
    if (found) (found.isRepository ? repositories : met).add(found.path)
  }
  const names = [...repositories]
  const patterns = Array.from(met, filePattern)
  // Git itself looks after what it knows, and it knows a file also by other letters where the disk makes no difference.
  for (let at = 0; at < patterns.length; at += AT_ONCE) {
    const list = ['ls-files', '--others', '-z', '--', ...patterns.slice(at, at + AT_ONCE)]
    names.push(...entriesOf(await git(top, ...list)))
  }
  return names
}

type Kind = 'nothing' | 'file' | 'folder' | 'repository'

class DiskBelow {
  private readonly folders = new Map<string, Kind>()

  constructor(private readonly top: string) {}

  /** What stands where something comes: in its own place, or as a file where its folder has to be. */
  async meet({ path, isSubmodule }: Coming): Promise<{ path: string; isRepository: boolean } | null> {
    for (let end = path.indexOf('/'); end >= 0; end = path.indexOf('/', end + 1)) {
      const parent = path.slice(0, end)
      const kind = this.folders.get(parent) ?? (await this.look(parent))
      this.folders.set(parent, kind)
      if (kind === 'nothing') return null
      if (kind !== 'folder') return { path: parent, isRepository: kind === 'repository' }
    }
    const kind = await this.look(path)
    if (kind === 'nothing' || (isSubmodule && kind !== 'file')) return null
    return { path, isRepository: kind === 'repository' }
  }

  private async look(path: string): Promise<Kind> {
    const place = join(this.top, path)
    const found = await lstat(place).catch(() => null)
    if (!found?.isDirectory()) return found ? 'file' : 'nothing'
    return (await lstat(join(place, '.git')).catch(() => null)) ? 'repository' : 'folder'
  }
}

/** What a commit has and the index doesn't. */
export async function comingWith(folder: string, commit: string): Promise<Coming[]> {
  const compare = ['diff', '--cached', '-R', '--diff-filter=A', ...RAW]
  return readRaw(await git(await topFolder(folder), ...compare, commit, '--'))
}

/** What merging a commit into another brings. */
export async function comingWithMerge(folder: string, into: string, source: string): Promise<Coming[]> {
  const tree = await mergeInMemory(folder, into, source)
  if (tree) return comingWith(folder, tree)
  const compare = ['diff', '--diff-filter=d', ...RAW, `${into}...${source}`, '--']
  const changed = new Set(readRaw(await git(await topFolder(folder), ...compare)).map(({ path }) => path))
  return (await comingWith(folder, source)).filter(({ path }) => changed.has(path))
}

/**
 * Fails when a merge would have to replace uncommitted changes. Git refuses, too, but first puts back all files that it was told to
 * overlook.
 */
export async function refuseToMergeOver(folder: string, source: string): Promise<void> {
  const overlooked = await hiddenChanges(folder, 'h')
  if (overlooked.length === 0) return
  const tree = await mergeInMemory(folder, 'HEAD', source)
  const names = (...what: string[]) =>
    git(folder, '-c', 'diff.relative=false', 'diff', '--name-only', '--no-renames', '-z', ...what, '--')
  const replaced = new Set(entriesOf(await names(...(tree ? ['HEAD', tree] : [`HEAD...${source}`]))))
  const changed = [...overlooked, ...entriesOf(await names('HEAD'))].filter(path => replaced.has(path))
  if (changed.length === 0) return
  throw new Error(
    `These have changes that would be replaced, so nothing was merged:\n\n${namedFiles(changed)}`,
  )
}

/**
 * The tree that comes out of a merge, with conflicts or without. Only merging tells it for certain, as files follow folders that
 * the other side has renamed. Null where git is older than 2.38.
 */
async function mergeInMemory(folder: string, into: string, source: string): Promise<string | null> {
  // Git itself refuses to merge histories that have nothing in common, but not to rebase onto one.
  const merge = ['merge-tree', '--write-tree', '--allow-unrelated-histories', '--no-messages', into, source]
  try {
    const output = await runGit(folder, merge, { found: 1 })
    return output.slice(0, output.indexOf('\n'))
  } catch (error) {
    if (isUnknownOption(error)) return null
    throw error
  }
}

/**
 * What rebasing onto a commit brings: first all that the commit has, then one by one what the own commits added, also where a
 * later one took it back.
 */
export async function comingWithRebase(folder: string, upstream: string): Promise<Coming[]> {
  const list = ['log', '--format=', '--diff-filter=AD', ...RAW, `${upstream}..HEAD`, '--']
  const newestFirst = readRaw(await git(await topFolder(folder), ...list))
  const latest = new Map(newestFirst.toReversed().map(change => [change.path, change]))
  const passing = newestFirst.filter(change => !change.isGone && latest.get(change.path)!.isGone)
  const coming = await Promise.all([comingWith(folder, upstream), comingWithMerge(folder, 'HEAD', upstream)])
  return [...passing, ...coming.flat()]
}

const SUBMODULE = '160000'

/** Has git compare so that `readRaw` can read it. */
export const RAW = ['--raw', '--no-renames', '--no-abbrev', '--ignore-submodules=none', '-z']

interface Change extends Coming {
  wasSubmodule: boolean
  isGone: boolean
  /** What a submodule will be on. */
  commit: string
}

/** Each change is ":100644 000000 … D", with what it was and what it is, and then the path. */
export function readRaw(output: string): Change[] {
  const pieces = entriesOf(output)
  return Array.from({ length: pieces.length / 2 }, (_, index) => {
    const [before, after, , commit] = pieces[2 * index]!.slice(1).split(' ')
    return {
      path: pieces[2 * index + 1]!,
      wasSubmodule: before === SUBMODULE,
      isSubmodule: after === SUBMODULE,
      isGone: after === '000000',
      commit: commit!,
    }
  })
}
