import { resolve } from 'node:path'
import { findRealPath } from './paths'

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
      if (!this.folders.has(path)) this.folders.set(path, await findRealPath(path))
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
