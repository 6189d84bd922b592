/** Longer than any phone repeats. */
const REMEMBERED_MS = 10 * 60_000
/** For all files together of which a part has arrived. */
const MAX_HELD_BYTES = 128 * 1024 * 1024

/** A part of a file. */
interface Piece {
  bytes: Buffer
  /** Where in the file it begins. */
  from: number
  /** Of the whole file. */
  size: number
}

interface Upload<Answer> {
  pieces: Buffer[]
  arrived: number
  /** Once the file is whole. */
  answer?: Answer
  timer?: ReturnType<typeof setTimeout>
}

/** Files that come from phones piece by piece, so that a line that breaks costs only the piece that was on its way. */
export class Uploads<Answer> {
  /** The one that has waited longest for its next piece comes first. */
  private readonly uploads = new Map<string, Upload<Answer>>()

  /**
   * Answers how much of the file has arrived: its next piece begins there, wherever this one did. For the last piece it answers
   * what `store` makes of the file, also when that piece comes again.
   */
  take(key: string, { bytes, from, size }: Piece, store: (file: Buffer) => Answer): Answer | number {
    const upload = this.uploads.get(key) ?? { pieces: [], arrived: 0 }
    this.keep(key, upload)
    if (upload.answer !== undefined) return upload.answer
    if (from === upload.arrived) {
      upload.pieces.push(bytes)
      upload.arrived += bytes.length
    }
    if (upload.arrived >= size) {
      upload.answer = store(Buffer.concat(upload.pieces.splice(0)))
      return upload.answer
    }
    this.makeRoom()
    return upload.arrived
  }

  private keep(key: string, upload: Upload<Answer>): void {
    clearTimeout(upload.timer)
    upload.timer = setTimeout(() => this.uploads.delete(key), REMEMBERED_MS).unref()
    this.uploads.delete(key)
    this.uploads.set(key, upload)
  }

  /** What is dropped begins anew with its next piece. */
  private makeRoom(): void {
    const unfinished = [...this.uploads].filter(([, { answer }]) => answer === undefined)
    let held = unfinished.reduce((sum, [, { arrived }]) => sum + arrived, 0)
    for (const [key, { arrived, timer }] of unfinished) {
      if (held <= MAX_HELD_BYTES) return
      held -= arrived
      clearTimeout(timer)
      this.uploads.delete(key)
    }
  }
}
