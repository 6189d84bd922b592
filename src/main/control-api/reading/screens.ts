import { setTimeout as sleep } from 'node:timers/promises'
import type { SessionRecords } from '../../records/session-records'
import type { TerminalMirror } from '../../terminal/mirror/terminal-mirror'
import { type AiMarks, disconnected } from '../sessions/ai-marks'
import type { Descriptions, SessionDescription } from '../sessions/descriptions'
import { DEFAULT_QUIET_MS, type SessionStates } from '../sessions/session-states'

const DEFAULT_OUTPUT_LINES = 60
const MAX_OUTPUT_LINES = 2000

const DEFAULT_WAIT_MS = 120_000
const MAX_WAIT_MS = 10 * 60_000
const MIN_QUIET_MS = 200
const WAIT_POLL_MS = 200
/** So much longer than it should be between two looks: the computer slept. */
const SLEEP_GAP_MS = 5000

interface ReadInput {
  lines?: number | undefined
  client?: string | undefined
}

interface WaitInput extends ReadInput {
  timeoutMs?: number | undefined
  quietMs?: number | undefined
  /** The caller went away. */
  signal?: AbortSignal | undefined
}

export interface SessionOutput {
  session: SessionDescription
  mode: 'screen' | 'tail'
  cols: number | null
  rows: number | null
  lines: string[]
  /** What the agent offers as the next prompt. */
  suggestion: string | null
}

interface ScreensDependencies {
  records: SessionRecords
  aiControl: AiMarks
  descriptions: Descriptions
  states: SessionStates
  mirror: TerminalMirror
}

/** Reads the screens of sessions, also once their programs have come to rest. */
export class Screens {
  constructor(private readonly deps: ScreensDependencies) {}

  readonly readOutput = async (
    sessionId: string,
    { mode = 'screen', lines, client }: ReadInput & { mode?: SessionOutput['mode'] | undefined } = {},
  ): Promise<SessionOutput> => {
    const { aiControl, descriptions, mirror } = this.deps
    aiControl.connect(sessionId, client)
    await mirror.flush(sessionId)
    const count = within(lines || undefined, DEFAULT_OUTPUT_LINES, 1, MAX_OUTPUT_LINES)
    const { cols = null, rows = null } = mirror.size(sessionId) ?? {}
    const box = mirror.inputBox(sessionId)
    return {
      session: descriptions.getSession(sessionId),
      mode,
      cols,
      rows,
      lines: mode === 'tail' ? mirror.tail(sessionId, count) : mirror.screen(sessionId).slice(-count),
      suggestion: (box?.typed === '' && box.suggestion) || null,
    }
  }

  /** Answers the screen once nothing was printed for the quiet time and no agent is at work, or the time is up. */
  readonly waitForIdle = async (sessionId: string, input: WaitInput = {}) => {
    const { records, aiControl, states, mirror } = this.deps
    aiControl.connect(sessionId, input.client)
    const timeout = within(input.timeoutMs, DEFAULT_WAIT_MS, 0, MAX_WAIT_MS)
    const quiet = within(input.quietMs, DEFAULT_QUIET_MS, MIN_QUIET_MS, Number.POSITIVE_INFINITY)
    const begunAt = Date.now()
    // Of the time before, or while the computer slept, nobody knows how quiet it would have been.
    let watchedSince = begunAt
    let lookedAt = begunAt
    let sleptMs = 0
    let timedOut = false
    for (;;) {
      await mirror.flush(sessionId)
      const excess = Date.now() - lookedAt - WAIT_POLL_MS
      lookedAt = Date.now()
      if (excess >= SLEEP_GAP_MS) {
        sleptMs += excess
        watchedSince = lookedAt
      }
      const { state } = states.read(sessionId, quiet)
      const isAtRest = state === 'idle' && Date.now() - watchedSince >= quiet
      if (state === 'exited' || isAtRest || input.signal?.aborted) break
      timedOut = Date.now() - begunAt - sleptMs >= timeout
      if (timedOut) break

      await sleep(WAIT_POLL_MS)
      if (!records.requireSession(sessionId).session.aiControl) throw disconnected()
    }
    const output = await this.readOutput(sessionId, input)
    return { ...output, timedOut, waitedMs: Date.now() - begunAt, sleptMs }
  }
}

/** A whole number within the bounds; anything that is no number stands for the usual one. */
function within(value: number | undefined, usual: number, least: number, most: number): number {
  const known = value !== undefined && Number.isFinite(value) ? value : usual
  return Math.min(Math.max(Math.trunc(known), least), most)
}
