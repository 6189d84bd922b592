const TEXT_END = /[\x18\x1a\x9c]/
/** What ends a sequence, by the character behind its escape character. */
const ENDS: Record<string, RegExp> = {
  '[': /[\x18\x1a@-~\x80-\uffff]/,
  // Titles, links and other texts for the emulator. Only these also end with a BEL.
  ']': /[\x07\x18\x1a\x9c]/,
  P: TEXT_END,
  X: TEXT_END,
  '^': TEXT_END,
  _: TEXT_END,
}
const OTHER_END = /[\x18\x1a0-~\x80-\uffff]/
/** Within a sequence that is no text they take effect at once, and would do so again. */
const CONTROLS = /[\0-\x1a\x1c-\x1f]/g
/** In characters. No sequence of use is longer, and one that never ends would grow with all that is printed. */
const LONGEST = 64 * 1024
/** Behind the beginning of any text, it makes the emulator pass over the rest. */
const OF_NO_USE = 'x'

/** What a program has printed of a control sequence whose end is still to come. */
export class UnfinishedSequence {
  text = ''

  add(output: string): void {
    // An escape character begins a new sequence wherever it stands.
    const start = output.lastIndexOf('\x1b')
    if (start < 0 && this.text === '') return
    const known = start < 0 ? this.text : ''
    const text = known + (start < 0 ? output : output.slice(start))
    const kind = text.charAt(1)
    const end = ENDS[kind]
    // A long one comes in many pieces: look through each only once.
    const added = text.slice(Math.max(known.length, end ? 2 : 1))
    if ((end ?? OTHER_END).test(added)) this.text = ''
    else if (end && kind !== '[') this.text = text.length > LONGEST ? text.slice(0, 2) + OF_NO_USE : text
    else this.text = text.replace(CONTROLS, '').slice(0, LONGEST)
  }
}
