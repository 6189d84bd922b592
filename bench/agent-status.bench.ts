import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { claudeStateOf } from '../src/main/agent-programs/claude/registry'
import { inWordsOfCard } from '../src/main/composition/status'
import { AgentActivities } from '../src/main/status/agent-activities'
import { SessionScreenStatusPoller } from '../src/main/status/session-screen-status-poller'
import { UnseenDone } from '../src/main/status/unseen-done'
import { startControlApi } from './control-api-service'
import type { Measurement } from './measurement'

const SESSIONS = 50
const SECONDS = 10
/** Code that ran a few hundred times only is ten times as slow. An Orvane that was started a few minutes ago is past that. */
const WARM_UP_ROUNDS = 200
const ROWS = 40
/** No sign of an agent, so that every row is looked at. */
const PRINT =
  'i=0; while :; do i=$((i+1)); echo "$i the quick brown fox jumps over the lazy dog and on it goes"; sleep 0.2; done\r'

/** What it costs to judge what the agents do, while all of them print. */
export default async function agentStatus(): Promise<Measurement[]> {
  const { log } = console
  console.log = () => {}
  const folder = mkdtempSync(join(tmpdir(), 'agent-status-'))
  const { host, mirror, ids, agentOf } = startControlApi(folder, SESSIONS)
  const readings = { count: 0 }
  const screens = {
    ids: () => mirror.ids(),
    has: (id: string) => mirror.has(id),
    hasExited: (id: string) => mirror.hasExited(id),
    lastOutputAt: (id: string) => mirror.lastOutputAt(id),
    typedAt: (id: string) => host.typedAt(id),
    takesPastesSince: () => 0,
    awaitsMessage: (id: string) => mirror.awaitsMessage(id),
    screenStatus: (id: string) => {
      readings.count++
      return inWordsOfCard(mirror, id, agentOf)
    },
  }
  process.env['CLAUDE_CONFIG_DIR'] = folder
  mkdirSync(join(folder, 'sessions'))
  writeFileSync(join(folder, 'sessions', `${process.pid}.json`), '{"status":"idle"}')
  const activities = new AgentActivities({
    screens: () => screens,
    ownState: () => claudeStateOf({ pid: process.pid, startedAt: 0 }),
    told: () => null,
    isShellInFront: () => false,
    lastTurnError: () => null,
    subAgentsWork: () => false,
  })
  const unseenDone = new UnseenDone(() => null)
  const poller = new SessionScreenStatusPoller({ screens, activities, unseenDone, publish() {} })
  try {
    for (const id of ids) {
      host.createTerminal(id, tmpdir(), 120, ROWS, '/bin/sh')
      host.writeInput(id, PRINT)
    }
    // The cursor's row is empty.
    while (mirror.ids().some(id => mirror.screen(id).length < ROWS - 1)) await wait(100)
    for (let round = 0; round < WARM_UP_ROUNDS; round++) for (const id of mirror.ids()) activities.read(id)
    poller.tick()
    readings.count = 0
    let microseconds = 0
    for (let second = 0; second < SECONDS; second++) {
      await wait(1000)
      poller.tick()
      // That look found a processor that had slept, whose caches hold nothing of this: ten times the work itself, on any code.
      // Nor does it count what else runs on this machine.
      const before = process.cpuUsage()
      for (const id of mirror.ids()) activities.read(id)
      const { user, system } = process.cpuUsage(before)
      microseconds += user + system
    }
    if (readings.count !== 2 * SESSIONS * SECONDS) throw new Error('Some sessions did not print')
    return [
      {
        name: `judging ${SESSIONS} sessions that all print, once`,
        value: microseconds / 1000 / SECONDS,
        unit: 'ms',
        atMost: 3,
      },
    ]
  } finally {
    await host.killAll()
    mirror.disposeAll()
    rmSync(folder, { recursive: true })
    delete process.env['CLAUDE_CONFIG_DIR']
    console.log = log
  }
}
