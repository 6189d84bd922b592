/*
 * Checks that a request asked for again gets its answer without being done again. Counters inside
 * the acts show how often something really happened, and a variable serves as the clock where time
 * matters. A second `ActedRequests` on the same file plays the part of a new start.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { ActedRequests } from './acted-requests'

/**
 * Only the folder is made, so the first `ActedRequests` finds no file yet.
 */
function newFile(): string {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-acted-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return join(folder, 'acted.json')
}

test('for ten minutes, an owner’s request is done once', async () => {
  let now = 0
  let done = 0
  const acted = new ActedRequests(newFile(), () => now)
  const ask = (owner: string, id: unknown) => acted.once(owner, id, async () => ++done)
  // All four calls are made before any is awaited. The second finds the promise of the first and
  // shares its 1; another owner or another id counts as new.
  expect(await Promise.all([ask('a', '1'), ask('a', '1'), ask('b', '1'), ask('a', '2')])).toEqual([
    1, 1, 2, 3,
  ])
  now = 600_000
  // Exactly 600,000 ms is not yet too old; one more is.
  expect(await ask('a', '1')).toBe(1)
  now = 600_001
  expect(await ask('a', '1')).toBe(4)
  // Without an id, nobody can tell.
  expect([await ask('a', undefined), await ask('a', ''), await ask('a', 7)]).toEqual([5, 6, 7])
})

test('what failed is answered as a failure again', async () => {
  const acted = new ActedRequests(newFile())
  let tries = 0
  const fail = () =>
    acted.once('a', '1', async () => {
      tries++
      throw new Error('half done')
    })
  await expect(fail()).rejects.toThrow('half done')
  await expect(fail()).rejects.toThrow('half done')
  // The rejected promise itself was kept as the answer, so the second call fails without trying.
  expect(tries).toBe(1)
})

test('what was typed isn’t typed again after phones were off, or after a new start, as long as phones repeat', () => {
  let now = 0
  let typed = 0
  const file = newFile()
  const start = () => new ActedRequests(file, () => now)
  const send = (acted: ActedRequests, id: string) =>
    acted.once('device:1', id, () => `typed ${++typed}`, { unknown: () => 'look' })
  const first = start()
  expect([send(first, 'secret-1'), send(first, 'secret-1')]).toEqual(['typed 1', 'typed 1'])
  first.clear()
  // `clear` drops the answer 'typed 1' but not the kept name, so all that is left to say is
  // 'look'.
  expect(send(first, 'secret-1')).toBe('look')
  now = 600_000
  expect([send(start(), 'secret-1'), send(start(), '2')]).toEqual(['look', 'typed 2'])
  // The file names requests by a hash of owner and id, so neither can be read in it.
  expect(readFileSync(file, 'utf8')).not.toMatch(/secret|device/)
  now = 600_001
  expect(send(start(), 'secret-1')).toBe('typed 3')
})

test('what is refused for now can be asked for again', () => {
  const acted = new ActedRequests(newFile())
  const ask = (refusal: string | null) =>
    acted.once('a', '1', () => 'done', { refusal: () => refusal, unknown: () => 'look' })
  // A refusal isn't remembered, so the second call acts. The third gets 'done' although it would
  // be refused, because known answers are looked up first.
  expect([ask('too late'), ask(null), ask('too late')]).toEqual(['too late', 'done', 'done'])
})
