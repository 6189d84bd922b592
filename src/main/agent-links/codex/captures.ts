import { sessionFolder } from '../../../shared/records/lists'
import { type RecordStore, storedEntry } from '../../records/store'
import type { ConversationLinks } from '../conversation-links'
import type { PendingAgents } from '../pending-agents'
import type { CodexSessionLocator } from './session-locator'

interface CodexCapturesDependencies {
  store: RecordStore
  links: Pick<ConversationLinks, 'folderElsewhere' | 'persistDetectedSession' | 'noteConversation'>
  locator: Pick<CodexSessionLocator, 'watch'>
  pending: Pick<PendingAgents, 'note'>
  shellPidOf(terminalId: string): number | undefined
}

/** Links the conversations of Codex starts. Until a person's first message there is none to link. */
export class CodexCaptures {
  /** Sessions in which a Codex runs that has no conversation yet. */
  readonly codexAwaitingFirstMessage = new Set<string>()
  /** The starts that wait for their conversation, by terminal. */
  private readonly starts = new Map<string, { baseCommand: string; stop: () => void }>()

  constructor(private readonly dependencies: CodexCapturesDependencies) {}

  /** A Codex was just started in this terminal, with this command. */
  readonly startCodexCapture = (terminalId: string, baseCommand: string): void => {
    const { store, links, locator, shellPidOf } = this.dependencies
    const found = storedEntry(store, terminalId)
    if (!found || found.session.remote) return
    this.stopCodexCapture(terminalId)

    const onFound = async (cliSessionId: string, runsIn: string) => {
      console.log(`[codex-session] ${terminalId} → ${cliSessionId}`)
      const folder = await links.folderElsewhere(terminalId, runsIn)
      links.persistDetectedSession({ terminalId, cliToolName: 'codex', cliSessionId, baseCommand, folder })
      this.ended(terminalId)
    }
    const stop = locator.watch(sessionFolder(found), Date.now(), onFound, {
      terminalId,
      shellPid: shellPidOf(terminalId),
      onGivenUp: () => this.ended(terminalId),
    })
    this.starts.set(terminalId, { baseCommand, stop })
    this.setCodexAwaitingFirstMessage(terminalId, true)
  }

  /** The Codex in a terminal shows this conversation, however it was started. `runs` is its command as it runs. */
  readonly noteCodexConversation = async (
    terminalId: string,
    cliSessionId: string,
    runs: string,
    folder: string | null,
    argv: string,
  ): Promise<void> => {
    const baseCommand = this.starts.get(terminalId)?.baseCommand ?? runs
    await this.dependencies.links.noteConversation(
      'codex',
      terminalId,
      cliSessionId,
      baseCommand,
      folder,
      argv,
    )
    this.stopCodexCapture(terminalId)
  }

  readonly stopCodexCapture = (sessionId: string): void => {
    this.starts.get(sessionId)?.stop()
    this.ended(sessionId)
  }

  private ended(sessionId: string): void {
    this.starts.delete(sessionId)
    this.setCodexAwaitingFirstMessage(sessionId, false)
  }

  private setCodexAwaitingFirstMessage(sessionId: string, waiting: boolean): void {
    const awaiting = this.codexAwaitingFirstMessage
    if (awaiting.has(sessionId) === waiting) return
    if (waiting) awaiting.add(sessionId)
    else awaiting.delete(sessionId)
    this.dependencies.pending.note('codex', awaiting)
  }
}
