import type { TerminalSession } from '../records/workspaces'

/** Marks a session as one for talking in, by its name. */
const TALK_SESSION_PREFIX = '대화:'

/** A role says what a session is for; without one its name may. */
export function isTalkSession(session: Pick<TerminalSession, 'name' | 'role'>): boolean {
  return session.role ? session.role === 'talk' : session.name.trim().startsWith(TALK_SESSION_PREFIX)
}
