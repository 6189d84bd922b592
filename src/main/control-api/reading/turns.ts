/*
 * Reads the last turns of a session's agent conversation and shortens them to a size that agents
 * accept. A request is checked first, then the session is connected, the snapshot is read, and a
 * snapshot that reports a failure is turned into a refusal. Only then is the answer built and,
 * unless the full text was asked for, cut by fittingTurns to the room left beside the other
 * fields.
 */
import type { ConversationTurn } from '../../../shared/conversation/turns'
import { Refusal } from '../../refusal'
import type { AiMarks } from '../sessions/ai-marks'
import type { Descriptions } from '../sessions/descriptions'
import { fittingTurns } from './fitting-turns'

const TURNS_DEFAULT_LIMIT = 20
const TURNS_MAX_LIMIT = 200
/** Agents refuse answers that are much longer. */
const MOST_CHARACTERS = 40_000
/** Beside a long memo, which belongs to the session. */
const LEAST_CHARACTERS = 20_000

/** What is needed of a session's conversation, as the chat shows it. */
export interface ConversationReading {
  agent: string | null
  unavailable?: 'no-conversation' | 'not-found' | 'read-failed'
  turns: readonly ConversationTurn[]
  totalTurns: number
  truncated: boolean
  working: boolean
}

interface TurnsDependencies {
  aiControl: AiMarks
  descriptions: Descriptions
  /** Missing as long as nobody can read conversations. */
  conversationSnapshot?: ((sessionId: string, limit: number) => Promise<ConversationReading>) | undefined
}

export class Turns {
  constructor(private readonly deps: TurnsDependencies) {}

  /** The last turns of the session's conversation. */
  readonly readTurns = async (
    sessionId: string,
    {
      limit = TURNS_DEFAULT_LIMIT,
      full,
      client,
    }: { limit?: number | undefined; full?: boolean | undefined; client?: string } = {},
  ) => {
    const { aiControl, descriptions, conversationSnapshot } = this.deps
    if (!conversationSnapshot) {
      throw new Refusal('unavailable', 'Conversation reading is unavailable.')
    }
    // Checked before connect, so a request with a bad limit does not touch the session.
    if (!Number.isInteger(limit) || limit < 1) {
      throw new Refusal('bad_request', 'limit must be a whole number of at least 1.')
    }
    const { session } = aiControl.connect(sessionId, client)
    // A limit above the maximum is lowered without a refusal: 500 reads 200 turns.
    const read = await conversationSnapshot(sessionId, Math.min(limit, TURNS_MAX_LIMIT))
    refuseUnavailable(read)
    const answer = {
      session: descriptions.getSession(sessionId),
      agent: read.agent,
      conversationId: session.cliSessionId ?? '',
      total: read.totalTurns,
      truncated: read.truncated,
      working: read.working,
      turns: read.turns,
    }
    if (full) return answer
    // Measures the answer without its turns. If that takes 1,500 characters, 38,500 remain for the
    // turns. If a memo brings it to 30,000, only 10,000 would remain, so the turns get 20,000 and
    // the whole may exceed 40,000.
    const around = JSON.stringify({ ...answer, turns: [] }, null, 1).length
    const turns = fittingTurns(read.turns, Math.max(MOST_CHARACTERS - around, LEAST_CHARACTERS))
    // fittingTurns hands back the very same array when everything fits, so comparing references is
    // enough to see a cut, also one that only shortened texts of tools. The total still counts the
    // turns before cutting.
    return { ...answer, truncated: read.truncated || turns !== read.turns, turns }
  }
}

/**
 * Returns quietly when the snapshot can be used. A missing agent is tested first, so it is
 * answered as no conversation whatever else the snapshot reports.
 */
function refuseUnavailable({ agent, unavailable }: ConversationReading): void {
  if (agent === null || unavailable === 'no-conversation') {
    const message =
      'This session has no agent conversation to read (not a Claude/Codex/agy/opencode session, or none linked yet).'
    throw new Refusal('no_conversation', message)
  }
  if (unavailable === 'not-found') {
    const message = 'The agent has not written its conversation file yet — it appears with the first message.'
    throw new Refusal('conversation_not_found', message)
  }
  if (unavailable === 'read-failed') {
    throw new Refusal('read_failed', 'The conversation file could not be read.')
  }
}
