/*
 * Feeds hook events and observed statuses to an `AgentStatusResolver` and compares the updates it
 * emits with the status it keeps. The clock, the terminals and the time of the last typing are
 * plain variables that the resolver reads through functions, so a test changes them by assignment.
 * Two tests put `ReportedStatuses` on top, which corrects those statuses by what the agent is seen
 * to do. They run on vitest's fake timers, and advancing these leaves `now` where it is.
 */
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import type { AgentStatusUpdate } from '../../shared/agent-status'
import { AgentStatusResolver, type TerminalEntry } from './agent-status-resolver'
import type { AgentHookEvent } from './hooks/agent-hook-event'
import type { AgentActivity } from './judge-agent'
import { ReportedStatuses } from './reported-statuses'

const MINUTE = 60_000

let now: number
let entries: TerminalEntry[]
let typedAt: number
let emitted: AgentStatusUpdate[]
let resolver: AgentStatusResolver

beforeEach(() => {
  now = 10 * MINUTE
  entries = [{ terminalId: 'a', cwd: '/code' }]
  typedAt = 0
  emitted = []
  resolver = new AgentStatusResolver(
    () => entries,
    () => typedAt,
    () => now,
  )
  resolver.on('status', update => emitted.push(update))
})

/**
 * By default the event fits terminal `a` through its folder. `more` is spread last, so even `cwd:
 * undefined` replaces the default and gives an event without a folder.
 */
const tell = (kind: AgentHookEvent['kind'], more: Partial<AgentHookEvent> = {}) =>
  resolver.applyEvent({ tool: 'claude', kind, cwd: '/code', at: now, ...more })

test('windows hear when a hook’s last word has stopped being true', () => {
  vi.useFakeTimers()
  const activity: AgentActivity = { state: 'waiting' }
  const heard: string[] = []
  const activities = { read: () => activity, isShellInFront: () => false }
  const reported = new ReportedStatuses(
    resolver,
    activities,
    () => true,
    update => heard.push(update.awaitingInput ? 'waits' : update.status),
  )
  // Runs after a failed expectation, too; otherwise the fake timers would leak into the tests that
  // follow.
  onTestFinished(() => {
    reported.stop()
    vi.useRealTimers()
  })
  tell('permission')
  vi.advanceTimersByTime(3000)
  activity.state = 'working'
  vi.advanceTimersByTime(3000)
  activity.state = 'idle'
  vi.advanceTimersByTime(3000)
  expect(heard).toEqual(['waits', 'running', 'idle'])
  expect(reported.snapshot()).toMatchObject([{ status: 'idle', awaitingInput: false }])
  // The correction lives in `ReportedStatuses` alone: the resolver still holds what the hook said
  // last.
  expect(resolver.getStatus('a')?.awaitingInput).toBe(true)

  tell('turn-end')
  vi.advanceTimersByTime(3000)
  expect(heard.at(-1)).toBe('ready')
  // The agent rests and the last word is `ready`, so nothing is left to correct and no timer may
  // go on.
  expect(vi.getTimerCount()).toBe(0)

  // The agent of a session that is gone never says that it has ended.
  tell('permission')
  reported.forget('a')
  vi.advanceTimersByTime(3000)
  expect(vi.getTimerCount()).toBe(0)
})

test('what a window saw in the output is corrected by what the agent does', () => {
  vi.useFakeTimers()
  let shellInFront = false
  let showsWork = true
  const activity: AgentActivity = { state: 'idle' }
  const heard: string[] = []
  const activities = { read: () => activity, isShellInFront: () => shellInFront }
  const reported = new ReportedStatuses(
    resolver,
    activities,
    () => showsWork,
    update => heard.push(update.awaitingInput ? 'waits' : update.status),
  )
  onTestFinished(() => {
    reported.stop()
    vi.useRealTimers()
  })
  resolver.applyObservedStatus('a', 'ready', 'heuristic')
  vi.advanceTimersByTime(3000)
  expect(heard).toEqual(['ready'])
  activity.state = 'working'
  vi.advanceTimersByTime(3000)
  showsWork = false
  vi.advanceTimersByTime(3000)
  activity.state = 'waiting'
  vi.advanceTimersByTime(3000)
  shellInFront = true
  vi.advanceTimersByTime(3000)
  // One entry for each change: `ready` as observed, `running` once the agent works, `idle` when it
  // no longer shows work, `waits` for its question, and `idle` again because a shell in front
  // outweighs the question, which `activity` still reports.
  expect(heard).toEqual(['ready', 'running', 'idle', 'waits', 'idle'])
  expect(reported.snapshot()).toMatchObject([{ status: 'idle' }])
})

