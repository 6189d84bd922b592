import { readBytes, withRegularFile } from '../disk/regular-file'

const TAIL_BYTES = 256 * 1024
/** Scheduled prompts begin a transcript with each run. */
const TAILS_MAX = 2000

interface Tail<Found> {
  size: number
  modified: number
  found: Found
}

/** What the ends of transcripts tell. A file is read again only when it has changed. */
export class FileTails<Found> {
  private readonly tails = new Map<string, Tail<Found>>()

  /** The text that `find` gets may begin in the middle of a line. */
  constructor(private readonly find: (text: string) => Found) {}

  /** Null when there is no such file. */
  read(path: string): Found | null {
    const tail = withRegularFile(path, (file, { size, mtimeMs: modified }) => {
      const known = this.tails.get(path)
      if (known?.size === size && known.modified === modified) return known
      const text = readBytes(file, Math.max(0, size - TAIL_BYTES), size).toString()
      return { size, modified, found: this.find(text) }
    })
    if (!this.tails.has(path) && this.tails.size >= TAILS_MAX) this.tails.clear()
    if (tail) this.tails.set(path, tail)
    else this.tails.delete(path)
    return tail?.found ?? null
  }
}
