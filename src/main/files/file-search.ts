import { readdir, realpath, stat } from 'node:fs/promises'
import { join } from 'node:path'

const MAX_FILES = 100

/** What programs made or fetched; nobody looks for a file there. */
export const LEFT_OUT: ReadonlySet<string> = new Set([
  '.git',
  'node_modules',
  '.next',
  'dist',
  'build',
  '.turbo',
  '.cache',
  'coverage',
])

interface FoundFile {
  path: string
  /** From the folder that was searched. */
  relativePath: string
  name: string
}

/** The first files below a folder whose name or path holds the words, whatever their case and the form of their accents. */
export async function searchFiles(folder: string, words: string): Promise<FoundFile[]> {
  const found: FoundFile[] = []
  if (words === '') return found
  const wanted = comparable(words)

  /** `above` are the folders that lead here: a link back to one of them would never end. */
  const walk = async (below: string, above: readonly string[]): Promise<void> => {
    const path = join(folder, below)
    const place = await realpath(path)
    if (above.includes(place)) return
    for (const entry of await readdir(path, { withFileTypes: true })) {
      if (found.length >= MAX_FILES) return
      const { name } = entry
      const relativePath = below ? `${below}/${name}` : name
      // What can't be read is passed over.
      const kind = entry.isSymbolicLink() ? await stat(join(path, name)).catch(() => null) : entry
      if (kind?.isDirectory()) {
        if (!name.startsWith('.') && !LEFT_OUT.has(name)) {
          await walk(relativePath, [...above, place]).catch(() => {})
        }
      } else if (kind?.isFile() && comparable(relativePath).includes(wanted)) {
        found.push({ path: join(path, name), relativePath, name })
      }
    }
  }
  await walk('', [])
  return found
}

/** Many programs of macOS name files with accents apart from their letters. */
const comparable = (text: string) => text.normalize().toLowerCase()
