/*
 * Answers the window's question about the phone server with a fixed state and hands back a Phone
 * whose functions do nothing, so callers can start, stop and forget sessions without asking
 * whether phones are served.
 */
import type { WindowRequests } from '../../bridge/types'
import { DEFAULT_PHONE } from '../../shared/records/settings'

export interface Phone {
  server: { stop(): Promise<void> }
  start(): Promise<void>
  forgetSession(sessionId: string): void
}

/** Serves paired phones. None can be paired yet, and nothing listens. */
export function setupPhone(requests: WindowRequests): Phone {
  // The command is built from the default port, not from a stored setting.
  requests.handle('getPhoneState', () => ({
    running: false,
    port: null,
    localUrl: null,
    tailscale: { found: false, owner: null, dnsName: null, stopped: false },
    phoneUrl: null,
    serveCommand: `tailscale serve --bg --https=443 http://127.0.0.1:${DEFAULT_PHONE.port}`,
    serveOffCommand: 'tailscale serve --https=443 off',
    devices: [],
    pairing: null,
    connected: 0,
    connections: [],
    pushDevices: 0,
  }))
  return {
    server: { stop: async () => {} },
    start: async () => {},
    forgetSession: () => {},
  }
}
