/*
 * Drives `PowerMonitor` with fake timers, a counter for the time since boot and a made-up
 * registry, so that hours pass at once. `run` moves both clocks together, while a sleep raises the
 * counter without a tick in between. Listeners have to be there before time runs, as events aren't
 * kept for later.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { PowerMonitor } from './power'

let secondsSinceBoot = 1000
/** Time that passes while the process runs; what it sleeps through is added to `secondsSinceBoot` alone. */
const run = async (seconds: number) => {
  // Second by second, because a tick reads the counter: raised by 30 at once, it would show the
  // first tick a gap of 30,000 ms, more than the 25,000 that pass for being awake.
  for (let passed = 0; passed < seconds; passed++) {
    secondsSinceBoot++
    await vi.advanceTimersByTimeAsync(1000)
  }
}
const heardBy = (monitor: PowerMonitor) => {
  const heard: unknown[][] = []
  monitor.on('suspend', at => heard.push(['suspend', at]))
  monitor.on('resume', () => heard.push(['resume']))
  monitor.on('unlock-screen', () => heard.push(['unlock-screen']))
  return heard
}

beforeEach(() => vi.useFakeTimers({ now: 1_000_000_000 }))
afterEach(() => vi.useRealTimers())

test('a machine that slept reports since when, and a clock that was set reports nothing', async () => {
  const monitor = new PowerMonitor(
    'linux',
    () => 0,
    () => secondsSinceBoot,
  )
  const heard = heardBy(monitor)
  monitor.start()
  await run(20)
  vi.setSystemTime(Date.now() + 3_600_000)
  await run(20)
  expect(heard).toEqual([])

  const asleepAt = Date.now()
  secondsSinceBoot += 600
  vi.setSystemTime(asleepAt + 600_000)
  await run(5)
  expect(heard).toEqual([['suspend', expect.any(Number)], ['resume']])
  // The tick after waking sees a gap of 605 s and counts back from its own time. That leads to the
  // last tick before the sleep, which can lie up to 5 s earlier.
  expect(Math.abs((heard[0]![1] as number) - asleepAt)).toBeLessThanOrEqual(5000)

  monitor.stop()
  secondsSinceBoot += 600
  await run(10)
  expect(heard).toHaveLength(2)
})

test('macOS tells idle time and unlocking', async () => {
  let locked = false
  const registry = async (args: string[]) =>
    args.includes('IOHIDSystem')
      ? '  | {\n  |   "HIDIdleTime" = 125900000000\n'
      : `"IOConsoleUsers" = ({"kCGSSessionOnConsoleKey"=Yes${locked ? ',"CGSSessionScreenIsLocked"=Yes' : ''}})`
  const monitor = new PowerMonitor(
    'darwin',
    () => Date.now(),
    () => secondsSinceBoot,
    registry,
  )
  const heard = heardBy(monitor)
  monitor.start()
  await run(10)
  expect(monitor.idleSeconds()).toBe(125)
  locked = true
  // The registry is read at the first tick and every sixth after it, here at 5, 35 and 65 s, so
  // each run of 30 s holds one look.
  await run(30)
  expect(heard).toEqual([])
  locked = false
  await run(30)
  expect(heard).toEqual([['unlock-screen']])
  monitor.stop()
})

test('elsewhere, our own windows tell how long nobody used them', () => {
  const usedAt = Date.now()
  const monitor = new PowerMonitor('linux', () => usedAt)
  vi.setSystemTime(usedAt + 125_900)
  expect(monitor.idleSeconds()).toBe(125)
})
