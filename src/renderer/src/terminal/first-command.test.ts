/*
 * Runs the typing of a first command against a real headless emulator, with the window's api
 * stubbed so that whatever is written to the terminal lands in a list. Each test prints shell
 * output, moves the faked clock and looks at what was typed by then.
 */
import headless from '@xterm/headless'
import type { Terminal } from '@xterm/xterm'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { typeFirstCommand } from './first-command'

let emulator: headless.Terminal
let typed: string[]
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] })
  emulator = new headless.Terminal({ allowProposedApi: true })
  typed = []
  const api = {
    firstCommandWaits: async () => false,
    rewriteCliCommand: async () => null,
    watchCodexSession: async () => false,
    writeTerminal: (_: string, text: string) => typed.push(text),
  }
  vi.stubGlobal('window', { api })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  emulator.dispose()
})

/**
 * Not awaited, since the typing waits for output and time that the test brings only afterwards.
 * Any warning fails the test.
 */
const begin = (initialCommand: string) => {
  const terminal = {
    id: 'a',
    emulator: emulator as unknown as Terminal,
    gone: new AbortController().signal,
    warn: (what: string, error: unknown) => expect.fail(`${what} ${error}`),
  }
  void typeFirstCommand(terminal, { initialCommand })
}
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
/**
 * The emulator reports parsed text from a timer, so the clock has to move before the promise is
 * awaited, or it would never resolve.
 */
const print = async (text: string) => {
  const parsed = new Promise<void>(resolve => emulator.write(text, resolve))
  await pass(1)
  await parsed
}

/**
 * 455 characters, but 905 bytes in UTF-8, as each é takes two.
 */
const LONG = `echo ${'é'.repeat(450)}`

test.each([
  ['a prompt', '~/project $ '],
  ['a line editor', 'ready\x1b[?2004h'],
])('a long command is typed once the shell shows %s', async (_, prompt) => {
  begin(LONG)
  await print('Loading plugins…')
  await pass(10_000)
  expect(typed).toEqual([])
  await print(`\r\n${prompt}`)
  await pass(100)
  expect(typed).toEqual([`${LONG}\n`])
})

test('no command is typed within the first half second, and a short one after some seconds at any prompt', async () => {
  await print('$ ')
  begin('make')
  await pass(450)
  expect(typed).toEqual([])
  await pass(100)
  expect(typed).toEqual(['make\n'])

  await print('\r\nwhat now: ')
  // After 3000 ms the list still holds only "make"; by 3600 ms the second command has followed,
  // though no usual prompt sign was printed.
  begin('make test')
  await pass(3000)
  expect(typed).toHaveLength(1)
  await pass(600)
  expect(typed).toEqual(['make\n', 'make test\n'])
})
