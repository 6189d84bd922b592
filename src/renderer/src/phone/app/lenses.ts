import { readStorage, writeStorage } from '../../ui/local-storage'
import type { SessionView } from './navigation'

const STORAGE_KEY = 'phone-session-lens'

function readLenses(): Record<string, unknown> {
  try {
    return JSON.parse(readStorage(STORAGE_KEY) ?? '{}') ?? {}
  } catch {
    return {}
  }
}

/** How each session was seen last: as its chat, unless the person chose the terminal. */
export const lensOf = (sessionId: string): SessionView =>
  readLenses()[sessionId] === 'terminal' ? 'terminal' : 'chat'

export const rememberLens = (sessionId: string, view: SessionView) =>
  writeStorage(STORAGE_KEY, JSON.stringify({ ...readLenses(), [sessionId]: view }))
