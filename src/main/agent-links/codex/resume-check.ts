/*
 * Watches a terminal after a Codex resume was typed, looking every 100 ms for up to 4 seconds, and
 * links the conversation once a Codex with that id in its arguments is in front. `checks` holds
 * one mark for each terminal, and a check whose mark was replaced returns without linking.
 * Failures are logged and not passed on to the caller.
 */
import { isSameId } from '../../../shared/conversation-ids'
import { codexResumeFromArgv } from '../../agent-programs/codex/arguments'
import { type RecordStore, storedSession } from '../../records/store'

const CHECK_TIMEOUT_MS = 4000
const CHECK_INTERVAL_MS = 100

export interface CodexResumeCheckDependencies {
  store: RecordStore
  foregroundAgent(terminalId: string): Promise<{ kind: string; argv?: string | null }>
  connect(
    sessionId: string,
    conversation: { agent: 'codex'; id: string; force: true },
    hooks: { baseCommand: string },
  ): Promise<unknown>
}

/** Links the conversation of a typed Codex resume, once the Codex that resumes it is seen running. */
export class CodexResumeCheck {
  /** The latest check of each terminal; an earlier one gives way. */
  private readonly checks = new Map<string, symbol>()

  constructor(private readonly dependencies: CodexResumeCheckDependencies) {}

  readonly check = async (terminalId: string, id: string, baseCommand: string): Promise<void> => {
    // Each symbol is unique, even for an equal id, so typing the same resume twice still retires
    // the first check.
    const check = Symbol(id)
    this.checks.set(terminalId, check)
    const isLatest = () => this.checks.get(terminalId) === check
    try {
      const deadline = Date.now() + CHECK_TIMEOUT_MS
      while (Date.now() < deadline) {
        const front = await this.dependencies.foregroundAgent(terminalId)
        // A shell in front doesn't end the check, as the Codex may still be starting.
        if (!isLatest() || front.kind === 'claude' || front.kind === 'none') return
        if (front.kind === 'codex' && isSameId(codexResumeFromArgv(front.argv ?? ''), id)) {
          if (this.isLinked(terminalId, id)) return
          await this.dependencies.connect(terminalId, { agent: 'codex', id, force: true }, { baseCommand })
          return
        }
        await new Promise(resolve => setTimeout(resolve, CHECK_INTERVAL_MS))
        if (!isLatest()) return
      }
    } catch (error) {
      const { code } = error as { code?: unknown }
      console.error('[codex-session] resume was not linked:', code ?? error)
    } finally {
      // An earlier check must leave the entry alone, or the newer one would no longer count as the
      // latest and would stop.
      if (isLatest()) this.checks.delete(terminalId)
    }
  }

  private isLinked(sessionId: string, id: string): boolean {
    const session = storedSession(this.dependencies.store, sessionId)
    return session?.cliToolName === 'codex' && isSameId(session.cliSessionId, id)
  }
}
