/*
 * Checks which change between two readings makes a droplet, and when a droplet no longer holds.
 * `readings` plays a series of states through `dropletFor` and `nextSeen`, carrying over what was
 * seen, and boils the last answer down to a short text or null.
 */
import { expect, test } from 'vitest'
import type { PhoneSessionRow, PhoneSessionState } from '../../../../shared/phone/sessions'
import { dropletFor, isStillSo, nextSeen, type SeenSessions, waitingElsewhere } from './notices'

type States = Record<string, PhoneSessionState>

/**
 * The id serves as the name, too. Only `shell` has no agent, which is why its end makes no droplet
 * while its question does.
 */
const rows = (states: States) =>
  Object.entries(states).map(
    ([id, state]) => ({ id, name: id, state, agent: id === 'shell' ? null : 'claude' }) as PhoneSessionRow,
  )

/** Each reading comes so many seconds after the first. The last one is asked about. */
function readings(...steps: [seconds: number, states: States][]) {
  let seen: SeenSessions | null = null
  let droplet: ReturnType<typeof dropletFor> = null
  for (const [seconds, states] of steps) {
    // Asked before `seen` takes in the same rows: the other way round, each state would be
    // compared with itself and nothing would be news.
    droplet = dropletFor(seen, rows(states), 'open', seconds * 1000)
    seen = nextSeen(seen, rows(states), seconds * 1000)
  }
  return droplet && `${droplet.sessionId} ${droplet.kind}`
}

// Work that was there at the first reading counts as begun at -Infinity, so three seconds are
// enough. Otherwise the span decides: from 1 to 60 is 59 seconds and too short, from 1 to 61 is 60
// and just enough.
test.each([
  ['the first reading', readings([0, { a: 'waiting' }]), null],
  ['begins to wait', readings([0, { a: 'working' }], [3, { a: 'waiting' }]), 'a waiting'],
  ['still waits', readings([0, { a: 'waiting' }], [3, { a: 'waiting' }]), null],
  ['the open session', readings([0, { open: 'working' }], [3, { open: 'waiting' }]), null],
  ['a new session', readings([0, {}], [3, { a: 'waiting' }]), null],
  ['worked before the page came', readings([0, { a: 'working' }], [3, { a: 'done' }]), 'a finished'],
  ['59 seconds', readings([0, { a: 'idle' }], [1, { a: 'working' }], [60, { a: 'idle' }]), null],
  ['60 seconds', readings([0, { a: 'idle' }], [1, { a: 'working' }], [61, { a: 'error' }]), 'a finished'],
  ['a shell that ended', readings([0, { shell: 'working' }], [3, { shell: 'idle' }]), null],
  ['a shell that asks', readings([0, { shell: 'working' }], [3, { shell: 'waiting' }]), 'shell waiting'],
  ['waiting wins', readings([0, { a: 'working', b: 'idle' }], [3, { a: 'done', b: 'waiting' }]), 'b waiting'],
])('%s', (_, droplet, expected) => {
  expect(droplet).toBe(expected)
})

test('the open session isn’t counted among those that wait', () => {
  expect(waitingElsewhere(rows({ open: 'waiting', a: 'waiting', b: 'done' }), 'open')).toBe(1)
})

test('a notice goes once the question is answered elsewhere, or the agent works again', () => {
  const waiting = { sessionId: 'a', name: 'a', kind: 'waiting' } as const
  const is = (state: PhoneSessionState) => isStillSo(waiting, rows({ a: state }))
  // A session that is gone from the rows has no state, so it isn't waiting either.
  expect([is('waiting'), is('working'), isStillSo(waiting, [])]).toEqual([true, false, false])
  const hasFinished = (state: PhoneSessionState) =>
    isStillSo({ ...waiting, kind: 'finished' }, rows({ a: state }))
  expect([hasFinished('idle'), hasFinished('working')]).toEqual([true, false])
})
