import type { Broadcast } from '../../../bridge/types'

const RESTORE_BLOCKED =
  'This terminal received input — resume was not typed. ' +
  'Use Connect in the session menu or type the resume command yourself.'

interface TypedInput {
  hasReceivedInput(id: string): boolean
  getPendingInput(id: string): { text: string; uncertain: boolean }
}

/** Answers whether a resume command may be typed: only where nobody has typed yet. Tells the windows when not. */
export function restoreGate(input: TypedInput, broadcast: Broadcast): (sessionId: string) => boolean {
  return sessionId => {
    const { text, uncertain } = input.getPendingInput(sessionId)
    if (!input.hasReceivedInput(sessionId) && text === '' && !uncertain) return true
    broadcast('sessionRestoreBlocked', { sessionId, message: RESTORE_BLOCKED })
    return false
  }
}
