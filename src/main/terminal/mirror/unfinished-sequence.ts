/** Titles, links and other texts for the emulator. */
const TEXT_START = /^\x1b[\]PX^_]/
const TEXT_END = /[\x18\x1a\x9c]/
/** Only texts that begin with "]" also end with a BEL. */
const TITLE_END = /[\x07\x18\x1a\x9c]/
/** Any other sequence without its last character. */
const BEGINNING = /^\x1b(?:\[[^\x18\x1a\x1b@-~\x80-\uffff]*|[^\x18\x1a\x1b0-~\x80-\uffff]*)$/
/** Within a sequence they take effect at once, and would do so again. */
const CONTROLS = /[\0-\x1a\x1c-\x1f]/g
/** In characters. No text of use is longer, and one that never ends would grow with all that is printed. */
const LONGEST_TEXT = 64 * 1024
/** Behind the beginning of any text, it makes the emulator pass over the rest. */
const OF_NO_USE = 'x'

/** What a program has printed of a control sequence whose end is still to come. */
export class UnfinishedSequence {
  text = ''

  add(output: string): void {
    // An escape character begins a new sequence wherever it stands.
    const start = output.lastIndexOf('\x1b')
    if (start < 0 && this.text === '') return
    const added = start < 0 ? output : output.slice(start)
    const text = start < 0 ? this.text + added : added
    if (!TEXT_START.test(text)) this.text = BEGINNING.test(text) ? text.replace(CONTROLS, '') : ''
    // A long one comes in many pieces: look through each only once.
    else if ((text.charAt(1) === ']' ? TITLE_END : TEXT_END).test(added)) this.text = ''
    else this.text = text.length > LONGEST_TEXT ? text.slice(0, 2) + OF_NO_USE : text
  }
}
