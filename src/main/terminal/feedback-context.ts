/*
 * Gathers what a feedback report says about one terminal from the manager, the mirror and the
 * event log. An id passes two gates, its form and then whether one of these sources knows it,
 * before the mirror is flushed and described. App events are returned even when there is no
 * terminal to describe.
 */
import type { FeedbackTerminalContext, TerminalContext } from '../../shared/feedback/terminal-context'
import { type MaskOptions, maskSecretLines } from '../../shared/mask-secrets'
import type { TerminalEventLog } from './event-log'
import type { TerminalMirror } from './mirror/terminal-mirror'
import type { TerminalManager } from './terminal-manager'

const MAX_SESSION_ID_LENGTH = 128
const RECENT_LINES = 200

interface FeedbackContextSources {
  terminals: Pick<TerminalManager, 'hasTerminal'>
  mirror: TerminalMirror
  log: TerminalEventLog
  agentStatus(id: string): TerminalContext['agentStatus']
  mask: MaskOptions
}

/** Describes a session's terminal for a report, with its last lines masked. `sessionId` is outside input. */
export async function buildFeedbackTerminalContext(
  sessionId: unknown,
  sources: FeedbackContextSources,
): Promise<FeedbackTerminalContext> {
  const { terminals, mirror, log } = sources
  const appEvents = log.appEvents()
  if (!isSessionId(sessionId)) return { appEvents, terminal: null }
  // One source is enough: a terminal that has exited may be known only through its logged events.
  const leftATrace =
    mirror.has(sessionId) || terminals.hasTerminal(sessionId) || log.events(sessionId).length > 0
  if (!leftATrace) return { appEvents, terminal: null }

  // The description reads the mirror synchronously, so output still being processed has to land
  // first, or the report would lack the latest lines.
  await mirror.flush(sessionId)
  return { appEvents, terminal: describeTerminal(sessionId, sources) }
}

function describeTerminal(id: string, sources: FeedbackContextSources): TerminalContext {
  const { terminals, mirror, log } = sources
  const recent = maskSecretLines(mirror.logicalTail(id, RECENT_LINES), sources.mask)
  // Zero means that no output was seen, and becomes null below instead of a date in 1970.
  const lastOutputAt = mirror.lastOutputAt(id)
  const eraseStats = mirror.eraseStatsSummary(id)
  return {
    sessionId: id,
    running: terminals.hasTerminal(id) && !mirror.hasExited(id),
    size: mirror.size(id) ?? null,
    historyLines: mirror.lineCount(id),
    lastOutputAt: lastOutputAt === 0 ? null : new Date(lastOutputAt).toISOString(),
    screen: screenWord(mirror, id),
    agentStatus: sources.agentStatus(id),
    events: log.events(id),
    recentLines: recent.lines,
    maskedCount: recent.masked,
    ...(eraseStats && { eraseStats }),
  }
}

function screenWord(mirror: TerminalMirror, id: string): TerminalContext['screen'] {
  // Waiting for input wins when the screen shows both signs.
  if (mirror.showsAwaitingInput(id)) return 'awaiting-input'
  return mirror.showsBusy(id) ? 'busy' : 'idle'
}

function isSessionId(value: unknown): value is string {
  return typeof value === 'string' && value.length > 0 && value.length <= MAX_SESSION_ID_LENGTH
}
