/** From the first chunk of a batch to its delivery. */
const OUTPUT_FLUSH_MS = 4
/** So much waiting text is delivered at once; counted in characters. */
const OUTPUT_FLUSH_BYTES = 256 * 1024

interface PendingOutput {
  texts: string[]
  length: number
  timer: NodeJS.Timeout | null
}

/** Joins the output of each terminal into batches. While a terminal is held, its output only piles up. */
export class OutputBatcher {
  private readonly pending = new Map<string, PendingOutput>()

  constructor(
    private readonly isHeld: (id: string) => boolean,
    /** Gets a batch in the pieces it came in: to join them is dear, and not everybody needs it. */
    private readonly deliver: (id: string, texts: string[]) => void,
  ) {}

  enqueue(id: string, chunk: string): void {
    const output = this.pending.get(id) ?? { texts: [], length: 0, timer: null }
    this.pending.set(id, output)
    output.texts.push(chunk)
    output.length += chunk.length
    if (this.isHeld(id)) return
    if (output.length >= OUTPUT_FLUSH_BYTES) this.flush(id)
    else output.timer ??= setTimeout(() => this.flush(id), OUTPUT_FLUSH_MS)
  }

  flush(id: string): void {
    const output = this.pending.get(id)
    if (!output) return
    clearTimeout(output.timer ?? undefined)
    output.timer = null
    if (this.isHeld(id)) return
    this.pending.delete(id)
    this.deliver(id, output.texts)
  }

  /** Forgets what was not delivered. */
  drop(id: string): void {
    clearTimeout(this.pending.get(id)?.timer ?? undefined)
    this.pending.delete(id)
  }

  dropAll(): void {
    for (const id of [...this.pending.keys()]) this.drop(id)
  }
}
