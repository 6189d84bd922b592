const CTRL_C = '\x03'
const CTRL_D = '\x04'
const CTRL_U = '\x15'
const DEL = '\x7f'

/** Input that leaves the cursor behind the last character: pastes, history, Tab, Backspace, Ctrl+U and Ctrl+W. */
const CURSOR_STAYS_LAST = /\x1b(?:\[20[01]~|[[O][AB])|[\t\r\n\b\x15\x17]/g

/** The input line of a shell, as far as the keys pressed one by one tell it. */
export class TypedLine {
  /** The characters typed since the last chunk that was more than one key. */
  text = ''
  /** Every key since the line began was a printable ASCII character or DEL, so the shell's line is `text`. */
  exact = true
  private cursorMayBeInside = false

  /** `pasting`: a bracketed paste goes on after this chunk. */
  observe(chunk: string, pasting: boolean): void {
    const last = chunk.at(-1)
    if (!pasting && (last === '\r' || last === '\n' || last === CTRL_C)) {
      this.begin()
    } else if (chunk === DEL) {
      this.text = this.text.slice(0, -1)
    } else if (/^[ -~]$/.test(chunk) && !pasting) {
      this.text += chunk
    } else {
      this.exact = false
      if (/[\x00-\x1f]/.test(chunk.replace(CURSOR_STAYS_LAST, ''))) this.cursorMayBeInside = true
      if (chunk.length > 1 || chunk === CTRL_D) this.text = ''
      if (last === CTRL_U && !pasting) this.erase()
    }
  }

  loseTrack(): void {
    this.text = ''
    this.exact = false
    this.cursorMayBeInside = true
  }

  private begin(): void {
    this.text = ''
    this.exact = true
    this.cursorMayBeInside = false
  }

  /** Some shells erase only what stands before the cursor. */
  private erase(): void {
    this.text = ''
    this.exact = !this.cursorMayBeInside
  }
}
