/*
 * Keeps the list of paired phones and gives out the one-time code by which another joins.
 * startPairing makes the code, pair trades it for a token, and match later turns that token back
 * into the phone's id, label and role. Answers come from the list in memory, which is written to
 * the file as a whole after a change. The waiting code is never written, so it ends with the
 * process.
 */
import { createHash, randomBytes, randomInt } from 'node:crypto'
import { EventEmitter } from 'node:events'
import type { PairedPhone, PhonePairing, PhoneRole } from '../../../shared/phone/state'
import { cutText, trimName } from '../../../shared/text/clean-line'
import { isRecord } from '../../disk/json-record'
import { isSameSecret } from '../../same-secret'
import type { MatchedDevice } from '../access/access'
import { PrivateList } from '../private-list'

const PAIRING_CODE_TTL_MS = 10 * 60_000
const PAIRING_CODE_ATTEMPTS = 5
/**
 * Visits closer together than this don't rewrite the file, so the stored last visit can lag by a
 * minute.
 */
const LAST_SEEN_WRITE_MS = 60_000
const LABEL_MAX = 48
const MAX_DEVICES = 50
/**
 * The form that pair gives a token: 32 random bytes in hex.
 */
const TOKEN = /^[0-9a-f]{64}$/

interface PairedDevice extends MatchedDevice {
  /** The token itself is only on the phone. */
  tokenHash: string
  createdAt: number
  lastSeenAt: number | null
}

interface PendingPairing {
  code: string
  role: PhoneRole
  expires: number
  attempts: number
  /** Other accounts have their own, so that they can't use up the code before the person's phone has it. */
  othersAttempts: number
}

/** Who types a code: the person here, a phone, or whoever else has an account on this computer. */
export type PairingFrom = 'here' | 'phone' | 'another account'

/**
 * no_code means that this caller has nothing left to try; wrong_code is also the answer to the try
 * that used up the code.
 */
export type PairingResult = { token: string; device: MatchedDevice } | { error: 'no_code' | 'wrong_code' }

interface DeviceEvents {
  /** The list, a last visit or the pairing code. */
  changed: []
  /** Null: all of them. */
  revoked: [deviceId: string | null]
}

/** The paired phones, and the one code that pairs another. */
export class PhoneDevices extends EventEmitter<DeviceEvents> {
  private readonly file: PrivateList<PairedDevice>
  private devices: PairedDevice[]
  /**
   * An expired code can still stand here, so activePairing and pair both compare the time.
   */
  private pending: PendingPairing | undefined

  constructor(
    path: string,
    private readonly now: () => number = Date.now,
  ) {
    super()
    this.file = new PrivateList(path, 'devices', isDevice)
    this.devices = this.file.read()
  }

  list(): PairedPhone[] {
    return this.devices.map(({ id, label, role, createdAt, lastSeenAt }) => ({
      id,
      label,
      role,
      createdAt: new Date(createdAt).toISOString(),
      lastSeenAt: lastSeenAt === null ? null : new Date(lastSeenAt).toISOString(),
    }))
  }

  has(id: string): boolean {
    return this.devices.some(device => device.id === id)
  }

  activePairing(): PhonePairing | null {
    if (!this.pending || this.now() > this.pending.expires) return null
    const { code, role, expires } = this.pending
    return { code, role, expiresAt: new Date(expires).toISOString() }
  }

  /** A code that waits already stops working. */
  startPairing(role: PhoneRole): void {
    // randomInt leaves out its upper bound, so the number is 0 to 999999; padding makes 42 into
    // 000042.
    const code = String(randomInt(1_000_000)).padStart(6, '0')
    this.pending = { code, role, expires: this.now() + PAIRING_CODE_TTL_MS, attempts: 0, othersAttempts: 0 }
    this.emit('changed')
  }

  cancelPairing(): void {
    if (!this.pending) return
    this.pending = undefined
    this.emit('changed')
  }

