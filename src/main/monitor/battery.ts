/*
 * Asks `pmset` for the charge and turns to the folders of Linux when there is no such program.
 * Both ways lead to the same kind of answer, and failed reads become null or empty text instead of
 * errors.
 */
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { BatteryInfo } from '../../shared/system-info'
import { type CommandFailure, runProgram } from '../login-shell/run-command'

const TIME_LIMIT_MS = 3_000

/** Null without a battery, and when it can't be read. */
export async function readBattery(): Promise<BatteryInfo | null> {
  try {
    const { stdout } = await runProgram('pmset', ['-g', 'batt'], {
      signal: AbortSignal.timeout(TIME_LIMIT_MS),
    })
    return parseBattery(stdout)
  } catch (error) {
    // ENOENT means that the program doesn't exist here. A time-out or a bad exit status gives null
    // without a look at the Linux folders.
    return (error as CommandFailure).code === 'ENOENT' ? readLinuxBattery() : null
  }
}

/** Reads what `pmset -g batt` prints. */
function parseBattery(text: string): BatteryInfo | null {
  // Still text here, so a charge of "0" passes the check below.
  const percent = /(\d+)%/.exec(text)?.[1]
  if (!percent) return null
  // Without its first alternative, "not charging" would be read as "charging". Matched whole, it
  // ends up as 'unknown'.
  const status = /not charging|discharging|charging|charged/.exec(text)?.[0]
  return {
    percent: Number(percent),
    status: status === 'charging' || status === 'discharging' || status === 'charged' ? status : 'unknown',
    powerSource: text.includes('AC Power') ? 'AC' : 'Battery',
  }
}

const LINUX_STATUS: Readonly<Record<string, BatteryInfo['status']>> = {
  Charging: 'charging',
  Discharging: 'discharging',
  Full: 'charged',
}

/** Linux has a folder for each battery and each power supply. */
export async function readLinuxBattery(folder = '/sys/class/power_supply'): Promise<BatteryInfo | null> {
  const read = (...path: string[]) =>
    readFile(join(folder, ...path), 'utf8').then(
      text => text.trim(),
      () => '',
    )
  // The first battery with a readable charge is the answer; several are not added up.
  for (const name of await readdir(folder).catch(() => [])) {
    // Mice and keyboards have batteries, too.
    if ((await read(name, 'type')) !== 'Battery' || (await read(name, 'scope')) === 'Device') continue
    const percent = Number.parseInt(await read(name, 'capacity'), 10)
    if (Number.isNaN(percent)) continue
    const status = LINUX_STATUS[await read(name, 'status')] ?? 'unknown'
    return { percent, status, powerSource: status === 'discharging' ? 'Battery' : 'AC' }
  }
  return null
}
