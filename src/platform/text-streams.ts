/** So many messages of a stream keep a page busy while the next one is on its way. */
const MOST_UNDERWAY = 2

/**
 * A page that fell this far behind, in characters, is flooded: nobody can read what rushes by. It does best with few
 * long texts, of which it has to deal only with the end, so the next one waits until it is long, but not for long.
 */
const FLOOD_LENGTH = 128 * 1024
const LONG_TEXT_LENGTH = 1536 * 1024
const LONGEST_WAIT_MS = 16

interface Stream {
  /** What names the stream; its text comes last in a message. */
  head: string[]
  text: string
  taken: (() => void)[]
  underway: number
  /** The last message was long enough to keep the page busy by itself. */
  isFlood: boolean
  timer: NodeJS.Timeout | null
}

/**
 * Texts that follow one another, such as the output of terminals, on their way to a page. While the page is behind
 * with a stream, what comes next waits here and travels as one: many small messages cost a page far more.
 */
export class TextStreams {
  private readonly streams = new Map<string, Stream>()

  constructor(private readonly send: (message: string[], taken: () => void) => void) {}

  add(head: string[], text: string, taken: () => void): void {
    const key = head.join('\0')
    const stream = this.streams.get(key) ?? newStream(head)
    this.streams.set(key, stream)
    stream.text += text
    stream.taken.push(taken)
    const isLong = stream.text.length >= LONG_TEXT_LENGTH
    const isExpected = stream.underway === 0 ? !stream.timer : !stream.isFlood
    if (stream.underway < MOST_UNDERWAY && (isLong || isExpected)) this.pass(key, stream)
  }

  /** To be called before any other message, which would overtake what waits. */
  flush(): void {
    for (const [key, stream] of [...this.streams]) this.pass(key, stream)
  }

  private pass(key: string, stream: Stream): void {
    const { head, text, taken } = stream
    if (taken.length === 0) return
    if (stream.timer) clearTimeout(stream.timer)
    Object.assign(stream, {
      ...newStream(head),
      underway: stream.underway + 1,
      isFlood: stream.text.length >= FLOOD_LENGTH,
    })
    this.send([...head, text], () => {
      stream.underway--
      for (const callback of taken) callback()
      this.goOn(key, stream)
    })
  }

  /** The page has dealt with a message. */
  private goOn(key: string, stream: Stream): void {
    const { underway, text } = stream
    if (text.length < FLOOD_LENGTH || text.length >= LONG_TEXT_LENGTH) this.pass(key, stream)
    else if (underway === 0) stream.timer ??= setTimeout(() => this.pass(key, stream), LONGEST_WAIT_MS)
    if (stream.underway === 0 && stream.taken.length === 0) this.streams.delete(key)
  }
}

const newStream = (head: string[]): Stream => ({
  head,
  text: '',
  taken: [],
  underway: 0,
  isFlood: false,
  timer: null,
})
