/*
 * Plays the life of a stored JSON document: written, read after a restart, damaged from outside,
 * and checked against shapes. A restart is another store built on the same path, so what it
 * answers must have come from the file. Damage is text written straight into that file between two
 * stores. Each test has a temporary folder of its own, removed afterwards together with any copies
 * set aside in it.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import * as z from 'zod/mini'
import { DocumentStore } from './document-store'

interface Sample {
  names: string[]
  settings: { theme: string }
}

let folder: string
let file: string
const open = () => new DocumentStore<Sample>(file, { defaults: { settings: { theme: 'dark' } } })

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'store-'))
  // The inner folder is not made here, so the store has to make it, with the mode that the first
  // test expects.
  file = join(folder, 'user data', 'config.json')
})
afterEach(() => {
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true })
})

test('values survive a restart in an owner-only file, and defaults stand in for missing ones', () => {
  const store = open()
  expect(store.get('settings')).toEqual({ theme: 'dark' })
  store.set('names', ['a'])
  expect(open().get('names')).toEqual(['a'])
  expect(statSync(file).mode & 0o777).toBe(0o600)
  expect(statSync(join(folder, 'user data')).mode & 0o777).toBe(0o700)
  // Anything left beside the document by its writing would show up in this list.
  expect(readdirSync(join(folder, 'user data'))).toEqual(['config.json'])
})

test('a value that was read can be changed without changing the store', () => {
  const store = open()
  const given = ['a']
  store.set('names', given)
  // Each change tries another way in: the array given to `set`, the stored one from `get`, and the
  // default, which would otherwise turn light for later reads.
  given.push('b')
  store.get('names')?.push('c')
  store.get('settings')!.theme = 'light'
  expect(store.get('names')).toEqual(['a'])
  expect(store.get('settings')).toEqual({ theme: 'dark' })
})

test('a byte order mark is no damage', () => {
  const text = '\uFEFF{"names": ["a"]}'
  // Makes the folder, without which the direct writing would fail.
  open()
  writeFileSync(file, text)
  const store = open()
  expect(store).toMatchObject({ found: 'all', setAsideAs: null })
  expect(store.mayGetBack()).toBe(false)
  expect(store.get('names')).toEqual(['a'])
})

// The first text fails in `JSON.parse`; `[]` parses, but is refused because it is no object.
test.each(['{"names": [', '[]', ''])('a damaged document (%j) is set aside and kept', text => {
  open().set('names', ['old'])
  writeFileSync(file, text)
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const store = open()
  // Once the file is moved aside, the store reads again and finds nothing, which adds no second
  // message and gives `damaged` instead of `part`.
  expect(log).toHaveBeenCalledOnce()
  log.mockRestore()
  expect(store.found).toBe('damaged')
  expect(readFileSync(store.setAsideAs!, 'utf8')).toBe(text)
  store.set('names', ['new'])
  expect(open().get('names')).toEqual(['new'])
  expect(open()).toMatchObject({ found: 'all', setAsideAs: null })
  // This store found everything, so the answer comes from the damaged file that is still kept.
  expect(open().mayGetBack()).toBe(true)
  expect(readFileSync(store.setAsideAs!, 'utf8')).toBe(text)
})

describe('with shapes', () => {
  const shapes = {
    people: z.array(z.looseObject({ name: z.string(), tags: z._default(z.array(z.string()), []) })),
  }
  const openChecked = () =>
    new DocumentStore<z.infer<z.ZodMiniObject<typeof shapes>>>(file, { defaults: {}, shapes })

  // Columns: name, what the file holds, what `get` answers, and the places logged. Places count in
  // the list as it shrinks: once the first two records are dropped, the third is `people.0`; once
  // 3 is gone from its tags, 4 sits at index 2.
  test.each<[string, unknown, unknown, string[]]>([
    [
      'what fits, with fields of others',
      [{ name: 'a', tags: [], age: 1 }],
      [{ name: 'a', tags: [], age: 1 }],
      [],
    ],
    ['a missing field with a fallback', [{ name: 'a' }], [{ name: 'a', tags: [] }], []],
    ['an empty place', [null, { name: 'a', tags: null }], [{ name: 'a', tags: [] }], []],
    [
      'wrong fields, and records that need them',
      [{ name: 1 }, 2, { name: 'a', tags: ['x', 3, 'y', 4] }, {}],
      [{ name: 'a', tags: ['x', 'y'] }],
      ['people.0.name', 'people.0', 'people.0', 'people.0.tags.1', 'people.0.tags.2', 'people.1'],
    ],
    ['no list at all', 'text', undefined, ['people']],
  ])('%s', (_, people, usable, leftOut) => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {})
    openChecked()
    const text = JSON.stringify({ people })
    writeFileSync(file, text)
    const store = openChecked()
    expect(store.get('people')).toEqual(usable)
    // The second argument of the message is the list of places. Without a message this is empty,
    // too.
    expect(log.mock.calls.flatMap(([, places]) => places)).toEqual(leftOut)
    expect(store.found).toBe(leftOut.length > 0 ? 'part' : 'all')
    if (store.setAsideAs) expect(readFileSync(store.setAsideAs, 'utf8')).toBe(text)
  })

  test('a value of another shape is refused, and the one before it stays', () => {
    const store = openChecked()
    store.set('people', [{ name: 'a', tags: [] }])
    // The check throws before memory or file is touched, so both still hold the earlier record.
    expect(() => store.set('people', [{ name: null as never, tags: [] }])).toThrow('people.0.name')
    expect(store.get('people')).toEqual([{ name: 'a', tags: [] }])
    expect(openChecked().get('people')).toEqual([{ name: 'a', tags: [] }])
  })
})
