import type { SessionEntry } from '../../../shared/records/lists'
import type { SessionRecords } from '../../records/session-records'
import { Refusal } from '../../refusal'
import type { TerminalMirror } from '../../terminal/mirror/terminal-mirror'

/** Marks the sessions in which somebody else than the person works, so that the person sees which ones. */
export class AiMarks {
  constructor(
    private readonly records: SessionRecords,
    private readonly mirror: Pick<TerminalMirror, 'attach'>,
  ) {}

  /** Everything that works in a session begins with this. The first client keeps the mark. */
  connect(sessionId: string, client = ''): SessionEntry {
    const entry = this.records.requireSession(sessionId)
    this.mirror.attach(sessionId)
    if (entry.session.aiControl) return entry
    return this.records.changeSession(sessionId, session => {
      session.aiControl = { client: client || 'api', since: Date.now() }
    })
  }

  /** The person takes a session back; answers whether it was marked. */
  clearAiControl(sessionId: string): boolean {
    if (!this.records.findSession(sessionId)?.session.aiControl) return false
    this.records.changeSession(sessionId, session => delete session.aiControl)
    return true
  }

  /** Hands a session to the person. It keeps running. */
  releaseSession(sessionId: string): void {
    this.records.requireSession(sessionId)
    this.clearAiControl(sessionId)
  }
}

/** For whoever waited in a session meanwhile. */
export function disconnected(): Refusal {
  const message =
    'This session was handed to the user while you were waiting. Stop working in it unless the user asks you to continue.'
  return new Refusal('disconnected', message)
}
