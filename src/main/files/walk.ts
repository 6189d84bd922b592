import { readdir, realpath, stat } from 'node:fs/promises'
import { join } from 'node:path'

/** What programs made or fetched; nobody looks for a file there. */
export const LEFT_OUT: readonly string[] = [
  '.git',
  'node_modules',
  '.next',
  'dist',
  'build',
  '.turbo',
  '.cache',
  'coverage',
]

/** As ripgrep's options: the same files that `walkFiles` finds. */
export const AS_WALKED = [
  '--hidden',
  '--no-ignore',
  '--follow',
  '--glob=!.*/',
  ...LEFT_OUT.map(name => `--glob=!${name}/`),
]

/** All files below a folder that people look for, as paths from there. For computers without ripgrep. */
export async function* walkFiles(
  folder: string,
  below = '',
  /** The folders that lead here: a link back to one of them would never end. */
  above: readonly string[] = [],
): AsyncGenerator<string> {
  const path = join(folder, below)
  const place = await realpath(path)
  if (above.includes(place)) return
  for (const entry of await readdir(path, { withFileTypes: true })) {
    const { name } = entry
    const relativePath = below ? `${below}/${name}` : name
    // What can't be read is passed over.
    const kind = entry.isSymbolicLink() ? await stat(join(path, name)).catch(() => null) : entry
    if (kind?.isFile()) yield relativePath
    else if (kind?.isDirectory() && !name.startsWith('.') && !LEFT_OUT.includes(name)) {
      try {
        yield* walkFiles(folder, relativePath, [...above, place])
      } catch {
        // The same.
      }
    }
  }
}
