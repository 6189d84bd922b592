import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { writeDraft } from '../../ui/drafts'
import { LineSending, readLine, type WrittenLine } from './line-sending'

/** A connection and the Mac behind it, which types nothing twice. */
function start() {
  const typed: string[] = []
  const known = new Set<string>()
  const mac = { isReached: true, isHeard: true }
  const link = {
    onTyped: null as ((id: string) => void) | null,
    onLive: null as (() => void) | null,
    onRefused: null as (() => void) | null,
    say: vi.fn(),
    type(data: string, id = '') {
      if (mac.isReached && !known.has(id)) {
        known.add(id)
        typed.push(data)
      }
      if (mac.isReached && mac.isHeard) queueMicrotask(() => link.onTyped?.(id))
      return true
    },
  }
  const shown: WrittenLine[] = []
  const lines = new LineSending('s', link, line => shown.push(line))
  return { typed, mac, link, lines, text: () => shown.at(-1)?.text }
}

beforeEach(() => {
  vi.useFakeTimers()
  writeDraft('terminal-line:s', null)
})
afterEach(() => void vi.useRealTimers())

const pass = () => vi.advanceTimersByTimeAsync(100)

test('a line leaves its field once its Enter is confirmed; what was written behind it stays', async () => {
  const { lines, typed, text } = start()
  lines.send('ls')
  expect(text()).toBe('ls')
  lines.write({ ...readLine('s'), text: 'ls -la' })
  await pass()
  expect([typed, text()]).toEqual([['ls', '\r'], ' -la'])
})

test.each([
  ['nothing arrives', false, true],
  ['the confirmation is lost', true, false],
])('%s: the next connection, or page, sends the line once', async (_, isReached, isHeard) => {
  const { lines, mac, typed, link } = start()
  Object.assign(mac, { isReached, isHeard })
  lines.send('make deploy')
  await pass()
  expect(readLine('s')).toMatchObject({ text: 'make deploy' })
  Object.assign(mac, { isReached: true, isHeard: true })
  link.onLive?.()
  await pass()
  expect([typed, readLine('s')]).toEqual([['make deploy', '\r'], { text: '' }])
})

test('what the Mac may have forgotten isn’t sent again by itself', async () => {
  const { lines, mac, typed, link } = start()
  mac.isHeard = false
  lines.send('make deploy')
  await vi.advanceTimersByTimeAsync(10 * 60_000)
  mac.isHeard = true
  link.onLive?.()
  await pass()
  expect([typed, readLine('s')]).toEqual([['make deploy'], { text: 'make deploy' }])
  expect(link.say).toHaveBeenCalledOnce()
})
