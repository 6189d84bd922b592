import type { WindowRequests } from '../../bridge/types'

export interface Phone {
  server: { stop(): Promise<void> }
  start(): Promise<void>
  forgetSession(sessionId: string): void
}

/** Serves paired phones. None can be paired yet, and nothing listens. */
export function setupPhone(requests: WindowRequests): Phone {
  requests.handle('getPhoneState', () => ({ running: false, connected: 0, tailscale: { stopped: false } }))
  return {
    server: { stop: async () => {} },
    start: async () => {},
    forgetSession: () => {},
  }
}
