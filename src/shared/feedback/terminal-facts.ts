import type { FeedbackTerminalContext, TerminalLogEvent } from './terminal-context'

/** The session that a report is about, and how that is known. */
export interface TerminalTarget {
  sessionId: string
  source: 'picked' | 'focused' | 'visible' | 'viewing'
}

interface LogLine {
  level: 'warn' | 'error' | 'log'
  message: string
  at: string
}

const EVENT_LEVELS: Readonly<Record<string, LogLine['level']>> = {
  'renderer-gone': 'error',
  'renderer-reload-stopped': 'error',
  'attach-timeout': 'error',
  exited: 'error',
  'scrollback-erased': 'warn',
  'renderer-reloaded': 'warn',
  reattached: 'warn',
}

/** The page's own lines, and what happened to the terminal and the application between them. */
export function withTerminalEvents(
  logs: readonly LogLine[],
  context: FeedbackTerminalContext | null,
): LogLine[] {
  const events = [
    ...(context?.appEvents ?? []).map(event => toLogEntry(event, 'app')),
    ...(context?.terminal?.events ?? []).map(event => toLogEntry(event, 'terminal')),
  ]
  return [...logs, ...events].sort((one, other) => (one.at < other.at ? -1 : one.at > other.at ? 1 : 0))
}

function toLogEntry({ kind, detail, count, at }: TerminalLogEvent, scope: string): LogLine {
  const message = `[${scope}] ${kind}${detail ? ` (${detail})` : ''}${count ? ` ×${count}` : ''}`
  const endedWell = kind === 'exited' && detail === 'exit code 0'
  return { level: endedWell ? 'log' : (EVENT_LEVELS[kind] ?? 'log'), message, at }
}

/** What a report says of the session's terminal. */
export function terminalExtra(
  target: TerminalTarget | null,
  context: FeedbackTerminalContext | null,
): { terminal?: object } {
  if (context?.terminal) {
    const { events: _, ...terminal } = context.terminal
    return { terminal: { ...terminal, source: target?.source ?? null } }
  }
  return target ? { terminal: { ...target, known: false } } : {}
}
