/*
 * Runs LineSending against a fake link whose Mac remembers the ids it typed. Two switches decide
 * whether a line reaches that Mac and whether its answer gets back. Each test sends a line, may
 * call onLive as a new connection would, and then reads the stored draft, which holds the text,
 * the line on its way and the reason for a return. All tests share the draft of session "s", so it
 * is cleared before each one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { writeDraft } from '../../ui/drafts'
import { LineSending, readLine, type WrittenLine } from './line-sending'

/** A connection and the Mac behind it, which knows what it typed. */
function start() {
  const typed: string[] = []
  const known = new Set<string>()
  const mac = { isReached: true, isHeard: true }
  const answer = (id: string) => {
    // The answer has to come later: send stores the line only after typeLine returns, and an
    // answer before that would find nothing to match.
    if (mac.isHeard) queueMicrotask(() => (known.has(id) ? link.onTyped?.(id) : link.onRefused?.(id)))
  }
  const link = {
    onTyped: null as ((id: string) => void) | null,
    onLive: null as (() => void) | null,
    onRefused: null as ((id?: string) => void) | null,
    askFor: vi.fn(answer),
    typeLine(text: string, id = '') {
      // True without typing or answering: the link took the line, but it got lost on the way.
      if (!mac.isReached) return true
      known.add(id)
      typed.push(text)
      answer(id)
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

test.each([
  ['is typed', true, 'pwd'],
  ['is not, and comes back', false, 'ls pwd'],
])('the next line is written while one %s', async (_, isReached, left) => {
  const { lines, mac, link, text } = start()
  mac.isReached = isReached
  lines.send('ls')
  expect(text()).toBe('')
  // Spreading the stored line keeps its sending record. Without it, the answer for "ls" would
  // match nothing, and "ls" could not come back in front of "pwd".
  lines.write({ ...readLine('s'), text: 'pwd' })
  if (!isReached) link.onLive?.()
  await pass()
  expect(readLine('s').text).toBe(left)
})

test('a line that came back says why, until it is sent again', async () => {
  const { lines, mac, link } = start()
  mac.isReached = false
  lines.send('ls')
  link.onLive?.()
  await pass()
  const back = readLine('s')
  expect(back).toEqual({ text: 'ls', returned: expect.stringContaining('Not typed.') })
  lines.send(back.text)
  expect(readLine('s').returned).toBeUndefined()
})

test.each([
  ['nothing arrived', false, true, [], 'make deploy'],
  ['the confirmation was lost', true, false, ['make deploy'], ''],
])('%s: the next connection, or page, asks and types nothing', async (_, isReached, isHeard, sent, left) => {
  const { lines, mac, typed, link } = start()
  Object.assign(mac, { isReached, isHeard })
  lines.send('make deploy')
  await pass()
  expect(readLine('s')).toMatchObject({ text: '', sending: { text: 'make deploy' } })
  // From here the Mac hears and answers everything, so a line typed a second time would show up in
  // typed.
  Object.assign(mac, { isReached: true, isHeard: true })
  link.onLive?.()
  await pass()
  expect([typed, readLine('s').text]).toEqual([sent, left])
})

test('what the Mac may have forgotten isn’t asked for', async () => {
  const { lines, mac, link } = start()
  mac.isHeard = false
  lines.send('make deploy')
  // The age is now 600000 ms, no longer below REMEMBERED_MS, so goOn gives the line back at once
  // with the other message.
  await vi.advanceTimersByTimeAsync(10 * 60_000)
  link.onLive?.()
  expect(readLine('s')).toEqual({
    text: 'make deploy',
    returned: expect.stringContaining('may have been typed'),
  })
  expect(link.askFor).not.toHaveBeenCalled()
})
