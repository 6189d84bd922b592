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
    const text = unfinished + decoder.decode(chunk, { stream: true })
    const end = text.lastIndexOf('\0') + 1
    unfinished = text.slice(end)
    found.addAll(text.slice(0, end))
    return false
  })
  if (!method) for await (const path of walkFiles(folder)) found.addAll(`${path}\0`)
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

  /** Paths with a NUL behind each. Thousands are compared faster as one text. */
  addAll(paths: string): void {
    const texts = comparable(paths)
    if (!texts.includes(this.wanted)) return
    const written = paths.split('\0')
    for (const [index, text] of texts.split('\0').entries()) {
      if (text.includes(this.wanted)) this.add(written[index]!, text)
    }
  }

  private add(path: string, text: string): void {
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

/** Many programs of macOS name files with accents apart from their letters. To look for accents is faster than to join them. */
const comparable = (text: string) => (/[^\x00-\x7f]/.test(text) ? text.normalize() : text).toLowerCase()