  /**
   * Expiry is checked first, then the tries of another account, then the code itself. The returned
   * token can't be had again later, as the list holds just its hash.
   */
  pair(typed: unknown, label: unknown, from: PairingFrom = 'phone'): PairingResult {
    const { pending } = this
    if (!pending || this.now() > pending.expires) {
      this.pending = undefined
      return { error: 'no_code' }
    }
    const isOther = from === 'another account'
    if (isOther && pending.othersAttempts >= PAIRING_CODE_ATTEMPTS) return { error: 'no_code' }
    // Separators don't matter: 123-456 counts as 123456. Anything but a string is a wrong try.
    const code = typeof typed === 'string' ? typed.replace(/[^0-9]/g, '') : ''
    if (!isSameSecret(code, pending.code)) {
      // Five wrong tries from another account shut out that side alone; five from the others
      // cancel the code for everyone.
      if (isOther) pending.othersAttempts++
      else if (++pending.attempts >= PAIRING_CODE_ATTEMPTS) this.cancelPairing()
      return { error: 'wrong_code' }
    }
    this.pending = undefined
    const token = randomBytes(32).toString('hex')
    const device: PairedDevice = {
      id: randomBytes(8).toString('hex'),
      label: cleanLabel(label),
      role: pending.role,
      ...(from === 'here' && { isLocal: true }),
      tokenHash: hashOf(token),
      createdAt: this.now(),
      lastSeenAt: this.now(),
    }
    const all = [...this.devices, device]
    // New phones are added at the end, so the surplus is cut from the front: 51 phones lose one,
    // 50 or fewer lose none.
    const removed = all.splice(0, Math.max(0, all.length - MAX_DEVICES))
    this.devices = all
    // A failed write is just logged here: the phone works for now, but is unknown after a restart
    // unless a later save succeeds.
    this.save()
    this.emit('changed')
    // The list is already replaced, so a listener that asks has(id) gets false.
    for (const { id } of removed) this.emit('revoked', id)
    return { token, device: matched(device) }
  }

  /** The phone that has this token. */
  match(token: string | null): MatchedDevice | null {
    if (!token || !TOKEN.test(token)) return null
    const hash = hashOf(token)
    const device = this.devices.find(({ tokenHash }) => isSameSecret(tokenHash, hash))
    if (!device) return null
    // A visit exactly 60 seconds after the recorded one writes nothing; one millisecond later it
    // does.
    if (device.lastSeenAt === null || this.now() - device.lastSeenAt > LAST_SEEN_WRITE_MS) {
      device.lastSeenAt = this.now()
      this.save()
      this.emit('changed')
    }
    return matched(device)
  }

  /** Fails when the file can't be written: the phone would be back after the next start. */
  revoke(id: string): boolean {
    if (!this.has(id)) return false
    // If this throws, neither event goes out and the phone stays paired.
    this.keep(this.devices.filter(device => device.id !== id))
    this.emit('changed')
    this.emit('revoked', id)
    return true
  }

  revokeAll(): void {
    this.keep([])
    // Without this, a code given out earlier could still pair a phone after all were ended.
    this.pending = undefined
    this.emit('changed')
    this.emit('revoked', null)
  }

  /**
   * Writes first and replaces the list after, so a failure leaves the memory in step with what was
   * there before.
   */
  private keep(devices: PairedDevice[]): void {
    try {
      this.file.write(devices)
    } catch (error) {
      throw new Error(`Could not save the device list: ${(error as Error).message}`, { cause: error })
    }
    this.devices = devices
  }

  /**
   * Unlike keep, this runs after the list has changed and swallows the failure, so pairing and
   * matching go on without the disk.
   */
  private save(): void {
    try {
      this.file.write(this.devices)
    } catch (error) {
      console.error('[phone] could not save the device list:', error)
    }
  }
}

/**
 * Decides which rows from the file are taken as devices; the label's length isn't checked again.
 */
function isDevice(value: unknown): value is PairedDevice {
  if (!isRecord(value)) return false
  const { id, label, role, tokenHash, createdAt, lastSeenAt } = value
  return (
    [id, label, tokenHash].every(text => typeof text === 'string') &&
    (role === 'watch' || role === 'drive') &&
    isTime(createdAt) &&
    (lastSeenAt === null || isTime(lastSeenAt))
  )
}

/**
 * Infinity, or a number beyond the range of Date, gives an invalid date, on which toISOString in
 * list would throw.
 */
const isTime = (value: unknown) => typeof value === 'number' && !Number.isNaN(new Date(value).getTime())
/**
 * Callers get a new object without the token's hash and the times.
 */
const matched = ({ id, label, role, isLocal }: PairedDevice): MatchedDevice => ({
  id,
  label,
  role,
  ...(isLocal && { isLocal }),
})
const hashOf = (token: string) => createHash('sha256').update(token).digest('hex')

function cleanLabel(label: unknown): string {
  const text = typeof label === 'string' ? label : ''
  // Control characters become spaces before runs of them are joined, so a line break and a tab
  // between two words end as one space.
  const line = trimName(text.replace(/[\x00-\x1f\x7f]/g, ' ').replace(/\s+/g, ' '))
  return cutText(line || 'Phone', LABEL_MAX)
}
