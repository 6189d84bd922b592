/*
 * Tests message boxes and the folder chooser without a browser: the window layer is a bare object
 * whose all() is empty, so dialogs turn to openForDialog for a window. The tests play the person
 * by calling act() on an entry of dialogs.open, then look at its view or at what the promise
 * answers. The folder test works on real folders, with a LookInTime that leaves one path
 * unanswered.
 */
import { EventEmitter } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { eventually } from '../../test/eventually'
import type { MessageView } from './dialog-views'
import { Dialogs, type MessageBoxOptions } from './dialogs'
import type { LookInTime } from './look-in-time'
import type { WindowLayer } from './windows'

/** Dialogs whose window never comes up, so that only a test answers them. */
const dialogsIn = (home: string, inTime?: LookInTime) =>
  new Dialogs(
    { all: () => [], openForDialog: () => new Promise(() => {}) } as unknown as WindowLayer,
    '',
    home,
    inTime,
  )

test('a question that no window can show counts as cancelled, and the next one is tried again', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const openForDialog = vi.fn(async () => {
    throw new Error('The browser opened no window')
  })
  const dialogs = new Dialogs({ all: () => [], openForDialog } as unknown as WindowLayer, '', '/home')
  const question = { message: 'Quit?', buttons: ['Stay', 'Quit', 'Cancel'] }
  // The failed window makes openPlace cancel the dialog, and that answers index 2, the button
  // labelled Cancel. The place is cleared too, so the second question calls openForDialog again.
  expect(await dialogs.messageBox(question)).toBe(2)
  expect(await dialogs.messageBox(question)).toBe(2)
  expect(openForDialog).toHaveBeenCalledTimes(2)
  expect(dialogs.open).toEqual([])
  log.mockRestore()
})

test('the window of an answered question cancels no later one when it closes', async () => {
  const opened: EventEmitter[] = []
  const openForDialog = async () => {
    const window = Object.assign(new EventEmitter(), {
      runApart: async () => 1,
      send: async () => ({ result: {} }),
      setBounds: async () => {},
      close: vi.fn(),
    })
    opened.push(window)
    return window
  }
  const windows = Object.assign(new EventEmitter(), { all: () => [], openForDialog })
  const dialogs = new Dialogs(windows as unknown as WindowLayer, '', '/home')
  const first = dialogs.messageBox({ message: 'Quit?' })
  // openPlace listens for closed only once it has the window; an earlier answer would not show
  // that leave() takes the listener off.
  await eventually(() => expect(opened[0]?.listenerCount('closed')).toBeGreaterThan(0))
  await dialogs.open[0]!.act({ do: 'press', button: 0 })
  await first
  void dialogs.messageBox({ message: 'Really?' })
  await eventually(() => expect(opened).toHaveLength(2))
  // close() is a mock that emits nothing, so the late closing is played here, when the second
  // dialog is already open.
  opened[0]!.emit('closed')
  // Gives a wrongly run cancel the time to remove the dialog before the count.
  await new Promise(setImmediate)
  expect(dialogs.open).toHaveLength(1)
})

// Without a cancelId, the button labelled Cancel or No cancels, else the first. In the last row
// defaultId and cancelId are both 0, so button 1 becomes the main one and losesSomething is true
// without a warning. A lone button loses nothing, even in a warning.
test.each<[Omit<MessageBoxOptions, 'message'>, Pick<MessageView, 'mainId' | 'cancelId' | 'losesSomething'>]>([
  [{}, { mainId: 0, cancelId: 0, losesSomething: false }],
  [
    { type: 'warning', buttons: ['OK'] },
    { mainId: 0, cancelId: 0, losesSomething: false },
  ],
  [
    { type: 'question', buttons: ['Cancel', 'Merge'] },
    { mainId: 1, cancelId: 0, losesSomething: false },
  ],
  [
    { type: 'warning', buttons: ['Cancel', 'Reset'] },
    { mainId: 1, cancelId: 0, losesSomething: true },
  ],
  [
    { type: 'warning', buttons: ['Cancel', 'One', 'All'], defaultId: 2, cancelId: 0 },
    { mainId: 2, cancelId: 0, losesSomething: true },
  ],
  [
    { type: 'question', buttons: ['Stay', 'Go'], defaultId: 0, cancelId: 0 },
    { mainId: 1, cancelId: 0, losesSomething: true },
  ],
])('the buttons of a box with %j', (options, roles) => {
  const dialogs = dialogsIn('/home')
  // The view can be read at once, since messageBox reaches ask() without awaiting.
  void dialogs.messageBox({ message: 'Sure?', ...options })
  expect(dialogs.open[0]!.view).toMatchObject(roles)
})

test('the folder chooser goes where a typed path leads, and says why it can not', async () => {
  const home = mkdtempSync(join(tmpdir(), 'orvane-folders-'))
  const work = join(home, 'code')
  mkdirSync(join(work, 'shop'), { recursive: true })
  mkdirSync(join(work, '.git'))
  writeFileSync(join(work, 'notes.txt'), '')
  symlinkSync('shop', join(work, 'linked'))
  symlinkSync('gone', join(work, 'broken'))

  // This one leads to a disk that is gone.
  symlinkSync('shop', join(work, 'silent'))
  const dialogs = dialogsIn(home, async (path, look) => (path === join(work, 'silent') ? null : look()))
  const chosen = dialogs.pickFolder()
  // pickFolder reads the first folder before it opens its dialog, so unlike a message box it is
  // not there at once.
  await eventually(() => expect(dialogs.open).toHaveLength(1))
  const dialog = dialogs.open[0]!
  expect(dialog.view).toMatchObject({ folder: home, folders: ['code'] })

  await dialog.act({ do: 'visit', path: ' ~/code/ ' })
  expect(dialog.view).toMatchObject({ folder: work })
  // Left out are .git, the plain file, the link to nowhere and the one that gets no answer; linked
  // stays because its target is a folder.
  expect((dialog.view as { folders: string[] }).folders.sort()).toEqual(['linked', 'shop'])

  const cases = [
    [{ do: 'visit', path: 'shpo' }, 'path', `There is no folder “${join(work, 'shpo')}”.`],
    [{ do: 'choose', path: 'notes.txt' }, 'path', `“${join(work, 'notes.txt')}” is not a folder.`],
    [{ do: 'create', name: ' ' }, 'name', 'The folder needs a name.'],
    [{ do: 'create', name: 'shop' }, 'name', '“shop” is there already.'],
    [{ do: 'create', name: '../out' }, 'name', 'A name has no “/”.'],
  ] as const
  for (const [action, wrong, text] of cases) {
    await dialog.act(action)
    expect(dialog.view).toMatchObject({ folder: work, problem: { with: wrong, text } })
  }

  await dialog.act({ do: 'create', name: 'new' })
  expect(dialog.view).toMatchObject({ folder: join(work, 'new'), folders: [], problem: undefined })
  // Taken from the folder in view, code/new, so the two dots lead back to code.
  await dialog.act({ do: 'choose', path: '..' })
  expect(await chosen).toBe(work)
  // These two stay unanswered, so each new dialog is the last of dialogs.open; a startIn that is
  // gone gives the home folder.
  for (const [startIn, folder] of [
    [work, work],
    [join(home, 'gone'), home],
  ]) {
    void dialogs.pickFolder({ startIn })
    await eventually(() => expect(dialogs.open.at(-1)!.view).toMatchObject({ folder }))
  }
  rmSync(home, { recursive: true })
})
