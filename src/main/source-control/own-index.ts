import { copyFile, mkdtemp, rm, stat, utimes } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { git } from '../git'

/**
 * Lets git compare with a copy of the repository's index, which it gets in its environment. While it compares, git would
 * note there which files are the same as before, and an agent's own git would find the index locked.
 */
export async function withOwnIndex<Answer>(
  folder: string,
  compare: (env: NodeJS.ProcessEnv) => Promise<Answer>,
): Promise<Answer> {
  const index = resolve(folder, (await git(folder, 'rev-parse', '--git-path', 'index')).replace(/\n$/, ''))
  const place = await mkdtemp(join(tmpdir(), 'orvane-index-'))
  try {
    const copy = join(place, 'index')
    const before = await stat(index).catch(() => null)
    if (before) {
      await copyFile(index, copy)
      // By its time, git knows which files may have changed since.
      await utimes(copy, before.atime, before.mtime)
    }
    return await compare({ GIT_INDEX_FILE: copy })
  } finally {
    await rm(place, { recursive: true, force: true })
  }
}
