/*
 * Finds the longest time for which the page and the main process stop answering when a terminal
 * prints output made to overload it. Each sample is a file that the shell in a started application
 * prints with cat, one after another. Meanwhile a second loop keeps asking the main process for an
 * answer, and the shared flag isDone ends that loop.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'
import { TestApplication } from '../e2e/application'
import type { Measurement } from './measurement'

/** What a page offers with ORVANE_TERM_DEBUG set. */
declare const __termDebug: { text(id: string, maxLines: number): string }

/**
 * The largest signed 32-bit number, 2147483647, used as the count in a control sequence.
 */
const LARGEST = 2 ** 31 - 1
/** Output made to stop a terminal: a few bytes that ask for a lot of work, or for one that grows. */
const OUTPUTS = [
  ...[...'LMSTIZb'].map(final => `x\x1b[${LARGEST}${final}`),
  '\x1b[40S'.repeat(1000),
  'x\x1b[4000b'.repeat(500),
  '\x1bc'.repeat(500),
  '\x1b[?1049h\x1b[J\x1b[?1049l'.repeat(500),
  `\x1b[${';'.repeat(8_000_000)}m`,
  `\x1b]8;;https://example.com\x07${'line\n'.repeat(20_000)}`,
  `e${'\u0301'.repeat(50_000)}`,
]

export default async function costlyOutput(): Promise<Measurement[]> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'))
  // Writing them takes a while, and would count as a pause of the application.
  const files = OUTPUTS.map((output, index) => {
    const file = join(folder, String(index))
    writeFileSync(file, output)
    return file
  })
  const app = await TestApplication.start({ env: { ORVANE_TERM_DEBUG: '1' } })
  let isDone = false
  let looks: Promise<number> | undefined
  try {
    const page = await app.page()
    const id = await page.evaluate(async () => (await api.getWorkspaces())[0]!.sessions[0]!.id)
    await (await page.waitForSelector('::-p-text(Open Terminal)'))!.click()
    await page.waitForSelector('textarea:focus')
    await wait(1000)
    // Not awaited yet: it runs beside the outputs and settles only once isDone is set.
    looks = longestAnswer(app, () => isDone)
    let inPage = 0
    for (const [index, file] of files.entries()) {
      inPage = Math.max(inPage, await longestPauseInPage(page, id, file, index))
    }
    isDone = true
    const row = (where: string, value: number) => ({
      name: `output made to stop a terminal: longest pause in the ${where}`,
      value,
      unit: 'ms',
      atMost: 50,
    })
    return [row('page', inPage), row('main process', await looks)]
  } finally {
    // After a failure too, the loop has to end before the application it asks goes away.
    isDone = true
    await looks
    await app.dispose()
    rmSync(folder, { recursive: true, force: true })
  }
}

async function longestAnswer(app: TestApplication, isDone: () => boolean): Promise<number> {
  let longest = 0
  while (!isDone()) {
    const begin = performance.now()
    await app.tell({ do: 'recorded' })
    longest = Math.max(longest, performance.now() - begin)
  }
  return longest
}

function longestPauseInPage(page: Page, id: string, file: string, index: number): Promise<number> {
  return page.evaluate(
    async (id, file, index) => {
      // The reset clears up what the output left behind, and the marker then tells that all of it
      // was handled. The typed command contains 'after %s.', so its echo on the screen does not
      // pass for the marker 'after 3.'.
      api.writeTerminal(id, `cat ${file}; printf '\\033cafter %s.\\n' ${index}\n`)
      let longest = 0
      let last = performance.now()
      while (!__termDebug.text(id, 100).includes(`after ${index}.`)) {
        // The timer asks for 1 ms, so a gap of 80 means that the page was busy for nearly all of
        // it.
        await new Promise(resolve => setTimeout(resolve, 1))
        const now = performance.now()
        longest = Math.max(longest, now - last)
        last = now
      }
      return longest
    },
    id,
    file,
    index,
  )
}
