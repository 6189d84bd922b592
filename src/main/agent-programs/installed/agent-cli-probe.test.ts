/*
 * Runs the check for installed agents with a real bash in a temporary home folder, then with a
 * made-up shell that gives fixed answers, and tests the cache in front of it. The hooks give each
 * test its own HOME and a short PATH, and undo them afterwards.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { unknownAgentCliStatuses } from '../../../shared/agent-links'
import { AGENT_KINDS } from '../../../shared/agents'
import { AgentCliChecker } from './agent-cli-checker'
import { checkAgentClis, parseAgentCliFake } from './agent-cli-probe'

let home: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'installed-'))
  vi.stubEnv('HOME', home)
  // With the machine's own PATH, an agent installed there could be found and spoil the expected
  // "missing".
  vi.stubEnv('PATH', '/usr/bin:/bin')
})
afterEach(() => {
  vi.unstubAllEnvs()
  vi.useRealTimers()
  rmSync(home, { recursive: true })
})

test('a real shell finds what its profile offers, and what only its interactive files do', async () => {
  writeFileSync(join(home, 'codex'), '#!/bin/sh\n')
  chmodSync(join(home, 'codex'), 0o755)
  // The greeting must not disturb the parsing. `command -v` finds functions too, so the first
  // shell reports claude. Bash sets PS1 just for interactive shells, so codex is in the PATH in
  // the second run only.
  writeFileSync(join(home, '.profile'), 'echo Hello; claude() { :; }\n[ -n "$PS1" ] && PATH="$HOME:$PATH"\n')
  expect(await checkAgentClis('/bin/bash')).toEqual({
    ...Object.fromEntries(AGENT_KINDS.map(kind => [kind, 'missing'])),
    claude: 'installed',
    codex: 'installed',
  })
})

test.each([
  ['found by the second shell only', 'ORVA_MISSING_agy', 'ORVA_FOUND_agy', 'installed'],
  ['missing in both', 'ORVA_MISSING_agy', 'ORVA_MISSING_agy', 'missing'],
  ['missing in the first, no word from the second', 'ORVA_MISSING_agy', '', 'unknown'],
  ['no word from the first', '', 'ORVA_MISSING_agy', 'unknown'],
  ['missing in the first, and the second failed', 'ORVA_MISSING_agy', null, 'unknown'],
])('%s', async (_, first, second, status) => {
  const answers = [first, second]
  const run = vi.fn(async (_shell: string, args: string[]) => {
    const answer = answers.shift()
    if (answer === null) throw new Error('shell check timed out')
    const others = AGENT_KINDS.filter(kind => kind !== 'agy').map(kind => `ORVA_FOUND_${kind}`)
    return args[0] === '-l' ? [answer, ...others].join('\n') : answer!
  })
  expect((await checkAgentClis('zsh', run)).agy).toBe(status)
  // The second call's arguments are -i, -l, -c and the script, hence index 3. The script leaves
  // out claude, which the first shell found.
  expect(run.mock.lastCall?.[1][3]).not.toContain('claude')
})

test('a shell that hangs is given up', async () => {
  writeFileSync(join(home, '.profile'), 'sleep 60\n')
  // Just the timeouts are faked, so the real shell process runs on while 6 seconds pass at once,
  // one time for each of the two shells.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const statuses = checkAgentClis('/bin/bash')
  await vi.advanceTimersByTimeAsync(6000)
  await vi.advanceTimersByTimeAsync(6000)
  expect(await statuses).toEqual(unknownAgentCliStatuses())
})

test('everybody shares one probe for a minute; a failed one is not kept', async () => {
  let now = 0
  const probe = vi.fn(async () => parseAgentCliFake('claude=installed'))
  const checker = new AgentCliChecker(probe, () => now)
  probe.mockRejectedValueOnce(new Error('no shell'))
  expect((await checker.get()).claude).toBe('unknown')
  const answers = await Promise.all([checker.get(), checker.get()])
  expect(answers.map(({ claude }) => claude)).toEqual(['installed', 'installed'])
  // The result was stored at 0, so an age of 59,999 is still under the limit and 60,000 is not.
  // The failed probe, the shared one and the last one make three.
  now = 59_999
  await checker.get()
  expect(probe).toHaveBeenCalledTimes(2)
  now = 60_000
  await checker.get()
  expect(probe).toHaveBeenCalledTimes(3)
})

test('the fixed answer for tests passes over what it does not know', () => {
  expect(parseAgentCliFake('claude=installed, codex = missing,gemini=installed,agy=maybe')).toEqual({
    ...unknownAgentCliStatuses(),
    claude: 'installed',
    codex: 'missing',
  })
})
