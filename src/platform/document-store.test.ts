import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DocumentStore } from './document-store'

interface Sample {
  names: string[]
  settings: { theme: string }
}

let folder: string
let file: string
const open = () => new DocumentStore<Sample>(file, { settings: { theme: 'dark' } })

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'store-'))
  file = join(folder, 'user data', 'config.json')
})
afterEach(() => rmSync(folder, { recursive: true }))

test('values survive a restart in an owner-only file, and defaults stand in for missing ones', () => {
  const store = open()
  expect(store.get('settings')).toEqual({ theme: 'dark' })
  store.set('names', ['a'])
  expect(open().get('names')).toEqual(['a'])
  expect(statSync(file).mode & 0o777).toBe(0o600)
  expect(statSync(join(folder, 'user data')).mode & 0o777).toBe(0o700)
  expect(readdirSync(join(folder, 'user data'))).toEqual(['config.json'])
})

test('a value that was read can be changed without changing the store', () => {
  const store = open()
  const given = ['a']
  store.set('names', given)
  given.push('b')
  store.get('names')?.push('c')
  store.get('settings')!.theme = 'light'
  expect(store.get('names')).toEqual(['a'])
  expect(store.get('settings')).toEqual({ theme: 'dark' })
})

test('listeners hear of their own key until they end', () => {
  const store = open()
  const heard = vi.fn()
  const end = store.onChange('names', heard)
  store.set('settings', { theme: 'light' })
  store.set('names', [])
  end()
  store.set('names', ['x'])
  expect(heard).toHaveBeenCalledTimes(1)
})

test('a byte order mark is no damage', () => {
  const text = '\uFEFF{"names": ["a"]}'
  open()
  writeFileSync(file, text)
  const store = open()
  expect(store).toMatchObject({ isNew: false, setAsideAs: null })
  expect(store.get('names')).toEqual(['a'])
})

test.each(['{"names": [', '[]', ''])('a damaged document (%j) is set aside and kept', text => {
  open().set('names', ['old'])
  writeFileSync(file, text)
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const store = open()
  expect(log).toHaveBeenCalledOnce()
  log.mockRestore()
  expect(store.isNew).toBe(true)
  expect(readFileSync(store.setAsideAs!, 'utf8')).toBe(text)
  store.set('names', ['new'])
  expect(open().get('names')).toEqual(['new'])
  expect(open()).toMatchObject({ isNew: false, setAsideAs: null })
  expect(readFileSync(store.setAsideAs!, 'utf8')).toBe(text)
})
