/*
 * Drives `ApplicationWindows` against fake windows whose events the tests emit by hand, in place
 * of a browser. Before each test a new layer, clock and set of recorders are made, so `opened`,
 * `events` and `addresses` hold what one test caused. Calls go in through the public methods, and
 * results are read from reload counts, posted messages and the recorders. The clock stands still
 * until a test moves it.
 */
import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AppWindow } from '../../platform/app-window'
import type { WindowLayer } from '../../platform/windows'
import { PluginFrameClose } from './plugin-frame-close'
import { ApplicationWindows } from './windows'

/** What the layer opens: a window without a browser behind it. */
class FakeWindow extends EventEmitter {
  isDestroyed = false
  isVisible: boolean
  focusedFrame: AppWindow['focusedFrame'] = null
  readonly posted: unknown[][] = []
  reload = vi.fn()

  constructor(
    readonly page: string,
    readonly options: { hidden?: boolean },
  ) {
    super()
    this.isVisible = !options.hidden
  }

  async show() {
    this.isVisible = true
  }

  async focus() {}

  async endHangingPage() {}

  post(message: unknown[]) {
    this.posted.push(message)
  }

  /**
   * The flag is set before the events go out, so handlers already find the window destroyed, and a
   * second call emits nothing. A clean exit comes before `closed`, which keeps `pageGone` from
   * reloading a window that was closed on purpose.
   */
  close() {
    if (this.isDestroyed) return
    this.isDestroyed = true
    this.emit('gone', 'clean-exit', 0)
    this.emit('closed')
  }
}

let opened: FakeWindow[]
let events: string[]
let addresses: string[]
let windows: ApplicationWindows
let pluginFrameClose: PluginFrameClose

