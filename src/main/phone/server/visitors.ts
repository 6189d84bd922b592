import type { IncomingMessage } from 'node:http'
import { decidePhoneAccess, type FullAccess, ownerKey, type PhoneAccess } from '../access/access'
import { isLoopbackAddress } from '../access/addresses'
import { describeBrowser } from '../access/browser-words'
import { mayBeTailscale } from '../access/connecting-account'
import { PhoneConnections } from '../access/connections'
import type { TailscaleStatus } from '../access/tailscale-status'
import type { PhoneDevices } from '../devices/phone-devices'
import { header, readCookie } from './exchange'

export const COOKIE = 'orvane_phone'
const CONNECTED_WINDOW_MS = 60_000

interface VisitorDependencies {
  devices: PhoneDevices
  tailscale: TailscaleStatus
  /** The server is on and listens. */
  isOn(): boolean
  /** Somebody has come, gone, or opened something. */
  onChange(): void
}

/** Tells who asks and what they may do, and remembers who is there. */
export class Visitors {
  readonly connections = new PhoneConnections(CONNECTED_WINDOW_MS)

  constructor(private readonly deps: VisitorDependencies) {}

  isOn(): boolean {
    return this.deps.isOn()
  }

  /**
   * Waits for what a decision needs. The decision itself is made at once when the answer is called, so that a phone can't be
   * disconnected between it and what it allows.
   */
  async prepare(request: IncomingMessage): Promise<() => PhoneAccess> {
    const { owner } = await this.deps.tailscale.read()
    const login = header(request, 'tailscale-user-login')
    const tailscaleLogin = login && (await mayBeTailscale(request.socket)) ? login : null
    return () => this.decide(request, owner, tailscaleLogin)
  }

  /** To be asked again after each wait, before anything is done or answered. */
  stillAllowed(access: FullAccess): boolean {
    const { devices, isOn } = this.deps
    return isOn() && (access.via === 'tailscale' || devices.has(access.deviceId))
  }

  private decide(request: IncomingMessage, owner: string | null, tailscaleLogin: string | null): PhoneAccess {
    const { devices, isOn, onChange } = this.deps
    const forwardedFor = header(request, 'x-forwarded-for')
    const access = decidePhoneAccess({
      enabled: isOn(),
      loopback: isLoopbackAddress(request.socket.remoteAddress),
      funnel: isFromInternet(request),
      tailscaleLogin,
      forwardedFor,
      owner,
      device: devices.match(readCookie(request.headers.cookie, COOKIE)),
    })
    if (access.level === 'none') return access
    const visit = {
      label: access.via === 'device' ? access.deviceLabel : access.login,
      kind: access.via === 'device' ? 'device' : 'owner',
      route: forwardedFor === null ? 'local' : 'tailscale',
      browser: describeBrowser(header(request, 'user-agent')),
      role: access.role,
    } as const
    if (this.connections.seen(ownerKey(access), visit, Date.now())) onChange()
    return access
  }
}

/** Tailscale Funnel brings in the whole internet. */
export const isFromInternet = (request: IncomingMessage) =>
  header(request, 'tailscale-funnel-request') !== null
