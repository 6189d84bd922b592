import { create } from 'zustand'
import type { TerminalSession } from '../../../../shared/records/workspaces'
import { readStorage, writeStorage } from '../../ui/local-storage'
import { setSessionPeek } from './session-peeks'

export type SessionViewMode = 'terminal' | 'chat'

const STORAGE_KEY = 'session-view-modes'

/** The sessions shown as chats; all others show their terminals. */
const useChatSessions = create<Readonly<Record<string, 'chat'>>>(() =>
  readViewModes(readStorage(STORAGE_KEY)),
)

/** Takes the sessions stored as chats and drops whatever else the text holds. */
export function readViewModes(text: string | null): Record<string, 'chat'> {
  let stored: unknown
  try {
    stored = JSON.parse(text ?? '{}')
  } catch {
    return {}
  }
  if (typeof stored !== 'object' || stored === null || Array.isArray(stored)) return {}
  return Object.fromEntries(
    Object.entries(stored).filter((entry): entry is [string, 'chat'] => entry[1] === 'chat'),
  )
}

const modeIn = (chats: Readonly<Record<string, 'chat'>>, sessionId: string): SessionViewMode =>
  Object.hasOwn(chats, sessionId) ? 'chat' : 'terminal'

export function getSessionViewMode(sessionId: string): SessionViewMode {
  return modeIn(useChatSessions.getState(), sessionId)
}

export function useSessionViewMode(sessionId: string | null): SessionViewMode {
  return useChatSessions(chats => (sessionId ? modeIn(chats, sessionId) : 'terminal'))
}

export function setSessionViewMode(sessionId: string, mode: SessionViewMode): void {
  if (mode === 'chat') setSessionPeek(sessionId, null)
  if (getSessionViewMode(sessionId) === mode) return
  const change = ({ [sessionId]: _, ...others }: Readonly<Record<string, 'chat'>>): Record<string, 'chat'> =>
    mode === 'chat' ? { ...others, [sessionId]: 'chat' } : others
  // The other window keeps its choices in the same place.
  writeStorage(STORAGE_KEY, JSON.stringify(change(readViewModes(readStorage(STORAGE_KEY)))))
  useChatSessions.setState(change, true)
}

const openedInChat = new Set<string>()

/** Shows new sessions that ask for it as chats, each once. Answers their ids. */
export function applyOpenInChat(sessions: readonly TerminalSession[]): string[] {
  const ids = sessions
    .filter(session => session.openInChat && !openedInChat.has(session.id))
    .map(session => session.id)
  for (const id of ids) {
    openedInChat.add(id)
    setSessionViewMode(id, 'chat')
  }
  return ids
}
