/** From the first chunk of a batch to its delivery. */
const OUTPUT_FLUSH_MS = 4
/** So much waiting text is delivered at once; counted in characters. */
const OUTPUT_FLUSH_BYTES = 256 * 1024

interface PendingOutput {
  /** Only ever added to: the parts are not copied until somebody reads the whole. */
  text: string
  timer: NodeJS.Timeout | null
}

/** Joins the output of each terminal into batches. While a terminal is held, its output only piles up. */
export class OutputBatcher {
  private readonly pending = new Map<string, PendingOutput>()

  constructor(
    private readonly isHeld: (id: string) => boolean,
    private readonly deliver: (id: string, text: string) => void,
  ) {}

  enqueue(id: string, chunk: string): void {
    const output = this.pending.get(id) ?? { text: '', timer: null }
    this.pending.set(id, output)
    output.text += chunk
    if (this.isHeld(id)) return
    if (output.text.length >= OUTPUT_FLUSH_BYTES) this.flush(id)
    else output.timer ??= setTimeout(() => this.flush(id), OUTPUT_FLUSH_MS)
  }

  flush(id: string): void {
    const output = this.pending.get(id)
    if (!output) return
    clearTimeout(output.timer ?? undefined)
    output.timer = null
    if (this.isHeld(id)) return
    this.pending.delete(id)
    this.deliver(id, output.text)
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
