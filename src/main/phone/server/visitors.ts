import type { IncomingMessage } from 'node:http'
import { networkInterfaces } from 'node:os'
import { Strangers } from '../../../platform/strangers'
import {
  type AccessQuestion,
  decidePhoneAccess,
  type FullAccess,
  type MatchedDevice,
  ownerKey,
  type PhoneAccess,
} from '../access/access'
import { isAmong, isLoopbackAddress } from '../access/addresses'
import { describeBrowser } from '../access/browser-words'
import { isFromOwnAccount } from '../access/connecting-account'
import { PhoneConnections } from '../access/connections'
import type { TailscaleStatus } from '../access/tailscale-status'
import type { PairingFrom, PhoneDevices } from '../devices/phone-devices'
import { header, readCookies } from './exchange'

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

  async pairingFrom(request: IncomingMessage): Promise<PairingFrom> {
    const { addresses } = await this.deps.tailscale.read()
    if (!(await this.isFromOwnAccount(request))) return 'another account'
    if (isDirect(request)) return 'here'
    // Every account may go the way through Tailscale.
    const isFromHere = isAmong(header(request, 'x-forwarded-for'), [...addresses, ...interfaceAddresses()])
    return isFromHere ? 'another account' : 'phone'
  }

  private isFromOwnAccount({ socket }: IncomingMessage): Promise<boolean> {
    return this.strangers.keepDuring(socket, isFromOwnAccount(socket))
  }

  private async prepareToJudge(request: IncomingMessage): Promise<() => PhoneAccess> {
    const { owner, addresses } = await this.deps.tailscale.read()
    const login = header(request, 'tailscale-user-login')
    const device = this.deviceOf(request)
    // Phones elsewhere don't wait for it.
    const isAsked = device ? device.isLocal === true : login !== null
    const isOwn = isAsked && (await this.isFromOwnAccount(request))
    const tailscaleLogin = isOwn ? login : null
    // Tailscale may have started only since we asked it.
    const ownAddresses = tailscaleLogin === null ? addresses : [...addresses, ...interfaceAddresses()]
    return () => {
      // Anybody may send a hundred cookies, so they are looked through once.
      const stillPaired = device && this.deps.devices.has(device.id) ? device : null
      return this.judge(request, { owner, ownAddresses, tailscaleLogin, device: stillPaired }, isOwn)
    }
  }

  private judge(
    request: IncomingMessage,
    known: Pick<AccessQuestion, 'owner' | 'ownAddresses' | 'tailscaleLogin' | 'device'>,
    isOwn: boolean,
  ): PhoneAccess {
    const { device } = known
    const access = decidePhoneAccess({
      enabled: this.deps.isOn(),
      loopback: isLoopbackAddress(request.socket.remoteAddress),
      funnel: isFromInternet(request),
      ...known,
      forwardedFor: header(request, 'x-forwarded-for'),
      device: device?.isLocal && !(isOwn && isDirect(request)) ? null : device,
    })
    if (access.level === 'full') this.strangers.letIn(request.socket)
    return access
  }

  private deviceOf({ headers }: IncomingMessage): MatchedDevice | null {
    for (const token of readCookies(headers.cookie, COOKIE)) {
      const device = this.deps.devices.match(token)
      if (device) return device
    }
    return null
  }

  private remember(request: IncomingMessage, access: FullAccess): void {
    const visit = {
      label: access.via === 'device' ? access.deviceLabel : access.login,
      kind: access.via === 'device' ? 'device' : 'owner',
      route: isDirect(request) ? 'local' : 'tailscale',
      browser: describeBrowser(header(request, 'user-agent')),
      role: access.role,
    } as const
    if (this.connections.seen(ownerKey(access), visit, Date.now())) this.deps.onChange()
  }
}

const interfaceAddresses = () =>
  Object.values(networkInterfaces()).flatMap(all => (all ?? []).map(({ address }) => address))

/** Nobody passed it on. */
const isDirect = (request: IncomingMessage) => header(request, 'x-forwarded-for') === null

/** Tailscale Funnel brings in the whole internet. */
export const isFromInternet = (request: IncomingMessage) =>
  header(request, 'tailscale-funnel-request') !== null
