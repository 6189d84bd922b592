/*
 * Sums up what sessions are doing, from their screens, their terminals and the activity of their
 * agents. Sessions are taken one after another, so the peeks come in the order of the ids. Each
 * screen is flushed before it is read.
 */
import type { SessionPeek } from '../../shared/session-peek'
import type { AgentActivity } from '../status/judge-agent'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'

/** A terminal that printed something so short a time ago is at work. */
const QUIET_MS = 1500

export interface PeekSources {
  screens: Pick<TerminalMirror, 'flush' | 'hasExited' | 'lastOutputAt' | 'summary'>
  hasTerminal(sessionId: string): boolean
  activity(sessionId: string): AgentActivity
}

/** Looks at sessions without marking them in any way. */
export async function peekSessions(
  sessionIds: readonly string[],
  sources: PeekSources,
): Promise<SessionPeek[]> {
  const peeks: SessionPeek[] = []
  for (const sessionId of sessionIds) {
    await sources.screens.flush(sessionId)
    // peek doesn't wait for anything, so no other code runs between its readings.
    peeks.push(peek(sessionId, sources))
  }
  return peeks
}

function peek(sessionId: string, { screens, hasTerminal, activity }: PeekSources): SessionPeek {
  const { state: does } = activity(sessionId)
  const { text: lastLine, isRecap: lastLineIsRecap } = screens.summary(sessionId)
  const lastOutputAt = screens.lastOutputAt(sessionId)
  // Output 1400 ms ago counts as busy, 1500 ms ago no longer does, unless the agent is working.
  const isBusy = Date.now() - lastOutputAt < QUIET_MS || does === 'working'
  const hasExited = screens.hasExited(sessionId)
  // Exited outranks the rest, and without a terminal even a working agent counts as starting.
  const state = hasExited ? 'exited' : hasTerminal(sessionId) ? (isBusy ? 'busy' : 'idle') : 'starting'
  return { sessionId, state, awaitingInput: does === 'waiting', lastLine, lastLineIsRecap, lastOutputAt }
}
