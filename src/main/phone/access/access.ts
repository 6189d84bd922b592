import type { PhoneRefusalReason } from '../../../shared/phone/api'
import type { PhoneRole } from '../../../shared/phone/state'
import { isAmong, isTailnetAddress } from './addresses'

/** What a request may do, and why. Everything that is started under it carries it along. */
export type PhoneAccess = { level: 'none'; reason: PhoneRefusalReason } | FullAccess

export type FullAccess =
  | { level: 'full'; role: PhoneRole; via: 'device'; deviceId: string; deviceLabel: string }
  | { level: 'full'; role: 'drive'; via: 'tailscale'; login: string }

/** A paired phone as its cookie names it. */
export interface MatchedDevice {
  id: string
  label: string
  role: PhoneRole
  /** It was paired on this computer itself. Its browser brings the cookie to whoever serves pages here, on any port. */
  isLocal?: true
}

export interface AccessQuestion {
  enabled: boolean
  /** It came from this computer: Tailscale Serve passes on what phones ask. */
  loopback: boolean
  /** It came from the public internet. */
  funnel: boolean
  /** Who asks, as Tailscale says. */
  tailscaleLogin: string | null
  forwardedFor: string | null
  /** The login that this computer belongs to. */
  owner: string | null
  /** Of this computer, in Tailscale's network. */
  ownAddresses: readonly string[]
  device: MatchedDevice | null
}

export function decidePhoneAccess(question: AccessQuestion): PhoneAccess {
  const { enabled, loopback, funnel, forwardedFor, owner, ownAddresses, device } = question
  const refuse = (reason: PhoneRefusalReason): PhoneAccess => ({ level: 'none', reason })
  if (!enabled) return refuse('disabled')
  if (funnel) return refuse('funnel')
  if (!loopback) return refuse('not_local')
  if (device) {
    const { id, label, role } = device
    return { level: 'full', role, via: 'device', deviceId: id, deviceLabel: label }
  }
  const login = question.tailscaleLogin?.trim()
  const isOwner = login && owner && login.toLowerCase() === owner.toLowerCase()
  // Of all accounts on this computer, Tailscale says that they are its owner.
  const isFromHere = isAmong(forwardedFor, ownAddresses)
  if (isOwner && isTailnetAddress(forwardedFor) && !isFromHere) {
    return { level: 'full', role: 'drive', via: 'tailscale', login }
  }
  return refuse('pairing_required')
}

const DEVICE_OWNER = 'device:'

/** Names who acts. What a phone leaves behind carries it, so that it can be ended with the phone's access. */
export const ownerKey = (access: FullAccess): string =>
  access.via === 'device' ? deviceOwnerKey(access.deviceId) : `tailscale:${access.login}`

const deviceOwnerKey = (deviceId: string) => `${DEVICE_OWNER}${deviceId}`

/** Whether an owner key is that of a device; null means any. */
export const isDeviceOwner = (owner: string | undefined, deviceId: string | null): boolean =>
  deviceId === null ? owner?.startsWith(DEVICE_OWNER) === true : owner === deviceOwnerKey(deviceId)
