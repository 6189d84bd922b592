import { isPrompt, PROMPT_END } from '../../shared/commands/prompt'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import type { PendingInputReader } from './in-front'
import { ENTER } from './keys'

const MAX_KNOWN = 8

/**
 * Tells whether something stands behind a shell's prompt. What was typed since the last Enter isn't enough: a program that
 * has ended since may have taken it, and a line can be recalled with a single key.
 */
export class EmptyPrompts {
  /** What stood before the cursor when the first key of a line was pressed; the latest last. */
  private readonly known = new Map<string, string[]>()
  /** What stood behind the prompt at the last Enter. */
  private readonly entered = new Map<string, string>()

  constructor(
    private readonly mirror: Pick<
      TerminalMirror,
      'inputLine' | 'textUpToCursor' | 'hasContinuationPrompt' | 'bracketedPaste'
    >,
    private readonly pendingInput: PendingInputReader,
  ) {}

  /** A key is about to reach the terminal. */
  noteKey(terminalId: string, key: string): void {
    const isTouched = this.isTouched(terminalId)
    if (isTouched && key !== ENTER) return
    const { before } = this.mirror.inputLine(terminalId)
    const known = this.known.get(terminalId) ?? []
    if (key === ENTER) this.entered.set(terminalId, lineBehind(known.at(-1), before))
    if (isTouched) return
    if (before.trim() === '' || known.at(-1) === before) return
    this.known.set(terminalId, [...known.filter(prompt => prompt !== before), before].slice(-MAX_KNOWN))
  }

  /** Somebody has pressed keys since the last Enter. */
  isTouched(terminalId: string): boolean {
    const { text, uncertain } = this.pendingInput(terminalId)
    return text !== '' || uncertain
  }

  /** The shell reads commands: many say so. A start file may still ask something before. */
  isShown(terminalId: string): boolean {
    return isPrompt(this.mirror.inputLine(terminalId).before, this.mirror.bracketedPaste(terminalId))
  }

  forget(terminalId: string): void {
    this.known.delete(terminalId)
    this.entered.delete(terminalId)
  }

  /** A shell that can't read a command, such as fish, leaves it where it is. */
  isLeft(terminalId: string): boolean {
    const { mirror, entered, known } = this
    const line = entered.get(terminalId)
    if (!line || this.isTouched(terminalId)) return false
    const { before } = mirror.inputLine(terminalId)
    if (known.get(terminalId)?.includes(before)) return false
    // The rest of a quotation goes below. So does what a command prints, while which the shell takes no pastes.
    const text = mirror.bracketedPaste(terminalId) ? mirror.textUpToCursor(terminalId) : before
    return text.trimEnd().endsWith(line)
  }

  /** False when it isn't sure. */
  isEmpty(terminalId: string): boolean {
    // What is typed now would end a command that the shell has the beginning of.
    if (this.mirror.hasContinuationPrompt(terminalId)) return false
    if (!this.isTouched(terminalId)) return !this.isLeft(terminalId)
    const { before, after } = this.mirror.inputLine(terminalId)
    // A prompt at the right edge stands farther away.
    if (after.slice(0, 2).trim() !== '') return false
    if (this.known.get(terminalId)?.includes(before)) return true
    const prompt = before.trimEnd()
    const typed = this.pendingInput(terminalId).text.trimEnd()
    return PROMPT_END.test(prompt) && prompt.at(-1) !== typed.at(-1)
  }
}

const lineBehind = (prompt: string | undefined, text: string) =>
  prompt !== undefined && text.startsWith(prompt) ? text.slice(prompt.length).trimEnd() : ''
