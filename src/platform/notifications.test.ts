/*
 * Runs Notifications against small shell scripts that stand in for the system's notifying program,
 * in a folder made anew for each test. The scripts write their arguments or process ids to files,
 * which the tests read back, while mocks count presses and what was sent to a browser window. What
 * a script prints and how it exits decides what Notifications takes to have happened.
 */
import { EventEmitter } from 'node:events'
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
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

/** Notifications by a program that does as `script` says; without one, the browser shows them. */
function notificationsBy(script: string | null, scripts: string | null = null, entry: string | null = null) {
  const program = join(folder, 'notify')
  // With null no file is written, so the path of the program leads nowhere.
  if (script !== null) {
    writeFileSync(program, `#!/bin/sh\n${script}\n`)
    chmodSync(program, 0o700)
  }
  const onPress = vi.fn()
  // A value of false stands for a notification that wasn't pressed; a test that wants a press
  // answers true once.
  const send = vi.fn(async () => ({ result: { value: false } }))
  const all = scripts ? [] : [{ hasCrashed: false, send }]
  const window = new EventEmitter()
  // Hands over the one window at once, whatever event is asked for, so that comeToFront reaches
  // those who listen to it.
  const on = (_: string, hear: (window: EventEmitter) => void) => hear(window)
  const windows = { all: () => all, on } as unknown as WindowLayer
  const options = {
    record: null,
    program: scripts ? null : program,
    scripts,
    entry: () => entry,
    name: 'Orvane',
    picture: '/icon.svg',
    onPress,
  }
  const notifications = new Notifications(windows, options)
  return { notifications, onPress, send, comeToFront: () => window.emit('focus') }
}

async function show(script: string | null) {
  const log = join(folder, 'log')
  writeFileSync(log, '')
  // printf repeats its format for each argument, so a bar ends every one, and a second call is
  // logged behind the first. The script comes last because its exit status becomes the program's.
  const noted = script === null ? null : `printf '%s|' "$@" >> ${log}\n${script}`
  const { notifications, onPress, send } = notificationsBy(noted)
  await notifications.show({ title: '-done', body: 'a < b & "c"' })
  return {
    words: readFileSync(log, 'utf8'),
    isPressed: onPress.mock.calls.length > 0,
    byBrowser: send.mock.calls.length,
  }
}

/**
 * The body arrives with < and & escaped but its quotes as they were. The title begins with a dash,
 * so it has to stand behind the "--".
 */
const WORDS = '--app-name|Orvane|--icon|/icon.svg|--|-done|a &lt; b &amp; "c"|'

// The older program fails when its first argument is --action and succeeds without it. It is
// therefore called twice, and the words are logged a second time without the action.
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

test('one of the browser’s leads to what it is about when it is pressed', async () => {
  const { notifications, onPress, send } = notificationsBy(null)
  const lead = vi.fn()
  await notifications.show({ title: 'Agent needs you', body: '', onPress: lead })
  // The first notification was answered with false, so only this second one can call lead.
  send.mockResolvedValueOnce({ result: { value: true } })
  await notifications.show({ title: 'Agent needs you', body: '', onPress: lead })
  await expect.poll(() => lead.mock.calls.length).toBe(1)
  expect(onPress).toHaveBeenCalledTimes(1)
})

test('on GNOME, the window that comes to the front right after a notification shows what that was about', async () => {
  // The clock stands still until the test moves it, so how long the scripts take doesn't matter.
  vi.spyOn(performance, 'now').mockReturnValue(10_000)
  const { notifications, comeToFront } = notificationsBy(
    '[ "$1 $2 $3" = "--wait --hint string:desktop-entry:orvane" ]',
    null,
    'orvane',
  )
  const lead = vi.fn()
  const notification = { title: 'Agent needs you', body: '', onPress: lead }
  await notifications.show(notification)
  expect(lead).not.toHaveBeenCalled()
  comeToFront()
  // A notification leads somewhere once; coming to the front again must not repeat it.
  comeToFront()
  expect(lead).toHaveBeenCalledTimes(1)
  // The window may be there first.
  await notifications.show(notification)
  expect(lead).toHaveBeenCalledTimes(2)
  // The window last came to the front at 10,000, two seconds before this notification, and does so
  // again one second after it. Neither is close enough, so the count stays at 2.
  vi.mocked(performance.now).mockReturnValue(12_000)
  await notifications.show(notification)
  vi.mocked(performance.now).mockReturnValue(13_000)
  comeToFront()
  expect(lead).toHaveBeenCalledTimes(2)
  vi.restoreAllMocks()
})

test('without a window, macOS shows a notification, whose texts are no part of a script', async () => {
  const words = join(folder, 'words')
  // The first six arguments are dropped; what is left are the name, the title and the body, each
  // an argument of its own. The words are moved into place once complete, since the test reads the
  // file as soon as it exists.
  const { notifications } = notificationsBy(
    `shift 6; printf '%s|' "$@" > ${words}.new; mv ${words}.new ${words}`,
    join(folder, 'notify'),
  )
  expect(notifications.isSupported).toBe(true)
  await notifications.show({ title: '-e', body: '" & (do shell script "id")' })
  await expect.poll(() => existsSync(words)).toBe(true)
  expect(readFileSync(words, 'utf8')).toBe('Orvane|-e|" & (do shell script "id")|')
})

test('only the newest five wait to be pressed, and none once Orvane has quit', async () => {
  const ids = join(folder, 'ids')
  writeFileSync(ids, '')
  // With exec, sleep takes over the shell's process, so the id noted is that of the process that
  // has to end.
  const { notifications, send } = notificationsBy(`echo $$ >> ${ids}\nexec sleep 100`)
  const started = () => readFileSync(ids, 'utf8').trim().split('\n').map(Number)
  const shown: Promise<void>[] = []
  for (let count = 1; count <= 7; count++) {
    shown.push(notifications.show({ title: `${count}`, body: '' }))
    await expect.poll(() => started().length).toBe(count)
  }
  // The sixth and seventh push out the first two, whose show is then done. The other five stay
  // pending until stop ends their programs.
  await Promise.all(shown.slice(0, 2))
  expect(started().map(runs)).toEqual([false, false, true, true, true, true, true])
  notifications.stop()
  await Promise.all(shown)
  expect(started().some(runs)).toBe(false)
  // A program that was ended on purpose must not make the browser show the notification again.
  expect(send).not.toHaveBeenCalled()
})

function runs(id: number): boolean {
  try {
    // Signal 0 reaches no process; it only asks whether there is one, and throws when there is
    // none.
    return process.kill(id, 0)
  } catch {
    return false
  }
}
