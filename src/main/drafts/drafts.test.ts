/*
 * Checks that drafts survive a crash, leave the file once sent, and settle between several
 * writers. What the file holds is read back through a second instance on the same path, as a new
 * start would do it. Awaiting saved() ends a writing without waiting for the timer, and the saved
 * event tells how it went.
 */
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Drafts } from './drafts'

let folder: string
let file: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'drafts-'))
  file = join(folder, 'drafts.json')
})
afterEach(() => rmSync(folder, { recursive: true }))

/** What a start after a crash would find. */
const found = () =>
  Object.fromEntries(Object.entries(new Drafts(file).all()).map(([key, it]) => [key, it.value]))

test('what is written is in the file within a second, and what goes is out of it at once', async () => {
  // Only the timeouts are faked: a writing also waits for a turn of the event loop and for the
  // disk, and those have to go on.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const drafts = new Drafts(file)
  const saved = once(drafts, 'saved')
  drafts.write('chat:a', { text: 'half a sen' })
  drafts.write('chat:a', { text: 'half a sentence' })
  drafts.write('job:new', { prompt: '"quoted"\n' })
  // The three writes share the one timer that the first has started, so 900 ms are well past its
  // 300.
  vi.advanceTimersByTime(900)
  vi.useRealTimers()
  await saved
  expect(found()).toEqual({ 'chat:a': { text: 'half a sentence' }, 'job:new': { prompt: '"quoted"\n' } })
  drafts.remove('chat:a')
  // The removal has begun a saving, but that waits for a turn of the event loop first. This write
  // still gets into it, so the text moves from one place to the other in a single writing.
  drafts.write('waiting:a', ['half a sentence'])
  await drafts.saved()
  expect(found()).toEqual({ 'job:new': { prompt: '"quoted"\n' }, 'waiting:a': ['half a sentence'] })
  // Only the owner may read or write the file.
  expect(statSync(file).mode & 0o777).toBe(0o600)
})

test('of two writers the newer one holds, and each hears of the other', () => {
  const heard: unknown[] = []
  const drafts = new Drafts(file, (place, { value }, pageId) => heard.push([place, value, pageId]))
  drafts.write('chat:a', 'of page 1', 10, 1)
  drafts.write('chat:a', 'older, and late', 9, 2)
  // The same text at a later time moves the draft's time to 11 but tells nobody, so it is missing
  // from what was heard.
  drafts.write('chat:a', 'of page 1', 11, 1)
  expect(drafts.read('chat:a')).toBe('of page 1')
  // What is typed right after sending may be as old as what was sent.
  drafts.remove('chat:a', 1)
  // The removal kept the time 11 for its null. A text of that same time still has to replace it,
  // or the first letters after sending would be lost.
  drafts.write('chat:a', 'next', 11, 1)
  expect(drafts.read('chat:a')).toBe('next')
  expect(heard).toEqual([
    ['chat:a', 'of page 1', 1],
    ['chat:a', null, 1],
    ['chat:a', 'next', 1],
  ])
})

test('a draft goes with what it belongs to', () => {
  const drafts = new Drafts(file)
  for (const place of ['chat:a', 'chat:b', 'thread:b:3', 'job:new', 'later:b']) drafts.write(place, 'text')
  // Drops chat:b and the thread of b. No owners are given for "later", so later:b stays, and
  // without any inbox place the ids for that kind are never asked for.
  drafts.prune({
    chat: () => ['a'],
    thread: () => ['a'],
    job: () => ['new'],
    inbox: () => expect.fail('not needed'),
  })
  expect(Object.keys(drafts.all())).toEqual(['chat:a', 'job:new', 'later:b'])
})

test('a damaged file keeps nothing from being written', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const drafts = new Drafts(file)
  drafts.write('chat:a', 'text')
  await drafts.saved()
  // Twenty characters end inside the key "drafts", so the rest can't be parsed.
  writeFileSync(file, readFileSync(file, 'utf8').slice(0, 20))
  // Reading fails, the damaged file is moved aside, and the drafts begin empty.
  const next = new Drafts(file)
  expect(next.all()).toEqual({})
  next.write('chat:a', 'again')
  await next.saved()
  expect(found()).toEqual({ 'chat:a': 'again' })
})

test('on a disk that takes nothing it tries again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const drafts = new Drafts(file)
  const saved = vi.fn()
  drafts.on('saved', saved)
  rmSync(folder, { recursive: true })
  drafts.write('chat:a', 'text')
  // This resolves although the writing fails; only the event carries the error.
  await drafts.saved()
  expect(saved).toHaveBeenLastCalledWith(expect.any(Error))
  // The cleanup after the test needs the folder as well, as it fails on a missing one.
  mkdirSync(folder)
  // The failed writing left the drafts marked as changed, so this call writes them without waiting
  // for the retry after ten seconds.
  await drafts.saved()
  expect(saved).toHaveBeenLastCalledWith(null)
  expect(found()).toEqual({ 'chat:a': 'text' })
})
