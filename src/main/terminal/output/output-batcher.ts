import { HISTORY_LINES, WaitingOutput } from '../../../shared/emulator/waiting-output'
import { PTY_MAX_ROWS } from '../pty-size'

/** From the first chunk of a batch to its delivery. */
const OUTPUT_FLUSH_MS = 4
/**
 * A program that prints so much in that time floods its terminal. What it prints then waits for up to this long, or until
 * there is less of it: nobody could read it, and most of it need not go any further.
 */
const FLOOD_LENGTH = 16 * 1024
const FLOOD_FLUSH_MS = 60
/** So much waiting text is delivered at once; counted in characters. */
const LONGEST_BATCH = 1024 * 1024

interface PendingOutput {
  waiting: WaitingOutput
  since: number
  /** How much of it there was at the last look. */
  seenLength: number
  timer: NodeJS.Timeout
}

/** Joins the output of each terminal into batches, without the lines that no view could ever show. */
export class OutputBatcher {
  private readonly pending = new Map<string, PendingOutput>()

  constructor(
    /** Gets a batch in pieces, since to join them is dear, and how much was printed for it. */
    private readonly deliver: (id: string, texts: string[], length: number) => void,
  ) {}

  enqueue(id: string, chunk: string): void {
    const output = this.pending.get(id) ?? this.begin(id)
    output.waiting.add(chunk)
    if (output.waiting.length >= LONGEST_BATCH) this.flush(id)
  }

  flush(id: string): void {
    const output = this.pending.get(id)
    if (!output) return
    this.drop(id)
    const { length } = output.waiting
    this.deliver(id, output.waiting.takeSeen(HISTORY_LINES, PTY_MAX_ROWS), length)
  }

  /** Forgets what was not delivered. */
  drop(id: string): void {
    clearTimeout(this.pending.get(id)?.timer)
    this.pending.delete(id)
  }

  dropAll(): void {
    for (const id of [...this.pending.keys()]) this.drop(id)
  }

  private begin(id: string): PendingOutput {
    const output = {
      waiting: new WaitingOutput(),
      since: Date.now(),
      seenLength: 0,
      timer: setTimeout(() => this.look(id, output), OUTPUT_FLUSH_MS),
    }
    this.pending.set(id, output)
    return output
  }

  private look(id: string, output: PendingOutput): void {
    const { length } = output.waiting
    const isFlood = length - output.seenLength > FLOOD_LENGTH
    if (isFlood && Date.now() - output.since < FLOOD_FLUSH_MS) {
      output.seenLength = length
      output.timer = setTimeout(() => this.look(id, output), OUTPUT_FLUSH_MS)
    } else this.flush(id)
  }
}
