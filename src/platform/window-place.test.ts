import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { WindowPlace } from './window-place'

test('the main window comes back where it was, whatever became of what was kept', () => {
  const folder = mkdtempSync(join(tmpdir(), 'place-'))
  const first = { width: 1200, height: 800 }
  expect(new WindowPlace(folder).read()).toEqual(first)
  const place = { left: -300, top: 20, width: 900, height: 700 }
  new WindowPlace(folder).keep({ ...place, windowState: 'normal' })
  expect(new WindowPlace(folder).read()).toEqual(place)
  new WindowPlace(folder).keep({ ...place, windowState: 'maximized' })
  expect(new WindowPlace(folder).read()).toEqual({ ...place, windowState: 'maximized' })
  for (const damaged of ['', '{}', 'null', '{"left":0,"top":0,"width":-1,"height":5}']) {
    writeFileSync(join(folder, 'window.json'), damaged)
    expect(new WindowPlace(folder).read()).toEqual(first)
  }
  rmSync(folder, { recursive: true })
})
