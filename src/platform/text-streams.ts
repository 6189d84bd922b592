/** So many messages of a stream keep a page busy while the next one is on its way. */
const MOST_UNDERWAY = 3
/** What nobody sees yet may wait for so long, until there is this much of it. */
const LONGEST_REST_MS = 500
const MOST_AT_REST = 64 * 1024
/** A page that leaves a message unanswered for so long hangs. Whoever writes the texts must not wait for it. */
const PATIENCE_MS = 5000

interface Stream {
  /** What names the stream; its text comes last in a message. */
  head: string[]
  texts: string[]
  taken: (() => void)[]
  /** For each message on its way, who waits for it. */
  underway: Set<(() => void)[]>
  /** The page was given up: it gets no more of the stream until it has answered. */
  isCut: boolean
}

/**
 * Texts that follow one another, such as the output of terminals, on their way to a page. While the page is behind
 * with a stream, what comes next waits here and travels as one: many small messages cost a page far more.
 */
export class TextStreams {
  private readonly streams = new Map<string, Stream>()
  private rest: NodeJS.Timeout | undefined

  constructor(
    private readonly send: (head: string[], texts: string[], taken: () => void) => void,
    /** A page that hung has caught up with what it was sent, and lacks what came after. */
    private readonly onGap: (head: string[]) => void,
  ) {}

  /** What `canRest` travels together with all else that does, a few times a second: each message wakes a page. */
  add(head: string[], texts: string[], taken: () => void, canRest = false): void {
    const key = head.join('\0')
    const stream = this.streams.get(key) ?? { head, texts: [], taken: [], underway: new Set(), isCut: false }
    this.streams.set(key, stream)
    if (stream.isCut) {
      taken()
      return
    }
    for (const text of texts) stream.texts.push(text)
    stream.taken.push(taken)
    if (canRest && stream.texts.reduce((sum, { length }) => sum + length, 0) <= MOST_AT_REST) {
      this.rest ??= setTimeout(() => this.endRest(), LONGEST_REST_MS)
    } else if (stream.underway.size < MOST_UNDERWAY) this.pass(key, stream)
  }

  /** To be called before any other message, which would overtake what waits. */
  flush(): void {
    this.clearRest()
    for (const [key, stream] of [...this.streams]) this.pass(key, stream)
  }

  private endRest(): void {
    this.clearRest()
    for (const [key, stream] of [...this.streams])
      if (stream.underway.size < MOST_UNDERWAY) this.pass(key, stream)
  }

  private clearRest(): void {
    clearTimeout(this.rest)
    this.rest = undefined
  }

  private pass(key: string, stream: Stream): void {
    const { head, texts, taken, underway } = stream
    if (taken.length > 0) {
      stream.texts = []
      stream.taken = []
      underway.add(taken)
      const patience = setTimeout(() => this.cut(stream), PATIENCE_MS)
      this.send(head, texts, () => {
        clearTimeout(patience)
        underway.delete(taken)
        settle(taken)
        this.pass(key, stream)
      })
    } else if (underway.size === 0) {
      this.streams.delete(key)
      if (stream.isCut) this.onGap(head)
    }
  }

  private cut(stream: Stream): void {
    stream.isCut = true
    stream.texts = []
    for (const taken of [stream.taken, ...stream.underway]) settle(taken)
  }
}

/** Calls each once, also when the page's answer comes after all. */
function settle(callbacks: (() => void)[]): void {
  for (const callback of callbacks.splice(0)) callback()
}
