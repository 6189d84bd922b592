import { basename, join } from 'node:path'
import type { FoundFile } from '../../shared/files'
import { type Place, searchAlsoLinked } from './linked-folders'
import { runRipgrep } from './ripgrep'
import { SearchTime } from './search-time'
import { asWalked, walkFiles } from './walk'

const MAX_FILES = 100

interface FoundFiles {
  files: FoundFile[]
  isCutShort: boolean
}

/** The files below a folder whose name or path holds the words, whatever their case and the form of their accents. */
export async function searchFiles(folder: string, words: string): Promise<FoundFiles> {
  if (words === '') return { files: [], isCutShort: false }
  const found = new BestFiles(words)
  const time = new SearchTime()
  const search = async ({ below, without }: Place) => {
    let unfinished = ''
    const decoder = new TextDecoder()
    const start = below && `${below}/`
    const take = (chunk: Buffer) => {
      const text = unfinished + decoder.decode(chunk, { stream: true })
      const end = text.lastIndexOf('\0') + 1
      unfinished = text.slice(end)
      found.addAll(text.slice(0, end), start)
      return false
    }
    const place = join(folder, below)
    const method = await runRipgrep(place, ['--files', '--null', ...asWalked(without)], take, time)
    if (!method) for await (const path of walkFiles(place, without)) found.addAll(`${path}\0`, start)
    return false
  }
  await searchAlsoLinked(folder, time, search, links => {
    found.addAll(links.map(link => `${link}\0`).join(''))
    return false
  })
  const files = found.inOrder().map(relativePath => ({
    path: join(folder, relativePath),
    relativePath,
    name: basename(relativePath),
  }))
  return { files, isCutShort: time.isCutShort }
}

/** Of many files that fit, those are kept whose names fit best. */
class BestFiles {
  private readonly wanted: string
  /** The best first. */
  private readonly kept: { path: string; rank: number }[] = []

  constructor(words: string) {
    this.wanted = comparable(words)
  }

  /** Paths with a NUL behind each, and what comes before each of them. Thousands are compared faster as one text. */
  addAll(found: string, start = ''): void {
    const paths = start ? found.replace(/[^\0]+/g, path => start + path) : found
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
