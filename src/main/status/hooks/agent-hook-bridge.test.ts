/*
 * Drives an AgentHookBridge over a spool folder of its own with a clock that stands still. A test
 * puts files there with `leave`, calls `drain` by hand, then compares the events that the listener
 * gathered in `heard` and the files that remain. Only the last test calls `start`, so the others
 * depend on neither the watcher nor the timer.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../../test/eventually'
import { AgentHookBridge } from './agent-hook-bridge'
import type { AgentHookEvent } from './agent-hook-event'

const NOW = 1_700_000_000_000

let spool: string
let bridge: AgentHookBridge
let heard: AgentHookEvent[]

beforeEach(() => {
  spool = mkdtempSync(join(tmpdir(), 'spool-'))
  bridge = new AgentHookBridge(spool, () => NOW)
  heard = []
  bridge.on('agent-event', event => heard.push(event))
})
afterEach(() => {
  bridge.stop()
  vi.restoreAllMocks()
  rmSync(spool, { recursive: true, force: true })
})

/**
 * Both the file's time and the bridge's clock are counted from NOW, so an age is exact: with 6
 * `secondsAgo` the bridge sees a file of 6000 ms. `utimesSync` takes seconds, hence the division.
 */
function leave(name: string, content: string | object, secondsAgo = 0): void {
  const path = join(spool, name)
  writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content))
  const time = NOW / 1000 - secondsAgo
  utimesSync(path, time, time)
}
const hook = (payload: unknown, source = 'claude-hook') => ({ orvane: { source }, payload })
const stop = (id: string) => hook({ hook_event_name: 'Stop', session_id: id })
const ids = () => heard.map(event => event.cliSessionId)

const claude = { tool: 'claude', at: NOW }
const codex = { tool: 'codex', kind: 'turn-end', at: NOW }

// Null stands for no event, but the file must be gone all the same: what is whole and unknown is
// used up, too. A `session_id` of 5 is left out because it is no string, and "constructor" must
// not be found on the prototype of the event map.
test.each([
  [
    hook({
      hook_event_name: 'PermissionRequest',
      session_id: 's',
      cwd: '/code',
      tool_name: 'Bash',
      message: 'x',
    }),
    { ...claude, kind: 'permission', cliSessionId: 's', cwd: '/code', detail: 'Bash' },
  ],
  [
    hook({ hook_event_name: 'Notification', message: 'Hello', tool_name: 'x' }),
    { ...claude, kind: 'notification', detail: 'Hello' },
  ],
  [
    hook({ hook_event_name: 'SessionStart', source: 'clear' }),
    { ...claude, kind: 'session-start', beganBy: 'clear' },
  ],
  [hook({ hook_event_name: 'UserPromptSubmit', session_id: 5 }), { ...claude, kind: 'turn-start' }],
  [
    hook({ 'thread-id': 't', 'last-assistant-message': 'x'.repeat(500) }, 'codex-notify'),
    { ...codex, cliSessionId: 't', detail: 'x'.repeat(200) },
  ],
  [hook({ type: 'agent-turn-complete' }, 'codex-notify'), codex],
  [hook({ type: 'approval-requested' }, 'codex-notify'), null],
  [hook({ 'thread-id': 'hidden', 'last-assistant-message': '{"title": "Mend it"}' }, 'codex-notify'), null],
  [hook({ hook_event_name: 'PreToolUse' }), null],
  [hook({ hook_event_name: 'constructor' }), null],
  [hook({ hook_event_name: 'Stop' }, 'another'), null],
  [hook('Stop'), null],
  [hook(null), null],
  ['[]', null],
])('takes %j', async (content, event) => {
  leave('ev-1', content)
  await bridge.drain()
  expect(heard).toEqual(event ? [event] : [])
  expect(readdirSync(spool)).toEqual([])
})

test('hands on what the status line knows', async () => {
  const listener = vi.fn()
  bridge.on('claude-statusline', listener)
  leave('ev-1', hook({ model: {} }, 'claude-statusline'))
  await bridge.drain()
  expect(listener.mock.calls).toEqual([[{ model: {} }]])
})

test('tells the oldest first, 200 at once, whatever else lies there', async () => {
  // Empty files come first by age but are not told, so they must not use up the 200 of a drain.
  for (let index = 0; index < 250; index++) leave(`ev-empty${index}`, '', 3600)
  // Names run against times: index 0 is the oldest and is called `ev-999`. Sorting by name would
  // turn the order round.
  for (let index = 0; index < 450; index++) leave(`ev-${999 - index}`, stop(`${index}`), 1000 - index)
  for (const count of [200, 400, 450]) {
    await bridge.drain()
    expect(ids()).toEqual(Array.from({ length: count }, (_, index) => `${index}`))
  }
  expect(readdirSync(spool)).toHaveLength(250)
})

test('waits for no pipe that lies there', async () => {
  // Nobody writes to this pipe, so reading it would never end and the drain would hang.
  execFileSync('mkfifo', [join(spool, 'ev-0')])
  leave('ev-1', stop('a'))
  await bridge.drain()
  expect(ids()).toEqual(['a'])
})

test('waits for files that are still being written, and deletes those that never will be whole', async () => {
  // The limit is 5 seconds: at 4 the broken file may still grow, at 6 it is given up.
  leave('ev-young', '{', 4)
  leave('ev-old', '{', 6)
  leave('other', stop('x'))
  await bridge.drain()
  expect(readdirSync(spool).sort()).toEqual(['ev-young', 'other'])
  leave('ev-young', stop('whole'))
  await bridge.drain()
  expect(ids()).toEqual(['whole'])
})

test('goes on when a listener fails', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  // This listener comes after the one from `beforeEach`, so "a" is already in `heard` when it
  // throws. What is tested is that "b" still follows.
  bridge.once('agent-event', () => {
    throw new Error('Sorry')
  })
  leave('ev-1', stop('a'), 2)
  leave('ev-2', stop('b'), 1)
  await bridge.drain()
  expect(ids()).toEqual(['a', 'b'])
  expect(log).toHaveBeenCalledWith('[AgentHookBridge] Failed to dispatch event:', expect.any(Error))
})

test('hears of new files by itself, also in a folder that it makes', async () => {
  rmSync(spool, { recursive: true })
  bridge.start()
  expect(existsSync(spool)).toBe(true)
  leave('ev-1', stop('a'))
  await eventually(() => expect(ids()).toEqual(['a']))
})
