/*
 * Calls the page's `api` with every pairing of odd values and checks that the main process neither
 * ends nor keeps an ordinary request waiting too long. The names come from `CONTRACT`, so a
 * request or notice added there is tried without a change here.
 */
import { expect, test } from 'vitest'
import { CONTRACT } from '../src/bridge/contract'
import { TestApplication } from './application'
import { newHome, removeHome } from './test-home'

/** With these, they do what they always do: ask the person something, or change this machine. */
const WITHOUT_ARGUMENTS = /^(?:addWorkspace|choosePluginFolder|selectDirectory|ghAuthLogin|installUpdate)$/

/** A busy machine takes a tenth of it. */
const LONGEST_PAUSE_MS = 10_000

const ODD_VALUES = [
  null,
  true,
  -1,
  1e300,
  '',
  '../x\0',
  'x'.repeat(3000),
  [],
  ['x', null],
  { id: {}, length: 1e9, toString: 1 },
]

test('whatever a page sends, the main process goes on and stands still for nothing', async () => {
  const home = newHome()
  const app = await TestApplication.start({ env: { HOME: home } })
  try {
    const page = await app.page()
    const names = Object.entries(CONTRACT)
      .filter(([name, { kind }]) => ['request', 'notice'].includes(kind) && !WITHOUT_ARGUMENTS.test(name))
      .map(([name]) => name)
    const longestPause = await page.evaluate(
      async (names, values) => {
        let longest = 0
        for (const name of names) {
          for (const first of values) {
            for (const others of values) {
              // Most are refused, and some never answer.
              const send = api[name as 'killTerminal'] as (...args: unknown[]) => Promise<void> | undefined
              send(first, others, others, others, others)?.catch(() => {})
            }
          }
          // The calls above are not awaited, so this request has to get its answer while the main
          // process deals with them. Ten first values times ten others make 100 calls for one
          // name, and the slowest answer after such a batch is what counts.
          const askedAt = performance.now()
          await api.getAppVersion()
          longest = Math.max(longest, performance.now() - askedAt)
        }
        return longest
      },
      names,
      ODD_VALUES,
    )
    expect(app.hasEnded).toBe(false)
    expect(longestPause).toBeLessThan(LONGEST_PAUSE_MS)
  } finally {
    await app.dispose()
    removeHome(home)
  }
})
