import { sessionFolder } from '../../shared/records/lists'
import { type RecordStore, storedWorkspaces } from '../records/store'

/** A transcript that wasn't there is not looked for again before this time. */
const API_ERROR_MISS_RETRY_MS = 30_000
const AGENT_IN_FRONT_TTL_MS = 3_000

interface LastTurnApiErrorsDependencies {
  store: RecordStore
  /** A conversation's transcript files in reading order. */
  locate(agent: 'claude', conversationId: string, folder: string): string[]
  /** The API error that ended the last turn in a transcript, if one did. */
  readError(file: string): string | null
  /** Null while the terminal's shell itself is in front. */
  foregroundProgram(terminalId: string): Promise<string | null>
  now?(): number
}

interface Front {
  /** Null until the first reading has come back. */
  isAgent: boolean | null
  readAt: number
  reading: boolean
}

/**
 * The API error that a session's Claude Code stopped at, while that Claude Code still runs. Asked for every
 * session once a second, so it answers from what it knows and reads the process table in the background.
 */
export class LastTurnApiErrors {
  private links: Map<string, { conversationId: string; folder: string }> | null = null
  private readonly missingSince = new Map<string, number>()
  private readonly fronts = new Map<string, Front>()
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

    const missingSince = this.missingSince.get(link.conversationId)
    if (missingSince !== undefined && this.now() - missingSince < API_ERROR_MISS_RETRY_MS) return null
    const file = this.dependencies.locate('claude', link.conversationId, link.folder).at(-1)
    if (file === undefined) {
      this.missingSince.set(link.conversationId, this.now())
      return null
    }
    this.missingSince.delete(link.conversationId)

    const error = this.dependencies.readError(file)
    if (error === null) {
      this.fronts.delete(terminalId)
      return null
    }
    return this.isAgentInFront(terminalId) ? error : null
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

  /** The last reading's answer; false before there is one. */
  private isAgentInFront(terminalId: string): boolean {
    const front = this.fronts.get(terminalId) ?? { isAgent: null, readAt: 0, reading: false }
    this.fronts.set(terminalId, front)
    const known = front.isAgent === true
    const isFresh = front.isAgent !== null && this.now() - front.readAt < AGENT_IN_FRONT_TTL_MS
    if (!isFresh && !front.reading) void this.readFront(terminalId, front)
    return known
  }

  private async readFront(terminalId: string, front: Front): Promise<void> {
    front.reading = true
    try {
      front.isAgent = (await this.dependencies.foregroundProgram(terminalId)) !== null
      front.readAt = this.now()
    } finally {
      front.reading = false
    }
  }
}
