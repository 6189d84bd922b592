/*
 * Checks the text of the desktop entry and the rule for overwriting its file. The first test
 * builds entries from made-up environments; the second lets keepEntry work in a real temporary
 * folder, where the checksum line at the end decides whether a file may be replaced.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { desktopEntry, keepEntry } from './desktop-entry'

const installed = { name: 'Orvane', isPackaged: true, resourcesFolder: '/opt/my "tools"/orvane/dist' }

test.each([
  [{ DISPLAY: ':0' }, '/usr/bin/chromium', 'orvane.localhost'],
  [
    { DISPLAY: ':0', WAYLAND_DISPLAY: 'w', XDG_SESSION_TYPE: 'wayland' },
    '/usr/bin/chromium',
    'chrome-orvane.localhost__-Default',
  ],
  [{ WAYLAND_DISPLAY: 'w' }, '/usr/bin/microsoft-edge', 'msedge-orvane.localhost__-Default'],
])('the entry for %j and %s names the windows %s', (env, browser, name) => {
  const entry = desktopEntry(installed, browser, env)
  expect(entry).toContain(`\nStartupWMClass=${name}\n`)
  // asArgument puts a backslash before each quote and asValue doubles it, so Exec holds two
  // backslashes there; TryExec goes through asValue alone and keeps bare quotes.
  expect(entry).toContain(
    '\nExec="/opt/my \\\\"tools\\\\"/orvane/orvane"\nTryExec=/opt/my "tools"/orvane/orvane\n',
  )
})

test('an entry is kept current, and left alone once the person has changed it', () => {
  const folder = mkdtempSync(join(tmpdir(), 'entry-'))
  const file = join(folder, 'applications/orvane.desktop')
  const [before, now] = ['/old', '/new'].map(place =>
    desktopEntry({ ...installed, resourcesFolder: `${place}/dist` }, undefined, {}),
  )
  const read = () => readFileSync(file, 'utf8')
  keepEntry(file, before!)
  keepEntry(file, now!)
  expect(read()).toBe(now)
  // The checksum line stays while the text above it changes, so the two no longer match.
  const hidden = now!.replace('Terminal=', 'NoDisplay=true\nTerminal=')
  for (const own of [hidden, '', '[Desktop Entry]\nName=Mine\n']) {
    writeFileSync(file, own)
    keepEntry(file, before!)
    expect(read()).toBe(own)
  }
  rmSync(folder, { recursive: true })
})
