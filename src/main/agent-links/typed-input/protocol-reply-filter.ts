const MAX_CSI_CHARACTERS = 256
const MAX_STRING_CHARACTERS = 16_384

/**
 * What a terminal answers by itself, after the CSI introducer: focus in and out, the cursor's position, device
 * attributes, a status report, whether it knows a mode.
 */
const CSI_REPLY = /^(?:[IO]|\??\d+;\d+R|[?>]?\d+(?:;\d+)*c|\??\d+n|\??\d+;\d+\$y)$/

/** "osc" and "dcs" are strings that run to a terminator, "csi" ends with its own last letter. */
type Sequence = 'escape' | 'osc' | 'dcs' | 'csi'

/**
 * Takes out of a terminal's input what no person typed: the terminal's own replies to questions of the program.
 * A reply may arrive in pieces. Only for those who watch the input; the program gets all of it.
 */
export class ProtocolReplyFilter {
  private sequence: Sequence | null = null
  /** What a "csi" sequence held so far, its introducer included. */
  private collected = ''
  private stringLength = 0
  private lastWasEscape = false

  /** A sequence has begun and its end hasn't come yet. */
  get halfRead(): boolean {
    return this.sequence !== null
  }

  /** The part of the chunk that counts as typed. */
  feed(chunk: string): string {
    let typed = ''
    for (const character of chunk) typed += this.next(character)
    return typed
  }

  private next(character: string): string {
    if (this.sequence === null) return this.outside(character)
    if (character === '\x03' || character === '\r' || character === '\n') {
      this.sequence = null
      return character
    }
    if (this.sequence === 'escape') return this.afterEscape(character)
    if (this.sequence === 'csi') return this.insideCsi(character)
    return this.insideString(character)
  }

  private outside(character: string): string {
    if (character === '\x1b') this.sequence = 'escape'
    else if (character === '\x9d') this.begin('osc', character)
    else if (character === '\x90') this.begin('dcs', character)
    else if (character === '\x9b') this.begin('csi', character)
    else return character
    return ''
  }

  private afterEscape(character: string): string {
    const introducer = `\x1b${character}`
    if (character === ']') this.begin('osc', introducer)
    else if (character === 'P') this.begin('dcs', introducer)
    else if (character === '[') this.begin('csi', introducer)
    else {
      this.sequence = null
      return introducer
    }
    return ''
  }

  private begin(sequence: Sequence, introducer: string): void {
    this.sequence = sequence
    this.collected = introducer
    this.stringLength = 0
    this.lastWasEscape = false
  }

  private insideCsi(character: string): string {
    this.collected += character
    const ended = character >= '@' && character <= '~'
    if (!ended && this.collected.length <= MAX_CSI_CHARACTERS) return ''
    this.sequence = null
    return CSI_REPLY.test(this.collected.replace(/^(?:\x1b\[|\x9b)/, '')) ? '' : this.collected
  }

  private insideString(character: string): string {
    const ended =
      character === '\x9c' ||
      (character === '\\' && this.lastWasEscape) ||
      (character === '\x07' && this.sequence === 'osc')
    this.lastWasEscape = character === '\x1b'
    this.stringLength++
    if (ended) {
      this.sequence = null
    } else if (this.stringLength > MAX_STRING_CHARACTERS) {
      // No reply is that long: whoever watches must know that something was missed.
      this.sequence = null
      return '\x1b'
    }
    return ''
  }
}
