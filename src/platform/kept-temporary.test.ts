/*
 * Checks on real files in a fresh temporary folder that the paths of a browser's meeting place are
 * found, kept young and removed. The profile's link to the socket leads to all of them; they are
 * then touched every hour until the keeping is stopped.
 */
import {
  existsSync,
  lstatSync,
  lutimesSync,
  mkdirSync,
  mkdtempSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../../test/eventually'
import { keepTemporary, meetingPlace, removeMeetingPlace } from './kept-temporary'

test("a browser's meeting place is touched again and again, its links too", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kept-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const place = join(folder, 'place')
  mkdirSync(place)
  writeFileSync(join(place, 'SingletonSocket'), '')
  symlinkSync('9455079011585979631', join(place, 'SingletonCookie'))
  symlinkSync(join(place, 'SingletonSocket'), join(folder, 'SingletonSocket'))

  const kept = meetingPlace(folder)
  expect(kept).toEqual([join(place, 'SingletonSocket'), join(place, 'SingletonCookie'), place])
  expect(meetingPlace(place)).toEqual([])

  // Only the interval is faked: touches stamp the real time, which isFresh compares with
  // Date.now().
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const stop = keepTemporary(() => [...kept, join(folder, 'gone')])
  const isFresh = (path: string) => lstatSync(path).mtimeMs > Date.now() - 60_000
  for (let time = 0; time < 2; time++) {
    for (const path of kept) lutimesSync(path, 1, 1)
    vi.advanceTimersByTime(3_600_000)
    await eventually(() => expect(kept.filter(isFresh)).toEqual(kept))
  }
  stop()
  expect(vi.getTimerCount()).toBe(0)

  removeMeetingPlace(folder)
  expect(existsSync(place)).toBe(false)
  // The profile's link still names the folder that was just removed, so this call meets a missing
  // one and must not throw.
  removeMeetingPlace(folder)
})
