import { basename, join } from 'node:path'
import type { FoundFile } from '../../shared/files'
import { runRipgrep } from './ripgrep'
import { AS_WALKED, walkFiles } from './walk'

const MAX_FILES = 100

/** The files below a folder whose name or path holds the words, whatever their case and the form of their accents. */
export async function searchFiles(folder: string, words: string): Promise<FoundFile[]> {
  if (words === '') return []
  const found = new BestFiles(words)
  let unfinished = ''
  const decoder = new TextDecoder()
  const method = await runRipgrep(folder, ['--files', '--null', ...AS_WALKED], chunk => {
    const paths = (unfinished + decoder.decode(chunk, { stream: true })).split('\0')
    unfinished = paths.pop()!
    for (const path of paths) found.add(path)
    return false
  })
  if (!method) for await (const path of walkFiles(folder)) found.add(path)
  return found.inOrder().map(relativePath => ({
    path: join(folder, relativePath),
    relativePath,
    name: basename(relativePath),
  }))
}

/** Of many files that fit, those are kept whose names fit best. */
class BestFiles {
  private readonly wanted: string
  /** The best first. */
  private readonly kept: { path: string; rank: number }[] = []

  constructor(words: string) {
    this.wanted = comparable(words)
  }

  add(path: string): void {
    const text = comparable(path)
    if (!text.includes(this.wanted)) return
    const name = text.slice(text.lastIndexOf('/') + 1)
    const rank = name === this.wanted ? 0 : name.startsWith(this.wanted) ? 1 : 2
    const { kept } = this
    const isBefore = (other: (typeof kept)[number]) =>
      rank < other.rank || (rank === other.rank && path < other.path)
    if (kept.length === MAX_FILES) {
      if (!isBefore(kept.at(-1)!)) return
      kept.pop()
    }
    const place = kept.findIndex(isBefore)
    kept.splice(place < 0 ? kept.length : place, 0, { path, rank })
  }

  inOrder(): string[] {
    return this.kept.map(({ path }) => path).sort()
  }
}

/** Many programs of macOS name files with accents apart from their letters. */
const comparable = (text: string) => text.normalize().toLowerCase()