describe('a hook event belongs to', () => {
  const shell = { terminalId: 'shell', cwd: '/code' }
  const claude = { terminalId: 'claude', cwd: '/code', cliToolName: 'claude', cliSessionId: 'one' }
  const codex = { terminalId: 'codex', cwd: '/code', cliToolName: 'codex', cliSessionId: 'two' }

  // The conversation decides first, and `startedIn` only chooses among sessions that share it.
  // With an unknown conversation such as `new`, the folder and the agent must leave a single
  // session, even one that has another conversation on record. Folders are compared as written, so
  // `/code/` isn't `/code`.
  test.each<[string, TerminalEntry[], Partial<AgentHookEvent>, string | undefined]>([
    ['the session of its conversation', [codex, claude], { cliSessionId: 'one', cwd: '/else' }, 'claude'],
    [
      'the one of several with its conversation in which its agent was started',
      [claude, { ...claude, terminalId: 'again' }],
      { cliSessionId: 'one', startedIn: 'again' },
      'again',
    ],
    [
      'no other one, wherever it was started',
      [codex, claude],
      { cliSessionId: 'one', startedIn: 'codex' },
      'claude',
    ],
    ['the only session in its folder', [shell], { tool: 'codex', cliSessionId: 'new' }, 'shell'],
    [
      'the only one of its agent there',
      [shell, claude, codex],
      { tool: 'codex', cliSessionId: 'new' },
      'codex',
    ],
    ['none of several', [codex, { ...codex, terminalId: 'b' }], { tool: 'codex' }, undefined],
    ['none in another folder', [shell], { cwd: '/code/' }, undefined],
    ['none without a folder', [shell], { cwd: undefined }, undefined],
  ])('%s', (_, sessions, event, terminalId) => {
    entries = sessions
    tell('turn-end', event)
    expect(emitted.map(update => update.terminalId)).toEqual(terminalId ? [terminalId] : [])
  })
})

test('changes are told once, and the newest word is kept', () => {
  tell('permission', { detail: 'Bash' })
  now++
  tell('permission', { detail: 'Edit' })
  const first = { terminalId: 'a', status: 'ready', awaitingInput: true, source: 'hook' }
  // The second question changes only the detail, so it isn't emitted, but the snapshot has its
  // detail and its time.
  expect(emitted).toEqual([{ ...first, detail: 'Bash', at: now - 1 }])
  expect(resolver.snapshot()).toEqual([{ ...first, detail: 'Edit', at: now }])
  tell('turn-end')
  tell('session-end')
  expect(emitted.slice(1)).toMatchObject([{ status: 'ready', awaitingInput: false }, { status: 'idle' }])
  expect(resolver.getStatus('b')).toBeNull()
})

test('a question after an answer is another one', () => {
  tell('permission', { detail: 'Bash' })
  // Typing at a time after the first question marks it as answered, so `Edit` is emitted one
  // millisecond later. Nothing is typed after that, so the third question isn't told.
  typedAt = ++now
  now++
  for (const detail of ['Edit', 'the same once more']) tell('permission', { detail })
  expect(emitted.map(({ detail }) => detail)).toEqual(['Bash', 'Edit'])
})

test.each([
  ['a hook', 30 * MINUTE],
  ['a title', 30_000],
])('what a window guesses from the output waits until %s has been silent for long', (source, silence) => {
  if (source === 'a hook') tell('turn-start')
  else resolver.applyObservedStatus('a', 'running', 'osc')
  // The limit itself still belongs to the silence: at exactly 30 minutes after a hook, or 30
  // seconds after a title, the guess is dropped, and one millisecond later it is taken.
  now += silence
  resolver.applyObservedStatus('a', 'ready', 'heuristic')
  expect(resolver.getStatus('a')?.status).toBe('running')
  now++
  resolver.applyObservedStatus('a', 'ready', 'heuristic')
  expect(resolver.getStatus('a')).toMatchObject({ status: 'ready', source: 'heuristic' })
  // The other way round there is no wait: a hook replaces a guess made at the same moment.
  tell('turn-start')
  expect(resolver.getStatus('a')?.status).toBe('running')
})
