import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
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
afterEach(() => rmSync(folder, { recursive: true }))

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

test('a profile of an unknown browser, and a change that was cut short, lose nothing stored', () => {
  renameSync(profile, `${profile}.former`)
  prepareProfile(profile, '/edge', false)
  expect([profileOwner(profile), isOld(), stored()]).toEqual(['/edge', false, 'order of projects'])
})
