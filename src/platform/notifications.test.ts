import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Notifications } from './notifications'
import type { WindowLayer } from './windows'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-notifications-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

/** Shows a notification with a program that writes down its arguments and then does as `script` says. */
async function show(script: string | null) {
  const program = join(folder, 'notify')
  const log = join(folder, 'log')
  writeFileSync(log, '')
  if (script !== null) {
    writeFileSync(program, `#!/bin/sh\nprintf '%s|' "$@" >> ${log}\n${script}\n`)
    chmodSync(program, 0o700)
  }
  const onPress = vi.fn()
  const send = vi.fn(async () => {})
  const windows = { all: () => [{ hasCrashed: false, send }], on: () => {} } as unknown as WindowLayer
  const options = { record: null, program, name: 'Orvane', picture: '/icon.svg', onPress }
  await new Notifications(windows, options).show({ title: '-done', body: 'a < b & "c"' })
  return {
    words: readFileSync(log, 'utf8'),
    isPressed: onPress.mock.calls.length > 0,
    byBrowser: send.mock.calls.length,
  }
}

const WORDS = '--app-name|Orvane|--icon|/icon.svg|--|-done|a &lt; b &amp; "c"|'

test.each([
  ['is pressed', 'echo default', `--action|default=Show|${WORDS}`, true, 0],
  ['is closed', '', `--action|default=Show|${WORDS}`, false, 0],
  [
    'is shown by an older program',
    '[ "$1" != --action ]',
    `--action|default=Show|${WORDS}${WORDS}`,
    false,
    0,
  ],
  ['finds no program', null, '', false, 1],
])('a notification that %s', async (_, script, words, isPressed, byBrowser) => {
  expect(await show(script)).toEqual({ words, isPressed, byBrowser })
})
