/*
 * Checks how judgeAgent weighs an agent's signs against each other: its own word, its screen, its
 * hooks, its output and the process in front. Each row names only the signs that matter, judge
 * fills in silent ones for the rest, and the whole resulting activity is compared. The clock is a
 * constant, so the ages in the rows decide exactly which time limit is crossed.
 */
import { describe, expect, test } from 'vitest'
import type { AgentStatusUpdate } from '../../shared/agent-status'
import { type AgentSigns, judgeAgent } from './judge-agent'

/**
 * Large enough that an hour ago is still positive (10,000,000 - 3,600,000 = 6,400,000), as 0
 * stands for never.
 */
const NOW = 10_000_000
const WORKS = { busy: true, question: null }
const ASKS = { busy: false, question: 'Run it?' }

/**
 * By default a hook's word that neither works nor asks, which alone gives idle. A negative age
 * puts it in the future, as after a clock was set back.
 */
const told = (secondsAgo: number, more: Partial<AgentStatusUpdate>): AgentStatusUpdate => ({
  terminalId: 'a',
  status: 'ready',
  source: 'hook',
  awaitingInput: false,
  at: NOW - secondsAgo * 1000,
  ...more,
})
/**
 * The detail becomes the question when the screen shows none.
 */
const asksPermission = (secondsAgo: number) => told(secondsAgo, { awaitingInput: true, detail: 'Bash' })
const runs = (secondsAgo: number) => told(secondsAgo, { status: 'running' })

/**
 * Overrides are shallow: a row that gives a screen replaces both of its fields.
 */
function judge(signs: Partial<AgentSigns>) {
  // Alone these signs give idle. With lastOutputAt at 0, a hook's silence counts from its own
  // time, so runs(9) still works under the limit of 10 seconds. A null atRestSince keeps the rule
  // about a waiting input box out of play.
  const silent: AgentSigns = {
    screen: { busy: false, question: null },
    says: null,
    told: null,
    lastOutputAt: 0,
    workSeenAt: 0,
    questionSeenAt: 0,
    atRestSince: null,
    isShellInFront: () => false,
    lastTurnError: () => null,
    subAgentsWork: () => false,
  }
  return judgeAgent({ ...silent, ...signs }, NOW)
}

describe('an agent', () => {
  // Many rows sit just beside a limit. A permission asked 60 seconds ago whose question was seen
  // 59 seconds ago counts as answered; output 1 second ago then means working, output 11 seconds
  // ago means idle. Work seen 1 second after the hook asked is within the 2 seconds allowed for a
  // last spinner, so that agent still waits.
  test.each<[string, Partial<AgentSigns>, ReturnType<typeof judge>]>([
    ['whose screen shows nothing is idle', {}, { state: 'idle' }],
    ['works by its screen', { screen: WORKS }, { state: 'working' }],
    ['asks by its screen', { screen: ASKS }, { state: 'waiting', question: 'Run it?' }],
    [
      'asks in the words of its screen',
      { screen: ASKS, told: asksPermission(1) },
      { state: 'waiting', question: 'Run it?' },
    ],
    [
      'asks by its hook alone, however long ago',
      { told: asksPermission(3600) },
      { state: 'waiting', question: 'Bash' },
    ],
    [
      'works again after the answer, whatever the hook said',
      { screen: WORKS, told: asksPermission(1) },
      { state: 'working' },
    ],
    [
      'still works between two spinners after the answer',
      { told: asksPermission(60), questionSeenAt: NOW - 59_000, lastOutputAt: NOW - 1000 },
      { state: 'working' },
    ],
    [
      'whose question was dismissed no longer waits',
      { told: asksPermission(60), questionSeenAt: NOW - 59_000, lastOutputAt: NOW - 11_000 },
      { state: 'idle' },
    ],
    [
      'that was stopped after an answer no longer waits',
      { told: asksPermission(60), workSeenAt: NOW - 50_000, lastOutputAt: NOW - 11_000 },
      { state: 'idle' },
    ],
    [
      'draws its spinner a moment longer when it begins to ask',
      { told: asksPermission(5), workSeenAt: NOW - 4000 },
      { state: 'waiting', question: 'Bash' },
    ],
    [
      'that merely reminds of itself after its turn asks nothing',
      { told: told(1, { awaitingInput: true, detail: 'Claude is waiting for your input' }) },
      { state: 'idle' },
    ],
    ['works by its hook', { told: runs(9) }, { state: 'working' }],
    [
      'works by its hook while it prints',
      { told: runs(600), lastOutputAt: NOW - 9000 },
      { state: 'working' },
    ],
    ['that fell silent was stopped', { told: runs(11), lastOutputAt: NOW - 11_000 }, { state: 'idle' }],
    [
      'whose permission was refused before anybody looked waits for a prompt',
      { told: asksPermission(3), atRestSince: NOW - 2000 },
      { state: 'idle' },
    ],
    [
      'whose turn was stopped waits for a prompt',
      { told: runs(60), atRestSince: NOW - 2000 },
      { state: 'idle' },
    ],
    [
      'works by its hook before it has drawn that',
      { told: runs(1), atRestSince: NOW - 60_000 },
      { state: 'working' },
    ],
    ['is not at work for an hour because the clock was set back', { told: runs(-3600) }, { state: 'idle' }],
    [
      'is not at work because a window took its output for that',
      { told: { ...runs(1), source: 'heuristic' } },
      { state: 'idle' },
    ],
    [
      'failed, though no hook says so',
      { told: runs(1), lastTurnError: () => 'Overloaded' },
      { state: 'error', error: 'Overloaded' },
    ],
    ['works while its sub-agents do', { subAgentsWork: () => true }, { state: 'working' }],
    [
      'works because it says so, though its screen seems to ask',
      { says: 'working', screen: ASKS },
      { state: 'working' },
    ],
    [
      'waits because it says so, though something turns on its screen',
      { says: 'waiting', screen: WORKS, told: asksPermission(1) },
      { state: 'waiting', question: 'Bash' },
    ],
    [
      'that says it waits no longer asks what a hook told before',
      { says: 'waiting', told: runs(1) },
      { state: 'waiting' },
    ],
    [
      'works by its screen while it says that it rests',
      { says: 'idle', screen: WORKS },
      { state: 'working' },
    ],
    [
      'asks while it says that it rests',
      { says: 'idle', screen: ASKS },
      { state: 'waiting', question: 'Run it?' },
    ],
    [
      'was stopped when it says so itself',
      { says: 'idle', told: runs(60), atRestSince: NOW - 500 },
      { state: 'idle' },
    ],
    [
      'failed, though a hook reminds of the waiting input',
      { told: told(1, { awaitingInput: true }), lastTurnError: () => 'Overloaded' },
      { state: 'error', error: 'Overloaded' },
    ],
  ])('%s', (_, signs, activity) => {
    // Compares the question and error too, so a row without a question also proves that none is
    // reported.
    expect(judge(signs)).toEqual(activity)
  })

  // Each of these signs gives working or waiting on its own, so idle can only come from the shell
  // in front. None sets says, because an agent's own word of working or waiting is taken before
  // the shell is asked about.
  test.each<[string, Partial<AgentSigns>]>([
    ['work', { screen: WORKS }],
    ['a question', { screen: ASKS }],
    ["its hook's word", { told: asksPermission(1) }],
  ])('that was killed leaves %s behind', (_, signs) => {
    // The override comes after the row's signs, so the shell is in front in every row.
    expect(judge({ ...signs, isShellInFront: () => true })).toEqual({ state: 'idle' })
  })
})
