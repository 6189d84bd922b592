/*
 * Shows one terminal in two windows and checks that both get its output, even if one attaches late
 * or hangs for a while. Before each test `id` is set to the first session and its prompt is
 * awaited, and the helpers all use that `id`. Commands go in through the first window and print
 * bare numbers, so gaps and repeats show in a plain comparison.
 */
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { TestApplication } from './application'

/** What a page offers with ORVANE_TERM_DEBUG set. */
declare const __termDebug: { text(id: string, maxLines: number): string }

let app: TestApplication
let first: Page
/** The terminal that both windows show. */
let id: string

beforeAll(async () => {
  app = await TestApplication.start({ env: { ORVANE_TERM_DEBUG: '1' } })
})
beforeEach(async () => {
  first = await app.startOver()
  id = await first.evaluate(async () => (await api.getWorkspaces())[0]!.sessions[0]!.id)
  await showsPrompt(first)
})
afterAll(() => app.dispose())

/**
 * The `in` check comes first because naming `__termDebug` before the page has set it would throw.
 */
const showsPrompt = (page: Page) =>
  app.until(
    () => page.evaluate(id => '__termDebug' in globalThis && __termDebug.text(id, 9) !== '', id),
    'the prompt',
  )

const type = (command: string) =>
  first.evaluate((id, command) => api.writeTerminal(id, `${command}\n`), id, command)

/**
 * Keeps lines of digits alone, so the prompt and the typed command drop out: of `echo 42` only the
 * printed 42 stays.
 */
const numbers = (page: Page) =>
  page.evaluate(
    id =>
      __termDebug
        .text(id, 30_000)
        .split('\n')
        .filter(line => /^\d+$/.test(line)),
    id,
  )

async function openSecondWindow(): Promise<Page> {
  await first.evaluate(id => api.openFullscreenTerminal([id]), id)
  await app.until(async () => (await app.pages()).length === 2, 'the second window')
  const second = (await app.pages()).find(page => page.url().includes('mode=fullscreen'))!
  await second.waitForFunction(() => '__termDebug' in globalThis)
  return second
}

test('windows that attach at different moments show every line of a running program once', async () => {
  // Prints 1000 to 1999, then 2000 to 2999 and so on up to 9999. The pauses leave time to attach
  // the second window halfway.
  await type('for i in $(seq 9); do seq $((i * 1000)) $((i * 1000 + 999)); sleep 0.2; done')
  await app.until(async () => (await numbers(first)).length > 1000, 'the first numbers')
  const second = await openSecondWindow()

  const expected = Array.from({ length: 9000 }, (_, index) => String(index + 1000))
  for (const page of [first, second]) {
    await app.until(async () => (await numbers(page)).at(-1) === '9999', 'the last number')
  }
  expect(await numbers(first)).toEqual(expected)
  // A view that comes later gets what the mirror keeps: the last 2,000 lines of before, and all that follows.
  const seen = await numbers(second)
  expect(seen.length).toBeGreaterThan(2000)
  // With 5000 lines seen, they must be exactly 5000 to 9999.
  expect(seen).toEqual(expected.slice(-seen.length))
  await second.close()
})

test('a window that hangs holds up no program, and shows where it is when it answers again', async () => {
  const second = await openSecondWindow()
  await showsPrompt(second)
  // All that a window that hangs still gets from another.
  const hangs = second.evaluate(() => {
    // Keeps the page's script thread busy, so it handles no output until the cookie is there.
    while (!document.cookie.includes('free'));
  })
  await type('seq 1000000')
  await app.until(async () => (await numbers(first)).at(-1) === '1000000', 'the last number')
  await first.evaluate(() => {
    // biome-ignore lint/suspicious/noDocumentCookie: a promise would wait for the window that hangs.
    document.cookie = 'free'
  })
  await hangs
  await app.until(async () => (await numbers(second)).at(-1) === '1000000', 'the last number there')
  await type('echo 42')
  await app.until(async () => (await numbers(second)).at(-1) === '42', 'what comes next')
})
