const MAX_PENDING_CHARACTERS = 16_384
const MAX_END_CHARACTERS = 1_000

const PASTE_START = '\x1b[200~'
const PASTE_END = '\x1b[201~'
const PASTE_MARKER = /(\x1b\[20[01]~)/

/** What was typed or pasted into a terminal and not submitted yet. */
export class PendingInput {
  /** `text` may not be what the program shows: it was cut, or keys were pressed whose effect is not known here. */
  uncertain = false
  /** How the line ended that was submitted last: what was typed since the last key whose effect is not known here. */
  submittedEnd = ''
  /** Between the markers of a bracketed paste, where a line break submits nothing. */
  pasting = false
  /** The end of what was typed; cut only now and then, since a paste may be megabytes long. */
  private typed = ''
  /** What was typed, as long as it is surely the whole line. */
  private line = ''
  private end = ''

  get text(): string {
    return this.typed.slice(-MAX_PENDING_CHARACTERS)
  }

  /** Answers the lines that the chunk submitted and that are known whole; others are empty. */
  observe(chunk: string): string[] {
    const submitted: string[] = []
    const parts = chunk.split(PASTE_MARKER)
    const hasOtherSequence = parts.some(part => !isMarker(part) && part.includes('\x1b'))
    if (hasOtherSequence) this.loseTrack()

    for (const part of parts) {
      if (isMarker(part)) this.pasting = part === PASTE_START
      else if (!hasOtherSequence) for (const character of part) this.take(character, submitted)
    }
    return submitted
  }

  private take(character: string, submitted: string[]): void {
    if (character === '\r' || character === '\n') {
      if (this.pasting) {
        this.append('\n')
        this.loseTrack()
      } else {
        submitted.push(this.line)
        this.submittedEnd = this.end
        this.clear()
      }
    } else if (character === '\x03') {
      this.pasting = false
      this.clear()
    } else if (character === '\x15') {
      this.typed = ''
      this.loseTrack()
    } else if (character === '\x7f') {
      this.typed = withoutLast(this.typed)
      this.line = withoutLast(this.line)
      this.end = withoutLast(this.end)
    } else if (character >= ' ') {
      this.append(character)
      this.end = `${this.end}${character}`.slice(-MAX_END_CHARACTERS)
      if (!this.uncertain) this.line += character
    } else {
      this.loseTrack()
    }
  }

  private append(character: string): void {
    this.typed += character
    if (this.typed.length > MAX_PENDING_CHARACTERS) this.loseTrack()
    if (this.typed.length > 2 * MAX_PENDING_CHARACTERS) this.typed = this.text
  }

  private loseTrack(): void {
    this.uncertain = true
    this.line = ''
    this.end = ''
  }

  private clear(): void {
    this.typed = ''
    this.line = ''
    this.end = ''
    this.uncertain = false
  }
}

function isMarker(part: string): boolean {
  return part === PASTE_START || part === PASTE_END
}

function withoutLast(text: string): string {
  return text.replace(/.$/su, '')
}
