/*
 * Checks the readings of the machine in two ways. The functions that parse and calculate get fixed
 * texts and numbers; the whole reading runs against small shell scripts that stand in for the
 * system's programs. Those scripts lie in a temporary folder that comes first on the PATH, so they
 * have to be written before the reading starts. The last group also makes the sources fail, to
 * show that the rest of the reading still arrives.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { cpus, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { DEFAULT_SETTINGS } from '../../shared/records/settings'
import { openStore } from '../records/store'
import { readLinuxBattery } from './battery'
import { formatStorage, parseDiskUsage } from './disk'
import { parseFreeMemory } from './memory'
import { cpuUsageBetween, describeCores, parsePerfLevels } from './processor'
import { formatUptime, SystemMonitor } from './system-monitor'

describe('the processor', () => {
  const core = (user: number, nice: number, sys: number, irq: number, idle: number) => ({
    times: { user, nice, sys, irq, idle },
  })

  // The first core grew by 100, of which 70 idle, so it is 30 % busy. The third one's idle time
  // fell, which counts as no growth, and its single tick of work makes 100 %. Over all cores that
  // is 101 ticks: 21 of user and nice (20.8 %), 10 of sys and irq (9.9 %) and 70 idle (69.3 %).
  test('each core and the whole are as busy as their times have grown', () => {
    const before = [core(100, 10, 50, 5, 1000), core(7, 7, 7, 7, 7), core(50, 0, 0, 0, 500)]
    // The second one did not move, and the third one's idle time was counted back.
    const after = [core(110, 20, 55, 10, 1070), core(7, 7, 7, 7, 7), core(51, 0, 0, 0, 400)]
    expect(cpuUsageBetween(before, after)).toEqual({
      user: 20.8,
      sys: 9.9,
      idle: 69.3,
      total: 30.7,
      perCore: [30, 0, 100],
    })
    // Without any growth there is nothing to divide by, and the machine counts as idle.
    expect(cpuUsageBetween(before, before)).toEqual({
      user: 0,
      sys: 0,
      idle: 100,
      total: 0,
      perCore: [0, 0, 0],
    })
    // Readings with different numbers of cores can't be compared.
    expect(cpuUsageBetween(before, after.slice(1))).toBeNull()
    expect(cpuUsageBetween([], [])).toBeNull()
  })

  // The split is shown when there are exactly two numbers that add up to the count of cores and
  // the first isn't zero. Otherwise the plain count has to do.
  test.each([
    ['4\n6\n', 10, '10 cores (4 P + 6 E)'],
    ['8\n0\n', 8, '8 cores (8 P)'],
    ['4\n4\n', 10, '10 cores'],
    ['0\n8\n', 8, '8 cores'],
    ['8\n', 8, '8 cores'],
    ['4\n4\n0\n', 8, '8 cores'],
    ['4\nfour\n', 8, '8 cores'],
  ])('core levels %j of %i cores', (output, count, summary) => {
    expect(describeCores(count, parsePerfLevels(output))).toBe(summary)
  })
})

describe('the disk', () => {
  const HEADER = 'Filesystem 1024-blocks Used Available Capacity Mounted on\n'
  const ROOT = '/dev/disk3s1 482797652 9964984 241398826 4% /\n'
  const DATA = '/dev/disk3s5 482797652 1 48279765 90% /System/Volumes/Data\n'
  const USB = '/dev/disk9 1000000 1 2000000 1% /Volumes/My  Stick\n'

  // The data volume goes before the root, and the root before other disks, wherever they stand in
  // the list. Used is the total less what is available, not the printed column: for the root, 494
  // less 247 GB gives 247 GB and 50 %, although the row says 4 %.
  test.each([
    [ROOT + DATA, { total: '494 GB', used: '445 GB', available: '49 GB', usagePercent: '90%' }],
    [USB + ROOT, { total: '494 GB', used: '247 GB', available: '247 GB', usagePercent: '50%' }],
    [USB, { total: '1.0 GB', used: '0.0 GB', available: '1.0 GB', usagePercent: '0%' }],
    ['map auto_home 0 0 0 100% /System/Volumes/Data/home\nshort line\n', null],
  ])('reads %j', (rows, disk) => {
    expect(parseDiskUsage(HEADER + rows)).toEqual(disk)
  })

  // Whether there is a decimal depends on the value before rounding: 9.96 is below ten and keeps
  // it, 10.4 isn't and doesn't.
  test.each([
    [9.96e9, '10.0 GB'],
    [10.4e9, '10 GB'],
    [1234e9, '1.2 TB'],
  ])('%d bytes are %s', (bytes, text) => {
    expect(formatStorage(bytes)).toBe(text)
  })
})

test('on macOS, memory that keeps files at hand is free', () => {
  const printed = `Mach Virtual Memory Statistics: (page size of 16384 bytes)
Pages free:                               10000.
Pages active:                            400000.
Pages purgeable:                           2000.
File-backed pages:                       300000.
`
  // 10,000 free, 2,000 purgeable and 300,000 file-backed pages make 312,000; active pages don't
  // count. The page size comes from the heading.
  expect(parseFreeMemory(printed)).toBe(312_000 * 16_384)
  expect(parseFreeMemory('')).toBeNull()
})

// Seconds are cut off, not rounded. Days appear from the first one on, and the hours then stay
// even when they are 0.
test.each([
  [59, '0h 0m'],
  [11_220, '3h 7m'],
  [86_400, '1d 0h 0m'],
  [173_100, '2d 0h 5m'],
])('%i seconds since the start are %s', (seconds, text) => {
  expect(formatUptime(seconds)).toBe(text)
})

describe('a whole reading', () => {
  let folder: string
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'system-monitor-'))
    // In front of the real PATH, so that the scripts win, while programs without a script are
    // still found.
    vi.stubEnv('PATH', `${folder}:${process.env['PATH']}`)
  })
  afterEach(() => {
    vi.unstubAllEnvs()
    vi.restoreAllMocks()
    rmSync(folder, { recursive: true })
  })

  const program = (name: string, script: string) => {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`)
    chmodSync(join(folder, name), 0o755)
  }

  const read = (activity = () => ({ working: 2, waiting: 1 })) => {
    const store = openStore(join(folder, 'config.json'), folder)
    const session = { id: 's', name: 'Terminal', cwd: '/app', type: 'regular' as const }
    const workspace = { id: 'w', name: 'app', path: '/app', sessions: [session], createdAt: 0 }
    // A worktree is stored as a workspace with a parent. Its session counts, but it doesn't count
    // as a workspace, hence two sessions and one workspace below.
    const worktree = { ...workspace, id: 'tree', parentWorkspaceId: 'w' }
    store.set('settings', DEFAULT_SETTINGS)
    store.set('workspaces', [workspace, worktree])
    return new SystemMonitor(store, activity).getSystemInfo()
  }

  test.each([
    ['AC', '94%; charging; 0:32 remaining', 94, 'charging'],
    ['Battery', '85%; discharging; 5:12 remaining', 85, 'discharging'],
    ['AC', '100%; charged; 0:00 remaining', 100, 'charged'],
    ['AC', '80%; AC attached; not charging', 80, 'unknown'],
  ])('with %s power and a battery at "%s"', async (powerSource, words, percent, status) => {
    // Nobody waits for long, and the machine may be busy.
    const { timeout } = AbortSignal
    vi.spyOn(AbortSignal, 'timeout').mockImplementation(ms => timeout(20 * ms))
    program(
      'pmset',
      `echo "Now drawing from '${powerSource} Power'"; echo " -InternalBattery-0 (id=123)	${words} present: true"`,
    )
    // Answers this one question alone. All cores are on the first level and none on the second, so
    // the summary names P cores only.
    program(
      'sysctl',
      `[ "$*" = "-n hw.perflevel0.logicalcpu hw.perflevel1.logicalcpu" ] && echo ${cpus().length} && echo 0`,
    )
    const info = await read()
    expect(info.battery).toEqual({ percent, status, powerSource })
    expect(info.cpu.coreSummary).toBe(`${cpus().length} cores (${cpus().length} P)`)
    expect(info.cpu.perCore).toHaveLength(cpus().length)
    expect(info.terminal).toEqual({
      activeSessionCount: 2,
      workspaceCount: 1,
      workingCount: 2,
      waitingCount: 1,
    })
    expect(info.disk.usagePercent).toMatch(/^\d+%$/)
  })

  test('goes on without whatever can’t be read', async () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {})
    program('pmset', 'echo "Now drawing from \'AC Power\'"')
    // With `exec`, the `sleep` takes the place of the shell, so ending the program leaves no child
    // behind.
    program('sysctl', 'exec sleep 60')
    program('df', 'exit 1')
    const info = await read(() => {
      throw new Error('no screen')
    })
    expect(info.battery).toBeNull()
    expect(info.disk).toEqual({ total: '-', used: '-', available: '-', usagePercent: '-' })
    expect(info.cpu.coreSummary).toBe(`${cpus().length} cores`)
    expect(info.terminal).toMatchObject({ activeSessionCount: 2, workingCount: 0, waitingCount: 0 })
    // One of the two is the activity that throws.
    expect(log.mock.calls.filter(([text]) => text.startsWith('[SystemMonitor]'))).toHaveLength(2)
  })

  test('Linux tells of its battery in files', async () => {
    const supply = (name: string, facts: Record<string, string>) => {
      mkdirSync(join(folder, name))
      for (const [fact, value] of Object.entries(facts)) writeFileSync(join(folder, name, fact), `${value}\n`)
    }
    expect(await readLinuxBattery(folder)).toBeNull()
    supply('AC', { type: 'Mains', online: '1' })
    // The battery of a device such as a mouse isn't the machine's, so the answer is still null
    // with this one alone.
    supply('BAT-mouse', { type: 'Battery', scope: 'Device', capacity: '12', status: 'Discharging' })
    expect(await readLinuxBattery(folder)).toBeNull()
    supply('BAT0', { type: 'Battery', capacity: '80', status: 'Not charging' })
    expect(await readLinuxBattery(folder)).toEqual({ percent: 80, status: 'unknown', powerSource: 'AC' })
  })
})
