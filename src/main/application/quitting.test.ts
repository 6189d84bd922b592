/*
 * Drives Quitting through fake dependencies that write their names into one list, so a test can
 * compare what was called and in which order. A request goes in through `beforeQuit`, the question
 * is caught in `asked`, and `answer` plays the person with a button's index: 0 for the background,
 * 1 for terminating, 2 for cancelling. Quitting keeps the `deps` object itself and looks each
 * dependency up when it needs it, so a test may replace one even after creating it.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { StoppableRequest } from '../../platform/application'
import type { MessageBoxOptions } from '../../platform/dialogs'
import { Tray } from '../../platform/tray'
import { Quitting, type QuittingDependencies } from './quitting'

let tray: Tray | null
let asked: MessageBoxOptions | undefined
/**
 * Set by `ask`, so a test must get a question asked before it can answer.
 */
let answer: (button: number) => void
let running: number
let deps: QuittingDependencies
const did: string[] = []
/**
 * The name is noted when the dependency is called, not when it finishes, so the list shows the
 * order of the calls.
 */
const step = (name: string) => async () => {
  did.push(name)
}

beforeEach(() => {
  // Emptied in place, because the steps write to this one array.
  did.length = 0
  tray = null
  asked = undefined
  running = 0
  deps = {
    terminals: {
      getTerminalCount: () => 3,
      // Reads the variable at the time of the call, so a test can still set it after this setup.
      getRunningProcessCount: async () => running,
      killAll: step('kill'),
    },
    waitingMessages: () => 0,
    saveHistory: step('save'),
    goOn: step('go on'),
    ask: options => {
      asked = options
      return new Promise(resolve => {
        answer = resolve
      })
    },
    tellTerminal: step('tell'),
    isUnattended: false,
    logo: () => undefined,
    quit: step('quit'),
    showTray: (tooltip, onClick) => {
      tray = new Tray(tooltip, onClick)
      return tray
    },
    removeTray: () => {
      tray = null
    },
    windows: () => [{ show: step('show'), hide: step('hide'), focus: step('focus') }],
    hasMainWindow: () => true,
    createWindow: step('create'),
  }
})

/** Answers whether the quit waits, with the question asked if there is one. */
const request = async (quitting: Quitting, signal?: NodeJS.Signals) => {
  const quit = new StoppableRequest(signal)
  quitting.beforeQuit(quit)
  // `beforeQuit` returns before the question is there, since the busy terminals are counted
  // asynchronously first. The fakes settle without timers, so one turn of the event loop is
  // enough.
  await new Promise(setImmediate)
  return quit.isStopped
}

test.each([
  [1, '1 of 3 terminal(s) have running processes.'],
  [0, 'There are 3 active terminal(s).'],
])('with %i busy terminals the question says so', async (busy, message) => {
  running = busy
  expect(await request(new Quitting(deps))).toBe(true)
  expect(asked).toMatchObject({ message, defaultId: 0, cancelId: 2 })
})

test('messages that wait for agents are mentioned', async () => {
  deps.waitingMessages = () => 2
  await request(new Quitting(deps))
  expect(asked?.detail).toContain('2 messages wait for their agents. If you quit, they stay in their chats')
})

test('without terminals nothing is asked', async () => {
  deps.terminals.getTerminalCount = () => 0
  expect(await request(new Quitting(deps))).toBe(false)
  expect(asked).toBeUndefined()
})

test('terminating saves, kills and quits, and the next request passes', async () => {
  const quitting = new Quitting(deps)
  await request(quitting)
  answer(1)
  // Between the kill and the quit lie 100 ms of real time, so the full list isn't there at once.
  await eventually(() => expect(did).toEqual(['save', 'kill', 'quit']))
  // `isQuitting` stays set, while `isTerminating` was cleared just before `quit` was called, so
  // nothing stops this request.
  expect(await request(quitting)).toBe(false)
})

test('a history that takes too long does not hold up the quit', async () => {
  deps.saveHistory = () => new Promise(() => {})
  await request(new Quitting(deps))
  // Only now, since `request` waits for a real `setImmediate`, but before the answer, which starts
  // the timers to be measured.
  vi.useFakeTimers()
  answer(1)
  await vi.advanceTimersByTimeAsync(1999)
  expect(did).toEqual([])
  // The limit for saving ends at 2000 ms and the pause after the kill lasts 100 more, so the quit
  // comes at 2100. The save never finished, so it isn't in the way of either.
  await vi.advanceTimersByTimeAsync(101)
  expect(did).toEqual(['kill', 'quit'])
  vi.useRealTimers()
})

