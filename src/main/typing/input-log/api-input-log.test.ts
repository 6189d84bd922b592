/*
 * Checks how inputs noted in an `ApiInputLog` later mark conversation turns, and what of them
 * survives on disk. Inputs are noted with the fixed time `START`, and `said` builds turns at
 * offsets from it, so matching doesn't depend on the real clock. Each test has a fresh temporary
 * folder, but only the tests of persistence pass its file to the log; the others keep everything
 * in memory.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { ConversationTurn } from '../../../shared/conversation/turns'
import { ApiInputLog } from './api-input-log'

const HOUR = 60 * 60_000
const START = Date.UTC(2026, 0, 1)

let folder: string
let file: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'inputs-'))
  file = join(folder, 'api-inputs.json')
})
afterEach(() => rmSync(folder, { recursive: true }))

/** What a person said, so long after the start. */
function said(text: string, after = 0): ConversationTurn {
  return { role: 'user', ts: new Date(START + after).toISOString(), parts: [{ kind: 'text', text }] }
}
const markedIn = (turns: readonly ConversationTurn[]) => turns.map(({ via }) => via !== undefined)
const noName = () => undefined

// The input is typed at `START`. A turn may be stamped up to 2000 ms before it, so -1500 matches
// and -3000 doesn't, and up to exactly 6 hours after it, so one millisecond more is too late. A
// match uses the input up, which leaves the second of two equal turns unmarked.
test.each([
  ['the same words', 'a\tb\r\n\x1b c', [said('a b  c')], [true]],
  ['as its agent writes them', 'Cafe\u0301\t\u200bis shut', [said('Caf\u00e9    is shut')], [true]],
  ['other words', 'a', [said('b')], [false]],
  ['twice the same', 'a', [said('a'), said('a')], [true, false]],
  ['a clock that is behind', 'a', [said('a', -3000), said('a', -1500)], [false, true]],
  ['too late', 'a', [said('a', 6 * HOUR + 1), said('a', 6 * HOUR)], [false, true]],
  ['another length of the same time', 'ab', [said('cd'), said('ab')], [false, true]],
  ['one long paste', 'a\nb', [said('<pasted_content id="0f">\na\nb\n</pasted_content id="0f">\n')], [true]],
  ['a paste with more', 'a', [said('<pasted_content id="0f">\na\n</pasted_content id="0f"> b')], [false]],
  ['nothing but a stop', '[Request interrupted by user]', [said('[Request interrupted by user]')], [false]],
])('a turn is marked by its words and time: %s', (_case, typed, turns, marked) => {
  const log = new ApiInputLog(null)
  log.note('s', typed, {}, START)
  expect(markedIn(log.mark('s', turns, noName))).toEqual(marked)
})

test('a mark names the sender as it is called now', () => {
  const log = new ApiInputLog(null)
  log.note('s', 'a', { callerId: 'c', callerName: 'Old name', client: 'mcp' }, START)
  // The caller is the session typed into, so neither its id nor its name is kept, and the mark
  // carries the client alone.
  log.note('s', 'b', { callerId: 's', callerName: 'Itself', client: 'mcp' }, START)
  const turns = [said('a'), said('b')]
  const via = (name?: string) => log.mark('s', turns, () => name).map(turn => turn.via)
  expect(via('New name')[0]).toEqual({ kind: 'api', from: 'New name', client: 'mcp' })
  expect(via()).toEqual([
    { kind: 'api', from: 'Old name', client: 'mcp' },
    { kind: 'api', client: 'mcp' },
  ])
  // Marking copies a turn, and without inputs it hands back the very same array.
  expect(turns[0]).not.toHaveProperty('via')
  expect(log.mark('other', turns, noName)).toBe(turns)
})

test('the log outlasts the application, without the texts', () => {
  const log = new ApiInputLog(file)
  // Notes 201 inputs, one more than a session keeps, so `secret 0` falls out and its turn stays
  // unmarked below.
  for (let index = 0; index <= 200; index++) log.note('s', `secret ${index}`, {}, START)
  log.note('gone', 'secret', {}, START)
  log.prune(new Set(['s']))
  // Without this the file would be written only after the save delay, too late for the reads
  // below.
  log.flush()
  expect(readFileSync(file, 'utf8')).not.toContain('secret')
  expect(statSync(file).mode & 0o777).toBe(0o600)
  const again = new ApiInputLog(file)
  expect(again.entries('s')).toEqual(log.entries('s'))
  expect(markedIn(again.mark('s', [said('secret 0'), said('secret 1')], noName))).toEqual([false, true])
  expect(again.entries('gone')).toEqual([])
})

// The entry under version 2 is valid in itself, so the version alone rejects it. In the last case
// `'1'` is no number and `t` no list, which leaves one entry.
test.each([
  ['damaged', '{', 0],
  ['of another version', JSON.stringify({ version: 2, sessions: { s: [{ h: 'a', at: 1 }] } }), 0],
  [
    'partly unusable',
    JSON.stringify({
      version: 1,
      sessions: {
        s: [
          { h: 'a', at: '1' },
          { h: 'a', at: 1 },
        ],
        t: 1,
      },
    }),
    1,
  ],
])('a file that is %s keeps nothing from working', (_case, text, count) => {
  // Must come before the log is made, which reads its file only in the constructor.
  writeFileSync(file, text)
  expect(new ApiInputLog(file).entries('s')).toHaveLength(count)
})
