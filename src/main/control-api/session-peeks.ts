import type { AgentStatusUpdate } from '../../shared/agent-status'
import type { SessionPeek } from '../../shared/session-peek'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'

/** A terminal that printed something so short a time ago is at work. */
const QUIET_MS = 1500

export interface PeekSources {
  screens: Pick<TerminalMirror, 'flush' | 'hasExited' | 'lastOutputAt' | 'screenStatus' | 'summary'>
  hasTerminal(sessionId: string): boolean
  /** What the agent's hooks told last. */
  told(sessionId: string): AgentStatusUpdate | null
}

/** Looks at sessions without marking them in any way. */
export async function peekSessions(
  sessionIds: readonly string[],
  sources: PeekSources,
): Promise<SessionPeek[]> {
  const peeks: SessionPeek[] = []
  for (const sessionId of sessionIds) {
    await sources.screens.flush(sessionId)
    peeks.push(peek(sessionId, sources))
  }
  return peeks
}

function peek(sessionId: string, { screens, hasTerminal, told }: PeekSources): SessionPeek {
  const { busy, question } = screens.screenStatus(sessionId)
  const { text: lastLine, isRecap: lastLineIsRecap } = screens.summary(sessionId)
  const lastOutputAt = screens.lastOutputAt(sessionId)
  const update = told(sessionId)
  const hook = update?.source === 'hook' ? update : null
  const isBusy = Date.now() - lastOutputAt < QUIET_MS || busy || hook?.status === 'running'
  const hasExited = screens.hasExited(sessionId)
  const state = hasExited ? 'exited' : hasTerminal(sessionId) ? (isBusy ? 'busy' : 'idle') : 'starting'
  const awaitingInput = !hasExited && (question !== null || hook?.awaitingInput === true)
  return { sessionId, state, awaitingInput, lastLine, lastLineIsRecap, lastOutputAt }
}
