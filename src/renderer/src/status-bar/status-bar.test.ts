/*
 * Checks which ports pass the filters, how the time until a reset is worded, and where the usage
 * levels begin.
 */
import { expect, test } from 'vitest'
import type { ListeningPort } from '../../../shared/listening-port'
import { shownPorts } from './shown-ports'
import { formatReset, usageLevel } from './usage'

/**
 * The pid repeats the port, as the filter doesn't look at it.
 */
const listening = (port: number, cwd = ''): ListeningPort => ({ port, pid: port, command: 'node', cwd })

test('lists the ports of the chosen range that nobody hid', () => {
  // 3000 and 9000 lie on the bounds and stay; 2999 and 9001 lie just outside.
  const ports = [2999, 3000, 5173, 9000, 9001].map(port => listening(port))
  const numbers = (settings: Parameters<typeof shownPorts>[1]) =>
    shownPorts(ports, settings).map(({ port }) => port)
  const portFilter = { enabled: true, minPort: 3000, maxPort: 9000 }
  expect(numbers({ portFilter, ignoredPorts: [5173] })).toEqual([3000, 9000])
  expect(numbers({ portFilter: { ...portFilter, enabled: false } })).toHaveLength(5)
  // A folder hides all of its name, and never a port whose folder isn't known.
  const folders = [listening(1, '/a/web'), listening(2, '/b/web'), listening(3), listening(4, '/a/api')]
  // Port 3 has an empty folder name and stays, although the ignored names include an empty one.
  expect(shownPorts(folders, { ignoredProcesses: ['web', ''] }).map(({ port }) => port)).toEqual([3, 4])
})

const MINUTE = 60
const HOUR = 60 * MINUTE

test.each([
  [25 * HOUR + 10 * MINUTE, 'resets in 1d 1h'],
  [24 * HOUR, 'resets in 1d 0h'],
  [HOUR + 24 * MINUTE + 30, 'resets in 1h 24m'],
  [59 * MINUTE, 'resets in 59m'],
  [-5, 'resetting now'],
])('%d seconds before its reset, a limit %s', (seconds, text) => {
  // Now is 1,000,000,000 ms, which is 1,000,000 s, so `seconds` is exactly the time left.
  expect(formatReset(1_000_000 + seconds, 1_000_000_000)).toBe(text)
})

// The used share is compared unrounded: 79.6 stays below a threshold of 80. A threshold of 0 turns
// the alert off, but 95 counts as reached regardless.
test.each([
  [79.6, 80, 'fine'],
  [80, 80, 'near'],
  [80, 0, 'fine'],
  [95, 0, 'reached'],
])('%d%% of a limit with an alert at %d is %s', (used, threshold, level) => {
  expect(usageLevel(used, threshold)).toBe(level)
  expect(formatReset(null)).toBe('reset time unknown')
})
