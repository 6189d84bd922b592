import type { Page } from 'puppeteer-core'
import { afterEach, expect, test } from 'vitest'
import { TestApplication } from './application'

/** What a page offers with ORVANE_TERM_DEBUG set. */
declare const __termDebug: { text(id: string, maxLines: number): string }

let app: TestApplication

afterEach(() => app.dispose())

test('windows that attach at different moments show every line of a running program once', async () => {
  app = await TestApplication.start({ env: { SHELL: '/bin/bash', ORVANE_TERM_DEBUG: '1' } })
  const first = await app.page()
  const id = await first.evaluate(async () => (await api.getWorkspaces())[0]!.sessions[0]!.id)
  const numbers = (page: Page) =>
    page.evaluate(
      id =>
        __termDebug
          .text(id, 30_000)
          .split('\n')
          .filter(line => /^\d+$/.test(line)),
      id,
    )

  const command = 'for i in $(seq 9); do seq $((i * 1000)) $((i * 1000 + 999)); sleep 0.2; done\n'
  await app.until(
    () => first.evaluate(id => '__termDebug' in globalThis && __termDebug.text(id, 9) !== '', id),
    'the prompt',
  )
  await first.evaluate((id, command) => api.writeTerminal(id, command), id, command)
  await app.until(async () => (await numbers(first)).length > 1000, 'the first numbers')
  await first.evaluate(id => api.openFullscreenTerminal([id]), id)
  await app.until(async () => (await app.pages()).length === 2, 'the second window')
  const second = (await app.pages()).find(page => page.url().includes('mode=fullscreen'))!
  await second.waitForFunction(() => '__termDebug' in globalThis)

  const expected = Array.from({ length: 9000 }, (_, index) => String(index + 1000))
  for (const page of [first, second]) {
    await app.until(async () => (await numbers(page)).at(-1) === '9999', 'the last number')
  }
  expect(await numbers(first)).toEqual(expected)
  // A view that comes later gets what the mirror keeps: the last 2,000 lines of before, and all that follows.
  const seen = await numbers(second)
  expect(seen.length).toBeGreaterThan(2000)
  expect(seen).toEqual(expected.slice(-seen.length))
})
