/** So many messages of a stream keep a page busy while the next one is on its way. */
const MOST_UNDERWAY = 3

interface Stream {
  /** What names the stream; its text comes last in a message. */
  head: string[]
  texts: string[]
  taken: (() => void)[]
  underway: number
}

/**
 * Texts that follow one another, such as the output of terminals, on their way to a page. While the page is behind
 * with a stream, what comes next waits here and travels as one: many small messages cost a page far more.
 */
export class TextStreams {
  private readonly streams = new Map<string, Stream>()

  constructor(private readonly send: (head: string[], texts: string[], taken: () => void) => void) {}

  add(head: string[], texts: string[], taken: () => void): void {
    const key = head.join('\0')
    const stream = this.streams.get(key) ?? { head, texts: [], taken: [], underway: 0 }
    this.streams.set(key, stream)
    for (const text of texts) stream.texts.push(text)
    stream.taken.push(taken)
    if (stream.underway < MOST_UNDERWAY) this.pass(key, stream)
  }

  /** To be called before any other message, which would overtake what waits. */
  flush(): void {
    for (const [key, stream] of [...this.streams]) this.pass(key, stream)
  }

  private pass(key: string, stream: Stream): void {
    const { head, texts, taken } = stream
    if (taken.length > 0) {
      stream.texts = []
      stream.taken = []
      stream.underway++
      this.send(head, texts, () => {
        stream.underway--
        for (const callback of taken) callback()
        this.pass(key, stream)
      })
    } else if (stream.underway === 0) this.streams.delete(key)
  }
}
