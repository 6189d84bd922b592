/*
 * Makes a dated folder and a workspace record for it, and puts the record last in the store. The
 * folder comes first, so a failure there leaves no record behind.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Workspace } from '../../shared/records/workspaces'
import { newWorkspace } from './new-workspace'
import { type RecordStore, storedWorkspaces } from './store'

/** A workspace in a new, empty folder, to try something out in. */
export function createPlayground(store: RecordStore, downloadsFolder: string): Workspace {
  // One moment serves for both the folder and the name.
  const now = new Date()
  const path = join(downloadsFolder, `playground-${now.getTime()}`)
  mkdirSync(path, { recursive: true })
  const playground = newWorkspace({ name: playgroundName(now), path, isPlayground: true })
  store.set('workspaces', [...storedWorkspaces(store), playground])
  return playground
}

export function playgroundName(time: Date): string {
  const twoDigits = (value: number) => String(value).padStart(2, '0')
  // Months count from zero: March is 2 and is shown as 3.
  return `Playground ${time.getMonth() + 1}-${time.getDate()} ${twoDigits(time.getHours())}:${twoDigits(time.getMinutes())}`
}
