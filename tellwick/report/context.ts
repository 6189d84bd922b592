import type { DiagnosticsSnapshot } from '../diagnostics/collector'
import type { KitStorage } from '../storage'
import { uuidv4 } from './uuid'

/** Where and when a report was written, by whom, and what the page did just before. */
export interface ReportContext {
  app: string
  url: string | null
  /** Of this visit. */
  sessionId: string
  user: ContextUser | null
  timezone: string | null
  clientTimestamp: string
  web: WebContext
  diagnostics: DiagnosticsSnapshot | null
  /** What the host adds. */
  extra: Record<string, unknown>
}

export interface ContextUser {
  id: string
  isGuest: boolean
}

export interface WebContext {
  viewport: { width: number; height: number; devicePixelRatio: number }
  userAgent: string
}

export interface ContextOptions {
  app: string
  sessionId: string
  storage: KitStorage
  /** Pages have addresses that mean nothing to the reader of a report; the host knows a better one. */
  url: string
  diagnostics: DiagnosticsSnapshot | null
  extra?: Record<string, unknown>
}

const GUEST_KEY = 'tellwick:guest-id'

export async function buildContext(options: ContextOptions): Promise<ReportContext> {
  const { app, sessionId, storage, url, diagnostics, extra = {} } = options
  return {
    app,
    url: url || null,
    sessionId,
    user: await guestUser(storage),
    timezone: Intl.DateTimeFormat().resolvedOptions().timeZone || null,
    clientTimestamp: new Date().toISOString(),
    web: {
      viewport: { width: innerWidth, height: innerHeight, devicePixelRatio },
      userAgent: navigator.userAgent,
    },
    diagnostics,
    extra,
  }
}

/** Nobody signs in, but reports of one person can be told from others. Null where nothing can be stored. */
async function guestUser(storage: KitStorage): Promise<ContextUser | null> {
  try {
    return { id: await getOrCreateGuestId(storage), isGuest: true }
  } catch {
    return null
  }
}

async function getOrCreateGuestId(storage: KitStorage): Promise<string> {
  const stored = await storage.get(GUEST_KEY)
  if (stored) return stored
  const id = `guest_${uuidv4()}`
  await storage.set(GUEST_KEY, id)
  return id
}
