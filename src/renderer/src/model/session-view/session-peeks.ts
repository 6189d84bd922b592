import { create } from 'zustand'

/** The command that a session's terminal was last opened for, by the session's id. */
const usePeeks = create<Record<string, string | undefined>>(() => ({}))

/** Null forgets the command. */
export function setSessionPeek(sessionId: string, command: string | null): void {
  const peek = command ?? undefined
  if (usePeeks.getState()[sessionId] !== peek) usePeeks.setState({ [sessionId]: peek })
}

export function useSessionPeek(sessionId: string | null): string | null {
  return usePeeks(peeks => (sessionId && peeks[sessionId]) || null)
}
