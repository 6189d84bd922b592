import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import type { TerminalManager } from '../terminal/terminal-manager'

/** As a terminal tells its program that the person has turned to it, or away. */
const FOCUS = '\x1b[I'
const BLUR = '\x1b[O'
/** Nobody types there any more. */
const UNUSED_MS = 3000

interface Loan {
  pid: number
  timer: NodeJS.Timeout
}

/** Tells programs that somebody has turned to them, for as long as texts are typed there without the person. */
export class LentFocus {
  private readonly attended = new Set<string>()
  private readonly lent = new Map<string, Loan>()
  private isTelling = false

  constructor(
    private readonly terminals: Pick<TerminalManager, 'events' | 'writeInput' | 'frontProgram'>,
    private readonly mirror: Pick<TerminalMirror, 'reportsFocus'>,
  ) {
    terminals.events.on('typed', (id, data) => {
      if (this.isTelling || (data !== FOCUS && data !== BLUR)) return
      if (data === FOCUS) this.attended.add(id)
      else this.attended.delete(id)
      this.forget(id)
    })
    terminals.events.on('exited', id => {
      this.attended.delete(id)
      this.forget(id)
    })
  }

  isLent(id: string): boolean {
    return this.lent.has(id)
  }

  /** Until this wasn't called for a while. Answers whether the program has only just been told. */
  lend(id: string, pid: number): boolean {
    const isNew = this.lent.get(id)?.pid !== pid
    if (isNew && (this.attended.has(id) || !this.mirror.reportsFocus(id))) return false
    this.forget(id)
    const loan = { pid, timer: setTimeout(() => this.takeBack(id, loan), UNUSED_MS).unref() }
    this.lent.set(id, loan)
    if (isNew) this.tell(id, FOCUS)
    return isNew
  }

  private async takeBack(id: string, loan: Loan): Promise<void> {
    const front = await this.terminals.frontProgram(id)
    if (this.lent.get(id) !== loan) return
    this.lent.delete(id)
    if (front?.pid === loan.pid && this.mirror.reportsFocus(id)) this.tell(id, BLUR)
  }

  private tell(id: string, report: string): void {
    this.isTelling = true
    this.terminals.writeInput(id, report)
    this.isTelling = false
  }

  private forget(id: string): void {
    clearTimeout(this.lent.get(id)?.timer)
    this.lent.delete(id)
  }
}
