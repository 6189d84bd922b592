/*
 * Runs `prepareProfile` on real folders, starting from a profile without an owner's note. `Last
 * Version` serves as a marker: it stays when the folder is kept and is gone when a new one
 * replaces it, while the stored file must survive both. The programs need not exist, since a
 * missing one simply belongs to no snap.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { prepareProfile, profileOwner } from './browser-profile'

let folder: string
let profile: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'profiles-'))
  profile = join(folder, 'browser')
  mkdirSync(join(profile, 'Default/Local Storage/leveldb'), { recursive: true })
  writeFileSync(join(profile, 'Default/Local Storage/leveldb/1.log'), 'order of projects')
  writeFileSync(join(profile, 'Last Version'), '140')
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

const stored = () => readFileSync(join(profile, 'Default/Local Storage/leveldb/1.log'), 'utf8')
const isOld = () => existsSync(join(profile, 'Last Version'))

test('another browser gets a new profile, with what the pages have stored', () => {
  prepareProfile(profile, '/chrome', true)
  expect([profileOwner(profile), isOld()]).toEqual(['/chrome', true])
  prepareProfile(profile, '/chrome', false)
  expect(isOld()).toBe(true)

  prepareProfile(profile, '/edge', true)
  expect([profileOwner(profile), isOld(), stored()]).toEqual(['/edge', false, 'order of projects'])
  expect(readdirSync(folder)).toEqual(['browser'])
})

test('a browser from a snap has its profile where it may write, and what is stored moves there and back', () => {
  // `homedir()` follows HOME, so the snap's folder is made inside the temporary one.
  vi.stubEnv('HOME', folder)
  const common = join(folder, 'snap/chromium/common')
  // As an earlier version left it.
  writeFileSync(join(profile, 'orvane-browser'), '/snap/bin/chromium')
  // The note already names this program, but the profile is a plain folder where a snap needs a
  // link, so it is moved all the same.
  prepareProfile(profile, '/snap/bin/chromium', true)
  expect([dirname(realpathSync(profile)), stored()]).toEqual([common, 'order of projects'])
  const before = realpathSync(profile)
  prepareProfile(profile, '/snap/bin/chromium', true)
  expect(realpathSync(profile)).toBe(before)

  prepareProfile(profile, '/chrome', true)
  // An empty `common` shows that `removeProfile` deleted the link's target too, not just the link.
  expect([realpathSync(profile), stored(), readdirSync(common)]).toEqual([profile, 'order of projects', []])
  prepareProfile(profile, '/snap/bin/chromium', true)
  // This leaves a dangling link, which `existsSync` reports as missing; unless it is removed
  // first, making the new link would fail.
  rmSync(join(folder, 'snap'), { recursive: true })
  prepareProfile(profile, '/snap/bin/chromium', true)
  expect(profileOwner(profile)).toBe('/snap/bin/chromium')
})

test('a profile of an unknown browser, and a change that was cut short, lose nothing stored', () => {
  // The state between the two renamings: only `.former` holds the data. It is renamed back first,
  // then replaced like any profile of an unknown browser.
  renameSync(profile, `${profile}.former`)
  prepareProfile(profile, '/edge', false)
  expect([profileOwner(profile), isOld(), stored()]).toEqual(['/edge', false, 'order of projects'])
})
