/*
 * Checks the words and the badge state that a session's status turns into. The first two tests
 * hand status objects and counts to the functions of status-words and compare the strings they
 * return. The last one hands session facts to getSessionStatusBadge and looks only at the state of
 * the badge. The inputs are shared constants that are spread into new objects, so no test can
 * disturb another.
 */
import { describe, expect, test } from 'vitest'
import { getSessionStatusBadge, type SessionStatusFacts } from './status-badge'
import { screenStatusTitle, summarizeBranch } from './status-words'

// An error loses its leading "API Error:" because the title says already that it is an error; with
// no error text at all, "API Error" takes its place.
test.each([
  [{ state: 'waiting' }, 'Waiting for you'],
  [{ state: 'waiting', question: 'Run npm test?' }, 'Waiting for you — Run npm test?'],
  [{ state: 'error', error: 'API Error: 529 overloaded' }, 'Turn ended on an error — 529 overloaded'],
  [{ state: 'error' }, 'Turn ended on an error — API Error'],
  [{ state: 'done' }, 'Finished — not viewed yet'],
  [{ state: 'working' }, 'Working'],
] as const)('says of %j: %s', (status, title) => {
  expect(screenStatusTitle({ sessionId: 's', ...status })).toBe(title)
})

test('puts folded sessions into words, and names a state only when it stands alone', () => {
  // Three sessions work in every case, yet no expected text mentions them: working has no entry
  // among the counted parts.
  const none = { waiting: 0, error: 0, done: 0, working: 3 }
  const texts = (counts: Partial<typeof none>) =>
    summarizeBranch(4, { ...none, ...counts }).parts.map(({ text }) => text)
  expect(texts({})).toEqual([])
  expect(texts({ waiting: 1 })).toEqual(['1 waiting'])
  // Two states are present here, so each text shrinks to its number; the title and label below
  // keep their words either way.
  expect(texts({ waiting: 1, done: 2 })).toEqual(['1', '2'])
  expect(summarizeBranch(4, { ...none, waiting: 1, error: 2 })).toMatchObject({
    title: '4 folded below · 1 waiting for you · 2 ended on an error',
    label: '4 folded, 1 waiting, 2 error',
  })
})

describe('the dot of a session', () => {
  const off = { enabled: false, status: null }
  const agent = { isActive: false, screen: off, isClaudeCodeSession: true } satisfies SessionStatusFacts
  const done = { enabled: true, status: { sessionId: 's', state: 'done' } } as const

  test.each<[string, SessionStatusFacts, string | undefined]>([
    ['comes from its screen', { ...agent, screen: done, sessionStatus: 'running' }, 'done'],
    ['is missing on screen', { ...agent, screen: done, isActive: true }, undefined],
    [
      'is missing while idle',
      { ...agent, screen: { enabled: true, status: null }, sessionStatus: 'running' },
      undefined,
    ],
    ['comes from the agent while no screen is read', { ...agent, sessionStatus: 'running' }, 'working'],
    ['says when the agent waits', { ...agent, sessionStatus: 'running', awaitingInput: true }, 'waiting'],
    [
      'is missing for an idle agent that waits',
      { ...agent, sessionStatus: 'idle', awaitingInput: true },
      undefined,
    ],
    [
      'is missing where the person turned it off',
      { ...agent, sessionStatus: 'ready', showStatusInSidebar: false },
      undefined,
    ],
    [
      'is missing for a plain shell',
      { ...agent, sessionStatus: 'ready', isClaudeCodeSession: false },
      undefined,
    ],
  ])('%s', (_, facts, state) => {
    // A session without a badge gives undefined, which is how the "is missing" rows are told from
    // the others.
    expect(getSessionStatusBadge(facts)?.state).toBe(state)
  })
})
