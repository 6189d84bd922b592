/*
 * Finds the stored paths below a folder, moves those whose new place exists, and then has git mend
 * the worktrees concerned. One walk through the records, withPaths, serves both for collecting
 * paths and for changing them. The order matters: the repair reads the workspaces from the store,
 * so the new paths must be there first.
 */
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { inTime } from '../disk/in-time'
import { isRecord } from '../disk/json-record'
import { git } from '../git'
import { type RecordStore, storedWorkspaces } from './store'

const RECORDS = ['workspaces', 'autocrons', 'autocronRuns', 'loopProjects', 'plugins', 'settings'] as const
/**
 * Text in a field counts as a path by the field's name alone; a new kind of path is only followed
 * once its name is here.
 */
const PATHS = ['path', 'cwd', 'cliFolder', 'dir', 'homeWorkspacePath', 'worktreePath', 'customEditorPath']

/** Lets stored paths follow a folder that was moved: each does so when it is gone and its new place is there. */
export async function followFolder(store: RecordStore, from: string, to: string): Promise<void> {
  const moved = new Map<string, string>()
  const look = async (path: string) => {
    // From /a/old to /a/new, /a/old/shop gives /a/new/shop, and /a/old itself gives /a/new.
    const place = join(to, path.slice(from.length))
    // No answer is null, not false: a disk that is merely slow moves nothing.
    if ((await isThere(path)) === false && (await isThere(place))) moved.set(path, place)
  }
  await Promise.all(pathsBelow(from, store).map(look))
  if (moved.size === 0) return
  changePaths(store, path => moved.get(path) ?? path)
  await repairWorktrees(store, new Set(moved.values()))
}

/** Null when there is no answer. */
export const isThere = (path: string) => inTime(path, async () => Boolean(await stat(path).catch(() => null)))

export function pathsBelow(folder: string, store: RecordStore): string[] {
  const paths = new Set<string>()
  // Used here just to visit: each path is noted and handed back as it was, and the copy is
  // dropped.
  for (const key of RECORDS) withPaths(store.get(key), path => paths.add(path) && path)
  return [...paths].filter(path => path === folder || path.startsWith(`${folder}/`))
}

function changePaths(store: RecordStore, change: (path: string) => string): void {
  store.change(Object.fromEntries(RECORDS.map(key => [key, withPaths(store.get(key), change)])))
}

/**
 * Builds a copy and leaves the value it was given untouched, at any depth.
 */
function withPaths(value: unknown, change: (path: string) => string): unknown {
  if (Array.isArray(value)) return value.map(item => withPaths(item, change))
  if (!isRecord(value)) return value
  const fields = Object.entries(value).map(([name, field]) => {
    // Its paths are another machine's.
    if (name === 'remote') return [name, field]
    const isPath = PATHS.includes(name) && typeof field === 'string'
    return [name, isPath ? change(field) : withPaths(field, change)]
  })
  return Object.fromEntries(fields)
}

/** Git notes whole paths, too, in a project and in each of its worktrees. */
async function repairWorktrees(store: RecordStore, moved: ReadonlySet<string>): Promise<void> {
  const workspaces = storedWorkspaces(store)
  for (const { path, parentWorkspaceId } of workspaces) {
    const parent = workspaces.find(({ id }) => id === parentWorkspaceId)
    // Either end is reason enough, as the project and the worktree each note where the other is.
    if (!parent || !(moved.has(path) || moved.has(parent.path))) continue
    await git(parent.path, 'worktree', 'repair', path).catch(error => {
      console.warn(`[Home Workspace] The worktree ${path} could not be repaired:`, error.message)
    })
  }
}
