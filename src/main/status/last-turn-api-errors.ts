import type { LinkedConversations } from './linked-conversations'

/** A transcript that wasn't there is not looked for again before this time, unless the agent has printed something. */
const API_ERROR_MISS_RETRY_MS = 30_000

interface LastTurnApiErrorsDependencies {
  conversations: Pick<LinkedConversations, 'of'>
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
  private readonly missingSince = new Map<string, number>()
  private readonly now: () => number

  constructor(private readonly dependencies: LastTurnApiErrorsDependencies) {
    this.now = dependencies.now ?? Date.now
  }

  readonly lastTurnApiError = (terminalId: string): string | null => {
    const link = this.dependencies.conversations.of(terminalId, 'claude')
    if (!link) return null

    // A new conversation has none before its first message.
    const missingSince = this.missingSince.get(link.id) ?? Number.NEGATIVE_INFINITY
    const isSilent = this.dependencies.lastOutputAt(terminalId) < missingSince
    if (isSilent && this.now() - missingSince < API_ERROR_MISS_RETRY_MS) return null
    const file = this.dependencies.locate('claude', link.id, link.folder).at(-1)
    if (file === undefined) {
      this.missingSince.set(link.id, this.now())
      return null
    }
    this.missingSince.delete(link.id)

    const error = this.dependencies.readError(file)
    return error !== null && this.dependencies.isShellInFront(terminalId) === false ? error : null
  }
}
