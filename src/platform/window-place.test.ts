/*
 * Checks that a window's place survives in its file and that a missing or damaged file leads back
 * to the first place.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { WindowPlace } from './window-place'

test('a window comes back where it was, whatever became of what was kept', () => {
  const folder = mkdtempSync(join(tmpdir(), 'place-'))
  const first = { width: 1200, height: 800 }
  // A new object each time, as after a restart, so that the place can only come from the file.
  const kept = () => new WindowPlace(folder, 'window.json', first)
  expect(kept().read()).toEqual(first)
  const place = { left: -300, top: 20, width: 900, height: 700 }
  kept().keep({ ...place, windowState: 'normal' })
  expect(kept().read()).toEqual(place)
  kept().keep({ ...place, windowState: 'maximized' })
  expect(kept().read()).toEqual({ ...place, windowState: 'maximized' })
  // The last one parses and has all four numbers, but its width is negative.
  for (const damaged of ['', '{}', 'null', '{"left":0,"top":0,"width":-1,"height":5}']) {
    writeFileSync(join(folder, 'window.json'), damaged)
    expect(kept().read()).toEqual(first)
  }
  rmSync(folder, { recursive: true })
})
