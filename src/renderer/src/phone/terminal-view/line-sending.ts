import { MAY_BE_TYPED_MESSAGE, NOT_TYPED_MESSAGE } from '../../../../shared/phone/api'
import { draftAt, writeDraft } from '../../ui/drafts'
import { newRequestId, REMEMBERED_MS } from '../requests/repeating'
import type { TerminalLink } from './terminal-link'

interface SentLine {
  requestId: string
  text: string
  /** In milliseconds since the epoch. */
  at: number
}

/** What stands in a session's input line. */
export interface WrittenLine {
  text: string
  /** The line before it, which is on its way. It comes back when it wasn't typed. */
  sending?: SentLine
  /** Why the text stands there again, until somebody changes it or sends it. */
  returned?: string
}

const placeOf = (sessionId: string) => `terminal-line:${sessionId}`

export function readLine(sessionId: string): WrittenLine {
  const { text, sending, returned } = (draftAt(placeOf(sessionId)) ?? {}) as Partial<WrittenLine>
  return { text: text ?? '', ...(sending && { sending }), ...(returned && { returned }) }
}

/**
 * Brings lines from the input line into the terminal. Whatever happens to the connection or to the page, a line is typed
 * once, and at once: after a break, the Mac only says whether it was, and if not, it is in its field again.
 */
export class LineSending {
  constructor(
    private readonly sessionId: string,
    private readonly link: Pick<TerminalLink, 'typeLine' | 'askFor' | 'onTyped' | 'onLive' | 'onRefused'>,
    private readonly onChange: (line: WrittenLine) => void,
  ) {
    link.onTyped = id => this.typed(id)
    link.onLive = () => this.goOn()
    link.onRefused = id => this.giveUp(id)
  }

  write(line: WrittenLine): void {
    writeDraft(placeOf(this.sessionId), line.text === '' && !line.sending ? null : line)
    this.onChange(line)
  }

  /** Answers whether it is on its way. */
  send(text: string): boolean {
    const sending = { requestId: newRequestId(), text, at: Date.now() }
    if (!this.link.typeLine(text, sending.requestId)) return false
    this.write({ text: '', sending })
    return true
  }

  /** The line is in its field again, before what was written since. */
  private giveUp(id?: string, returned = NOT_TYPED_MESSAGE): void {
    const { text, sending } = readLine(this.sessionId)
    if (!sending || (id !== undefined && id !== sending.requestId)) return
    this.write({ text: text === '' ? sending.text : `${sending.text} ${text}`, returned })
  }

  /** There is a connection again. */
  goOn(): void {
    const { sending } = readLine(this.sessionId)
    if (!sending) return
    if (Date.now() - sending.at < REMEMBERED_MS) this.link.askFor(sending.requestId)
    else this.giveUp(undefined, MAY_BE_TYPED_MESSAGE)
  }

  private typed(id: string): void {
    const { text, sending } = readLine(this.sessionId)
    if (id === sending?.requestId) this.write({ text })
  }
}
