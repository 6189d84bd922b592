/*
 * Runs PhoneDevices against a real file in a temporary folder, with a clock that the tests move by
 * hand. Calling open() again stands for a restart, since the new instance knows only what the file
 * holds. Pairing, matching, revoking and the handling of a damaged list are checked through
 * returned values, emitted events and the bytes on disk.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { PhoneDevices } from './phone-devices'

const MINUTE = 60_000
let folder: string
let file: string
/**
 * The instances read this variable through a closure, so adding to it moves the time of those
 * already open.
 */
let now: number

beforeEach(() => {
  const parent = mkdtempSync(join(tmpdir(), 'devices-'))
  // Only the parent exists at this point: the first save has to create this folder, with the modes
  // checked below.
  folder = join(parent, 'phone')
  file = join(folder, 'devices.json')
  now = Date.parse('2026-03-01')
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Vitest runs a function returned from beforeEach as the cleanup of that test.
  return () => rmSync(parent, { recursive: true, force: true })
})

const open = () => new PhoneDevices(file, () => now)

/**
 * Throws on a refusal, which also narrows the result to the token and the device.
 */
function pairOne(devices: PhoneDevices, label: unknown = 'Phone', role: 'watch' | 'drive' = 'drive') {
  devices.startPairing(role)
  const paired = devices.pair(devices.activePairing()!.code, label)
  if ('error' in paired) throw new Error(paired.error)
  return paired
}

test('a code pairs one phone, which is known by its token after a restart too', () => {
  const devices = open()
  devices.startPairing('watch')
  const { code, expiresAt } = devices.activePairing()!
  expect([code, Date.parse(expiresAt) - now]).toEqual([expect.stringMatching(/^\d{6}$/), 10 * MINUTE])
  // For the code 123456 this is " 123-456 ". Cutting the last two characters leaves five digits, a
  // wrong code that costs one try; the full text still pairs afterwards.
  const spaced = ` ${code.slice(0, 3)}-${code.slice(3)} `
  expect(devices.pair(spaced.slice(0, -2), 'x')).toEqual({ error: 'wrong_code' })
  const paired = devices.pair(spaced, ' Ada’s\n\tphone ')
  if ('error' in paired) throw new Error(paired.error)
  expect(paired.device).toEqual({
    id: expect.stringMatching(/^[0-9a-f]{16}$/),
    label: 'Ada’s phone',
    role: 'watch',
  })
  // The code went with the first success, so even the right digits find nothing.
  expect(devices.pair(code, 'x')).toEqual({ error: 'no_code' })

  expect(open().match(paired.token)).toEqual(paired.device)
  // Capitals, 63 digits and 65 digits all miss the form of a token, which is 64 lower-case hex
  // digits.
  for (const other of [null, '', paired.token.toUpperCase(), paired.token.slice(1), `${paired.token}0`]) {
    expect(open().match(other)).toBeNull()
  }
  expect(readFileSync(file, 'utf8')).not.toContain(paired.token)
  expect([statSync(folder).mode & 0o777, statSync(file).mode & 0o777]).toEqual([0o700, 0o600])
})

test('guessing ends the code, and so does time', () => {
  const devices = open()
  devices.startPairing('drive')
  const first = devices.activePairing()!.code
  // The code is random and could be 000000 itself.
  const wrong = first === '000000' ? '000001' : '000000'
  // The fifth try still answers wrong_code, but it ends the code.
  for (let tries = 0; tries < 5; tries++) expect(devices.pair(wrong, '')).toEqual({ error: 'wrong_code' })
  expect(devices.activePairing()).toBeNull()
  expect(devices.pair(first, '')).toEqual({ error: 'no_code' })

  devices.startPairing('drive')
  const { code } = devices.activePairing()!
  const tryFromOtherAccount = (typed: string) => devices.pair(typed, '', 'another account')
  // Tries from another account have their own count: after five, that side is refused even with
  // the right code, while the pairing stays active.
  for (let tries = 0; tries < 5; tries++) expect(tryFromOtherAccount('')).toEqual({ error: 'wrong_code' })
  expect(tryFromOtherAccount(code)).toEqual({ error: 'no_code' })
  // Exactly ten minutes is still in time; one millisecond more is not.
  now += 10 * MINUTE
  expect(devices.activePairing()).not.toBeNull()
  now += 1
  expect(devices.activePairing()).toBeNull()
  expect(devices.pair(code, '')).toEqual({ error: 'no_code' })
})

