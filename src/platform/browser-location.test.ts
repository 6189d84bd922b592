/*
 * Checks the search on files in a temporary folder that is new for each test. Nothing is launched:
 * a file's place, its mode and, for snaps, its text decide. The fixed system folders are still
 * searched after those of PATH, so the tests play `chromium`, the first command tried, which then
 * wins over one installed on the machine.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { findBrowser, missingBrowserMessage, snapOf } from './browser-location'

let folder: string
const program = (name: string, mode = 0o755) => {
  const path = join(folder, name)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, '')
  chmodSync(path, mode)
  return path
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'browsers-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

test('ORVANE_BROWSER decides alone, as a path, an application or a command', () => {
  const own = program('own browser')
  program('chromium')
  expect(findBrowser({ PATH: folder, ORVANE_BROWSER: own })).toBe(own)
  expect(findBrowser({ PATH: folder, ORVANE_BROWSER: 'own browser' })).toBe(own)

  const edge = program('Microsoft Edge.app/Contents/MacOS/Microsoft Edge')
  // `basename` drops both the closing slash and `.app`, which leads to `Contents/MacOS/Microsoft
  // Edge`; the application folder itself fails `isFile`.
  expect(findBrowser({ PATH: folder, ORVANE_BROWSER: join(folder, 'Microsoft Edge.app/') })).toBe(edge)

  const env = { PATH: folder, ORVANE_BROWSER: join(folder, 'missing') }
  expect(findBrowser(env)).toBeUndefined()
  expect(missingBrowserMessage(env)).toContain(env.ORVANE_BROWSER)
})

test('a browser on the PATH is found; folders and files that cannot run are passed over', () => {
  // A folder passes the check for execution, so `isFile` has to rule it out; the file in `b` fails
  // that first check with 0o644.
  mkdirSync(join(folder, 'a', 'chromium'), { recursive: true })
  program('b/chromium', 0o644)
  const chromium = program('c/chromium')
  const PATH = ['a', 'b', 'c'].map(name => join(folder, name)).join(':')
  expect(findBrowser({ PATH }, 'linux')).toBe(chromium)
})

test('one from a snap comes after all others', () => {
  const script = program('a/chromium')
  writeFileSync(script, '#!/bin/sh\nexec /snap/bin/chromium "$@"\n')
  expect(snapOf(script)).toBe('chromium')
  const other = program('b/chromium')
  // `a` is first in PATH, but a program of a snap is returned only when nothing else is found.
  expect(findBrowser({ PATH: `${folder}/a:${folder}/b` }, 'linux')).toBe(other)
})

test("on macOS an application of the person's own comes before a command", () => {
  program('chromium')
  const chrome = program('Applications/Google Chrome.app/Contents/MacOS/Google Chrome')
  const env = { PATH: folder, HOME: folder }
  expect(findBrowser(env, 'darwin')).toBe(chrome)

  const edge = program('Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge')
  // Edge stands before Google Chrome in `MAC_BROWSERS`, so it wins until a browser used before is
  // passed in.
  expect(findBrowser(env, 'darwin')).toBe(edge)
  expect(findBrowser(env, 'darwin', chrome)).toBe(chrome)
  expect(findBrowser(env, 'darwin', join(folder, 'removed'))).toBe(edge)
})