beforeEach(() => {
  // Both the `Date.now()` given to the reload budget and the 60 s load timeout run on this clock.
  vi.useFakeTimers({ now: 0 })
  for (const method of ['log', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  opened = []
  events = []
  addresses = []
  pluginFrameClose = new PluginFrameClose()
  const layer = {
    open: async (page: string, options: { hidden?: boolean }) => {
      opened.push(new FakeWindow(page, options))
      return opened.at(-1)
    },
  }
  windows = new ApplicationWindows({
    layer: () => layer as unknown as WindowLayer,
    mainPlace: { read: () => ({ width: 1200, height: 800 }), keep: () => {} },
    gridPlace: { read: () => ({ width: 1600, height: 900 }), keep: () => {} },
    pluginFrameClose,
    openAddress: async address => {
      addresses.push(address)
      return ''
    },
    linkSchemes: () => ['obsidian'],
    recordEvent: event => events.push(event),
    // Goes into the same list as the recorded events, so a test that compares those must filter it
    // out.
    clearPageTabs: () => events.push('page tabs cleared'),
    nudgeScreenStatus: () => {},
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('a page is loaded again after three crashes within a minute, after a fourth when it is asked for', async () => {
  await windows.createWindow()
  const [window] = opened
  const crash = () => window!.emit('gone', 'crashed', 139)
  for (const time of [0, 20_000, 40_000, 59_000]) {
    vi.setSystemTime(time)
    crash()
  }
  expect(window!.reload).toHaveBeenCalledTimes(3)
  expect(events.filter(event => event !== 'page tabs cleared')).toEqual([
    ...Array(3).fill(['renderer-gone', 'renderer-reloaded']).flat(),
    'renderer-gone',
    'renderer-reload-stopped',
  ])
  // This reload comes from `reloadFailedPage`, as the refused crash left the page marked failed.
  // It takes nothing from the budget.
  await windows.bringMainWindowForward()
  expect(window!.reload).toHaveBeenCalledTimes(4)
  // At 61 s the reload made at 0 is over a minute old, so one more is granted. Neither the refused
  // crash at 59 s nor the reload that was asked for may count, or 20, 40 and 59 would still fill
  // the limit of three.
  vi.setSystemTime(61_000)
  crash()
  expect(window!.reload).toHaveBeenCalledTimes(5)
})

test('scheduled runs share one hidden window, and a load that failed is tried again', async () => {
  // `allSettled` takes hold of both promises at once, so their rejection is never without a
  // handler.
  const first = Promise.allSettled([windows.ensureMainWindowForCron(), windows.ensureMainWindowForCron()])
  // The window is opened by now, but the run listens for its load only some promise steps later.
  // Events emitted before that would be missed.
  await vi.advanceTimersByTimeAsync(0)
  const [window] = opened
  expect(opened.map(({ isVisible }) => isVisible)).toEqual([false])
  // Code -3 doesn't end the wait; the -2 that follows does, and so the reason names -2.
  window!.emit('load-failed', -3, 'given up', 'x')
  window!.emit('load-failed', -2, 'no such page', 'x')
  const reason = new Error('the main window did not load: no such page (-2) x')
  expect(await first).toEqual(Array(2).fill({ status: 'rejected', reason }))

  const second = windows.ensureMainWindowForCron()
  // The expectation is attached before the clock moves, because the rejection happens while it is
  // being advanced.
  const hangs = expect(second).rejects.toThrow('the main window did not load within 60 s')
  await vi.advanceTimersByTimeAsync(60_000)
  await hangs
  const third = windows.ensureMainWindowForCron()
  // One reload for the load that failed and one for the load that hung: the timeout marks the page
  // failed too.
  expect(window!.reload).toHaveBeenCalledTimes(2)
  window!.emit('loaded')
  await third
  await windows.ensureMainWindowForCron()
  expect(opened).toHaveLength(1)
})

test('a person who wants the window while a scheduled run opens it gets to see it', async () => {
  const run = windows.ensureMainWindowForCron()
  // Joins the opening that the run began, then shows the window, since this caller didn't ask for
  // a hidden one.
  await windows.createWindow()
  expect(opened.map(({ isVisible }) => isVisible)).toEqual([true])
  opened[0]!.emit('loaded')
  await run
})

test('a window that still loads is waited for, not loaded anew', async () => {
  await windows.createWindow()
  const run = windows.ensureMainWindowForCron()
  await vi.advanceTimersByTimeAsync(0)
  opened[0]!.emit('loaded')
  await run
  expect(opened[0]!.reload).not.toHaveBeenCalled()
})

test('there is one grid window; the main window knows what it shows', async () => {
  expect(windows.syncGridSessions(['a'])).toBe(false)
  await windows.createWindow()
  await windows.createFullscreenTerminalWindow(['a'])
  await windows.createFullscreenTerminalWindow(['b', 'c'], 'c')
  const [main, first, second] = opened
  // When the first grid window closes, the second has already taken its place. Its `closed`
  // handler therefore stays silent, and the main window gets no `false` in between.
  expect([first!.isDestroyed, second!.isDestroyed]).toEqual([true, false])
  expect(second!.page).toBe('/index.html?mode=fullscreen&sessions=b%2Cc&keyboard=c')
  second!.emit('ready')
  expect(windows.syncGridSessions(['c'])).toBe(true)
  second!.close()
  expect(main!.posted).toEqual([
    ['event', 'gridViewStateChanged', true, ['b', 'c']],
    ['event', 'gridViewStateChanged', true, ['c']],
    ['event', 'gridViewStateChanged', false, []],
  ])
})

test('pages that load again learn what the grid window shows by now', async () => {
  await windows.createWindow()
  await windows.createFullscreenTerminalWindow(['a'])
  windows.syncGridSessions(['a', 'b'])
  const [main, grid] = opened
  main!.emit('loaded')
  grid!.emit('loaded')
  expect(main!.posted.at(-1)).toEqual(['event', 'gridViewStateChanged', true, ['a', 'b']])
  expect(grid!.posted.at(-1)).toEqual(['event', 'gridSessionsUpdated', ['a', 'b']])
})

test('only links that people may follow leave the application', async () => {
  await windows.createWindow()
  const wanted = ['https://a.example/', 'mailto:a@b.example', 'obsidian://x', 'javascript:alert(1)', 'odd:x']
  // The handler runs as far as `openAddress` within `emit`, so the addresses can be compared
  // without waiting.
  for (const address of wanted) opened[0]!.emit('open-request', address)
  expect(addresses).toEqual(wanted.slice(0, 3))
})

test('the close key closes a plugin once, though it arrives as key and as menu click', async () => {
  await windows.createWindow()
  const [window] = opened
  const press = () => window!.emit('key', { type: 'keyDown', key: 'w', code: 'KeyW' })
  press()
  expect(window!.posted).toEqual([])
  window!.focusedFrame = { address: 'orvane-plugin://token/panel.html', isMain: false }
  vi.setSystemTime(10_000)
  press()
  const clickMenu = (now: number) => pluginFrameClose.send(window as unknown as AppWindow, 'menu', now)
  // The key came at 10 000. A click 1000 ms later still counts as the same press and posts
  // nothing; the one at 11 001 posts again.
  clickMenu(11_000)
  expect(window!.posted).toEqual([['event', 'pluginFrameCloseKey']])
  clickMenu(11_001)
  expect(window!.posted).toHaveLength(2)
})