test('where nobody can answer, the terminals are terminated without a question', async () => {
  deps.isUnattended = true
  // The request is stopped even here: the application quits by itself once it has saved and
  // killed.
  expect(await request(new Quitting(deps))).toBe(true)
  await eventually(() => expect(did).toEqual(['save', 'kill', 'quit']))
  expect(asked).toBeUndefined()
})

test('logging out waits for no answer, and asking again does not cut the saving short', async () => {
  let saved = () => {}
  deps.saveHistory = () =>
    new Promise(resolve => {
      saved = resolve
    })
  const quitting = new Quitting(deps)
  expect(await request(quitting, 'SIGTERM')).toBe(true)
  // `isQuitting` alone would let this second request pass while the history is still being
  // written. `isTerminating` is what stops it.
  expect(await request(quitting, 'SIGTERM')).toBe(true)
  expect([asked, did]).toEqual([undefined, []])
  saved()
  await eventually(() => expect(did).toEqual(['kill', 'quit']))
})

test.each([
  [0, 'hide'],
  [2, ''],
])(
  'when its terminal closes, all is saved before the question, whose answer %i goes on',
  async (button, then) => {
    const quitting = new Quitting(deps)
    await request(quitting, 'SIGHUP')
    await eventually(() => expect([did, asked?.title]).toEqual([['save'], 'Quit Orvane']))
    answer(button)
    // Cancelling adds no step after going on, because a window is still there. Neither answer
    // saves a second time.
    await eventually(() => expect(did).toEqual(['save', 'go on', ...(then ? [then] : [])]))
  },
)

test('Ctrl+C asks, says what the next one does, and quits when that comes once this was read', async () => {
  let now = 0
  // Only the clock that measures how long the hint has stood is replaced; timers still run in real
  // time.
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now)
  const quitting = new Quitting(deps)
  const pressAgainAfter = async (ms: number) => {
    now += ms
    await request(quitting, 'SIGINT')
  }
  await pressAgainAfter(0)
  expect([asked?.title, did]).toEqual(['Quit Orvane', ['tell']])
  // 900 ms are under the 1000 it takes to count as read, and the question is already open, so this
  // press changes nothing.
  await pressAgainAfter(900)
  expect(did).toEqual(['tell'])
  // The end of the question also forgets that the hint was given, so the next Ctrl+C has to give
  // it again.
  answer(2)
  await eventually(() => expect(did).toEqual(['tell', 'go on']))

  // It was asked in another way before.
  await request(quitting)
  // The clock stands at 5900 now. However long the question has been open, the hint wasn't given
  // for it, so this press only gives it.
  await pressAgainAfter(5000)
  await pressAgainAfter(900)
  expect(did).toEqual(['tell', 'go on', 'tell'])
  // At 6900 the hint is exactly 1000 ms old, which counts as read, so this press terminates.
  await pressAgainAfter(100)
  clock.mockRestore()
  await eventually(() => expect(did.slice(3)).toEqual(['save', 'kill', 'quit']))
})

test('the background hides the windows until the tray brings them back', async () => {
  const quitting = new Quitting(deps)
  await request(quitting)
  answer(0)
  await eventually(() => expect(did).toEqual(['go on', 'hide']))
  expect(quitting.isBackgroundMode).toBe(true)
  expect(tray?.choose('3 Terminal(s) Active')).toBe(false)
  tray?.choose('Show Orvane')
  await eventually(() => expect(did).toEqual(['go on', 'hide', 'show', 'focus']))
  expect(quitting.isBackgroundMode).toBe(false)
  expect(tray).toBeNull()

  // Where only the grid window is left, the main one comes, too.
  deps.hasMainWindow = () => false
  did.length = 0
  await quitting.showFromBackground()
  expect(did).toEqual(['show', 'focus', 'create'])
})

test('cancelling leaves everything as it is, and the next request asks again', async () => {
  const quitting = new Quitting(deps)
  await request(quitting)
  answer(2)
  // Cancelling starts no timer, so whatever it would do has happened after this turn.
  await new Promise(setImmediate)
  expect(did).toEqual(['go on'])
  asked = undefined
  expect(await request(quitting)).toBe(true)
  expect(asked).toBeDefined()
})

test('cancelling brings back the last window that was closed, and who quits before it is there is asked again', async () => {
  deps.windows = () => []
  deps.createWindow = () => {
    did.push('create')
    // Never settles, so the handling of the answer stays pending. The next request is asked about
    // all the same, because the question counts as over before its answer is acted on.
    return new Promise(() => {})
  }
  const quitting = new Quitting(deps)
  await request(quitting)
  answer(2)
  await eventually(() => expect(did).toEqual(['go on', 'create']))
  asked = undefined
  await request(quitting)
  expect(asked).toBeDefined()
})
