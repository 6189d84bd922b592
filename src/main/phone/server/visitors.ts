import type { IncomingMessage } from 'node:http'
import { Strangers } from '../../../platform/strangers'
import {
  type AccessQuestion,
  decidePhoneAccess,
  type FullAccess,
  type MatchedDevice,
  ownerKey,
  type PhoneAccess,
} from '../access/access'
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
  readonly strangers = new Strangers()

  constructor(private readonly deps: VisitorDependencies) {}

  isOn(): boolean {
    return this.deps.isOn()
  }

  /**
   * Waits for what a decision needs. The decision itself is made at once when the answer is called, so that a phone can't be
   * disconnected between it and what it allows.
   */
  async prepare(request: IncomingMessage): Promise<() => PhoneAccess> {
    const decide = await this.prepareToJudge(request)
    return () => {
      const access = decide()
      if (access.level === 'full') this.remember(request, access)
      return access
    }
  }

  /** Keeps the connection of who may come in, also for what everybody gets. */
  async recognise(request: IncomingMessage): Promise<void> {
    const decide = await this.prepareToJudge(request)
    decide()
  }

  /** To be asked again after each wait, before anything is done or answered. */
  stillAllowed(access: FullAccess): boolean {
    const { devices, isOn } = this.deps
    return isOn() && (access.via === 'tailscale' || devices.has(access.deviceId))
  }

  private async prepareToJudge(request: IncomingMessage): Promise<() => PhoneAccess> {
    const { owner, addresses: ownAddresses } = await this.deps.tailscale.read()
    const login = header(request, 'tailscale-user-login')
    // A paired phone doesn't wait for it.
    const isAsked = login !== null && !this.deviceOf(request)
    const { socket } = request
    const counts = isAsked && (await this.strangers.keepDuring(socket, mayBeTailscale(socket)))
    const tailscaleLogin = counts ? login : null
    return () => this.judge(request, { owner, ownAddresses, tailscaleLogin })
  }

  private judge(
    request: IncomingMessage,
    ofTailscale: Pick<AccessQuestion, 'owner' | 'ownAddresses' | 'tailscaleLogin'>,
  ): PhoneAccess {
    const access = decidePhoneAccess({
      enabled: this.deps.isOn(),
      loopback: isLoopbackAddress(request.socket.remoteAddress),
      funnel: isFromInternet(request),
      ...ofTailscale,
      forwardedFor: header(request, 'x-forwarded-for'),
      device: this.deviceOf(request),
    })
    if (access.level === 'full') this.strangers.letIn(request.socket)
    return access
  }

  private deviceOf({ headers }: IncomingMessage): MatchedDevice | null {
    return this.deps.devices.match(readCookie(headers.cookie, COOKIE))
  }

  private remember(request: IncomingMessage, access: FullAccess): void {
    const visit = {
      label: access.via === 'device' ? access.deviceLabel : access.login,
      kind: access.via === 'device' ? 'device' : 'owner',
      route: header(request, 'x-forwarded-for') === null ? 'local' : 'tailscale',
      browser: describeBrowser(header(request, 'user-agent')),
      role: access.role,
    } as const
    if (this.connections.seen(ownerKey(access), visit, Date.now())) this.deps.onChange()
  }
}

/** Tailscale Funnel brings in the whole internet. */
export const isFromInternet = (request: IncomingMessage) =>
  header(request, 'tailscale-funnel-request') !== null
