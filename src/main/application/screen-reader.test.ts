/*
 * Puts a small script in the place of the program that is asked about the screen reader, and
 * checks how its output and exit status are read. A fresh folder is the whole PATH, so the
 * machine's own settings can't answer.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { hasScreenReader } from './screen-reader'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-desktop-'))
  vi.stubEnv('PATH', folder)
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

test.each([
  ['GNOME says yes', 'gsettings', 'echo true', true],
  ['GNOME says no', 'gsettings', 'echo false', false],
  ['GNOME has no such key', 'gsettings', 'echo "No such key" >&2; exit 1', false],
  ['the Mac says yes', 'defaults', 'echo 1', true],
  ['the Mac says no', 'defaults', 'echo 0', false],
  ['no desktop can be asked', 'other', '', false],
])('%s', async (_, program, answer, isOn) => {
  // In the last case only `other` exists, so `gsettings` can't be started, which must count as no.
  writeFileSync(join(folder, program), `#!/bin/sh\n${answer}\n`, { mode: 0o755 })
  expect(await hasScreenReader(program === 'defaults')).toBe(isOn)
})
