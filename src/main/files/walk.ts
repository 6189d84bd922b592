import { readdir } from 'node:fs/promises'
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

/** Whether nobody looks into a folder of this name. */
export const isLeftOut = (name: string) => name.startsWith('.') || LEFT_OUT.includes(name)

/** A path as `find` and ripgrep take it for exactly this one. */
export const asPattern = (path: string) => path.replace(/[*?[\]{}\\]/g, '\\$&')

/** As ripgrep's options: the same files that `walkFiles` finds. */
export const asWalked = (without: readonly string[]) => [
  ...['--hidden', '--no-ignore', '--glob=!.*/', ...LEFT_OUT.map(name => `--glob=!${name}/`)],
  ...without.map(path => `--glob=!/${asPattern(path)}/`),
]

/** All files below a folder that people look for, as paths from there. For computers without ripgrep. */
export async function* walkFiles(
  folder: string,
  without: readonly string[] = [],
  below = '',
): AsyncGenerator<string> {
  for (const entry of await readdir(join(folder, below), { withFileTypes: true })) {
    const { name } = entry
    const path = below ? `${below}/${name}` : name
    if (entry.isFile()) yield path
    else if (entry.isDirectory() && !isLeftOut(name) && !without.includes(path)) {
      try {
        yield* walkFiles(folder, without, path)
      } catch {
        // What can't be read is passed over.
      }
    }
  }
}
