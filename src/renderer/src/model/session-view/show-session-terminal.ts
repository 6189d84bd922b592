import { focusSessionNow } from './input-focus'
import { setSessionPeek } from './session-peeks'
import { setSessionViewMode } from './view-modes'

const TERMINAL_FOCUS_DELAY_MS = 50

/** Turns a session to its terminal, perhaps for a command that was typed there. */
export function showSessionTerminal(sessionId: string, command?: string): void {
  setSessionViewMode(sessionId, 'terminal')
  if (command) setSessionPeek(sessionId, command)
  setTimeout(() => focusSessionNow(sessionId), TERMINAL_FOCUS_DELAY_MS)
}
