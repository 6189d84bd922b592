import { sessionFolder } from '../../shared/records/lists'
import { type RecordStore, storedWorkspaces } from '../records/store'

/** A transcript that wasn't there is not looked for again before this time, unless the agent has printed something. */
const API_ERROR_MISS_RETRY_MS = 30_000

interface LastTurnApiErrorsDependencies {
  store: RecordStore
  /** A conversation's transcript files in reading order. */
  locate(agent: 'claude', conversationId: string, folder: string): string[]
  /** The API error that ended the last turn in a transcript, if one did. */
  readError(file: string): string | null
  lastOutputAt(terminalId: string): number
  /** Null before it is known. */
  isShellInFront(terminalId: string): boolean | null
  now?(): number
}

/**
 * The API error that a session's Claude Code stopped at, while that Claude Code still runs. Asked for every
 * session each time that the dots are judged, so it answers from what it knows.
 */
export class LastTurnApiErrors {
  private links: Map<string, { conversationId: string; folder: string }> | null = null
  private readonly missingSince = new Map<string, number>()
  private readonly now: () => number

  constructor(private readonly dependencies: LastTurnApiErrorsDependencies) {
    this.now = dependencies.now ?? Date.now
    dependencies.store.on('changed', key => {
      if (key === 'workspaces') this.links = null
    })
  }

  readonly lastTurnApiError = (terminalId: string): string | null => {
    this.links ??= this.readLinks()
    const link = this.links.get(terminalId)
    if (!link) return null

    // A new conversation has none before its first message.
    const missingSince = this.missingSince.get(link.conversationId) ?? Number.NEGATIVE_INFINITY
    const isSilent = this.dependencies.lastOutputAt(terminalId) < missingSince
    if (isSilent && this.now() - missingSince < API_ERROR_MISS_RETRY_MS) return null
    const file = this.dependencies.locate('claude', link.conversationId, link.folder).at(-1)
    if (file === undefined) {
      this.missingSince.set(link.conversationId, this.now())
      return null
    }
    this.missingSince.delete(link.conversationId)

    const error = this.dependencies.readError(file)
    return error !== null && this.dependencies.isShellInFront(terminalId) === false ? error : null
  }

  private readLinks() {
    const links = new Map<string, { conversationId: string; folder: string }>()
    for (const workspace of storedWorkspaces(this.dependencies.store)) {
      for (const session of workspace.sessions) {
        if (session.cliToolName !== 'claude' || !session.cliSessionId) continue
        const folder = sessionFolder({ workspace, session })
        links.set(session.id, { conversationId: session.cliSessionId, folder })
      }
    }
    return links
  }
}
