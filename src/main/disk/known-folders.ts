import { realpath } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { hangingLooks, inTime } from './in-time'

/** With more, others might find no thread left to read their files. */
const MOST_HANGING = 2

/** Tells which paths lead to one folder. Looking may take a moment, so paths are learned first. */
export class KnownFolders {
  /** Null for those that didn't answer. */
  private readonly folders = new Map<string, string | null>()

  knows(paths: readonly string[]): boolean {
    return paths.every(path => this.folders.has(path))
  }

  /** One after the other, so that few of them hang. */
  async learn(paths: readonly string[]): Promise<void> {
    for (const path of paths) {
      if (this.folders.has(path)) continue
      const isSpared = hangingLooks() >= MOST_HANGING
      this.folders.set(path, isSpared ? null : await inTime(path, () => findFolder(resolve(path))))
    }
  }

  /** The path without symbolic links; null where nothing can be said, as on a network folder that is gone. */
  folderAt(path: string): string | null {
    return this.folders.get(path) ?? null
  }

  areSame(a: string, b: string): boolean {
    return (this.folderAt(a) ?? resolve(a)) === (this.folderAt(b) ?? resolve(b))
  }
}

/** Also for a folder that isn't there. */
async function findFolder(path: string): Promise<string> {
  try {
    return await realpath(path)
  } catch {
    const parent = dirname(path)
    return parent === path ? path : join(await findFolder(parent), basename(path))
  }
}