// Control characters turn into spaces, which leaves nothing, so the default is used. In the last
// row the emoji takes UTF-16 units 48 and 49 and is dropped whole rather than split at 48.
test.each([
  ['\u0000\u0007', 'Phone'],
  [7, 'Phone'],
  ['a'.repeat(60), 'a'.repeat(48)],
  [`${'a'.repeat(47)}😀`, 'a'.repeat(47)],
])('the label %j is kept as %j', (label, kept) => {
  expect(pairOne(open(), label).device.label).toBe(kept)
})

test('the fifty-first phone takes the place of the oldest, which is ended', () => {
  const devices = open()
  const revoked = vi.fn()
  devices.on('revoked', revoked)
  const [first, ...others] = Array.from({ length: 51 }, () => pairOne(devices))
  expect(revoked.mock.calls).toEqual([[first!.device.id]])
  expect(devices.match(first!.token)).toBeNull()
  expect(devices.list().map(({ id }) => id)).toEqual(others.map(({ device }) => device.id))
})

test('a busy phone writes its last visit once a minute', () => {
  const devices = open()
  const { token } = pairOne(devices)
  const changed = vi.fn()
  devices.on('changed', changed)
  // A write needs more than 60 seconds since the last one, so the visits at 61 and 122 seconds
  // write. The next would come at 183, after the loop has ended.
  for (let second = 0; second < 130; second++) {
    now += 1000
    devices.match(token)
  }
  expect(changed).toHaveBeenCalledTimes(2)
})

test('a phone is only gone once the file says so', () => {
  const devices = open()
  const { device } = pairOne(devices)
  const revoked = vi.fn()
  devices.on('revoked', revoked)
  expect(devices.revoke('nobody')).toBe(false)
  // Nothing can be written below a file.
  rmSync(folder, { recursive: true })
  writeFileSync(folder, '')
  expect(() => devices.revoke(device.id)).toThrow(/^Could not save the device list: /)
  expect(() => devices.revokeAll()).toThrow()
  // The failed writes left the list in memory as it was and emitted nothing.
  expect([devices.has(device.id), revoked.mock.calls]).toEqual([true, []])

  rmSync(folder)
  mkdirSync(folder)
  expect(devices.revoke(device.id)).toBe(true)
  devices.revokeAll()
  expect(revoked.mock.calls).toEqual([[device.id], [null]])
  expect(open().list()).toEqual([])
})

test('a list that can’t be read is kept beside the new one', () => {
  const { device } = pairOne(open())
  const whole = readFileSync(file, 'utf8')
  const others = () => readdirSync(folder).filter(name => name.includes('damaged'))
  writeFileSync(file, whole.slice(0, -20))
  const devices = open()
  expect(devices.list()).toEqual([])
  pairOne(devices)
  expect(others().map(name => readFileSync(join(folder, name), 'utf8'))).toEqual([whole.slice(0, -20)])

  // The first row fails the check and the second passes: the good one stays in use, and the former
  // text is still set aside whole.
  const half = JSON.stringify({ devices: [{ id: 'x' }, JSON.parse(whole).devices[0]] })
  writeFileSync(file, half)
  expect(open().list()).toMatchObject([{ id: device.id }])
  expect(others().map(name => readFileSync(join(folder, name), 'utf8'))).toContain(half)
})
