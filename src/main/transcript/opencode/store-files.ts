import type { Stats } from 'node:fs'
import { statSync } from '../../disk/answering'

/** Two changes closer together than this may leave a file with the same time. */
const SETTLED_MS = 1_000

/**
 * What the store's files look like from outside: as long as this stays the same, nobody wrote to the store. Null
 * when they changed just now, since the next change might not show.
 */
export function storeStamp(path: string): string | null {
  // Reading alone makes an empty log beside the store.
  const files = [path, `${path}-wal`]
    .map(file => statSync(file, { throwIfNoEntry: false }))
    .filter((file): file is Stats => file !== undefined && file.size > 0)
  if (files.some(file => Date.now() - file.mtimeMs < SETTLED_MS)) return null
  return files.map(file => [file.dev, file.ino, file.size, file.mtimeMs].join()).join(';')
}
