/*
 * Fills a throwaway user folder with 40 workspaces of five sessions each, starts the application
 * on it and measures how fast the sidebar answers clicks and typing. The measuring starts once all
 * 200 rows are in the page and the shells have had time to start. A function in the page then
 * makes one change after another and returns the times, which become two rows of medians in
 * milliseconds.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { TestApplication } from '../e2e/application'
import { addFrameTimer } from './drawn-frame'
import { type Measurement, median } from './measurement'

const WORKSPACES = 40
const SESSIONS_EACH = 5
const WORDS = ['refund', 'price', 'search', 'mail', 'invoice', 'audit', 'queue', 'login', 'export', 'report']

/** How long a person with many sessions waits for the sidebar. */
export default async function sidebar(): Promise<Measurement[]> {
  const userData = storeWithSessions()
  const app = await TestApplication.start({ userData, env: { HOME: userData } })
  try {
    const page = await app.page()
    await addFrameTimer(page)
    const rows = WORKSPACES * SESSIONS_EACH
    await page.waitForFunction(
      count => document.querySelectorAll('[data-session-item]').length === count,
      {},
      rows,
    )
    // Two hundred shells start in the background; they are no part of this.
    await new Promise(resolve => setTimeout(resolve, 15_000))

    const folds = await page.evaluate(timeChanges, { selector: '[data-workspace-item] [aria-expanded]' })
    await page.click('aside [aria-label^="Search projects"]')
    // Words from their first letter on: the first ones find most.
    const texts = WORDS.flatMap(word => [...word].map((_, end) => word.slice(0, end + 1)))
    const letters = await page.evaluate(timeChanges, { texts })
    const row = (name: string, times: number[]) => ({ name, value: median(times), unit: 'ms', atMost: 50 })
    return [
      row(`fold a workspace among ${rows} sessions, median`, folds),
      row(`type a letter into the search over ${rows} sessions, median`, letters),
    ]
  } finally {
    await app.dispose()
  }
}

/** Clicks elements, or puts texts into the search, and takes the time until each frame has been drawn. Runs in the page. */
async function timeChanges({
  selector = '',
  texts,
}: {
  selector?: string
  texts?: string[]
}): Promise<number[]> {
  // Writing through the prototype's setter goes past a value property that a UI framework may have
  // put on the element itself. The input event then tells the page of the change.
  const setValue = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!
  const type = (text: string) => {
    const field = document.querySelector<HTMLInputElement>('aside input')!
    setValue.call(field, text)
    field.dispatchEvent(new Event('input', { bubbles: true }))
  }
  const elements = texts ? [] : [...document.querySelectorAll<HTMLElement>(selector)]
  // Given texts win over the selector: with them nothing is clicked, and without them each element
  // found at the start gets one click.
  const changes = texts?.map(text => () => type(text)) ?? elements.map(element => () => element.click())
  const times: number[] = []
  for (const change of changes) {
    // The next change waits for the frame of this one and 30 ms more, so that their work does not
    // overlap.
    times.push(await timeUntilDrawn(change))
    await new Promise(resolve => setTimeout(resolve, 30))
  }
  return times
}

function storeWithSessions(): string {
  const userData = mkdtempSync(join(tmpdir(), 'bench-'))
  const workspaces = Array.from({ length: WORKSPACES }, (_, place) => {
    // The remainder picks a word from the list, and the place keeps the paths apart: place 13
    // becomes mail-13.
    const path = join(userData, 'code', `${WORDS[place % WORDS.length]}-${place}`)
    mkdirSync(path, { recursive: true })
    // Ids run on across workspaces: the first session of place 2 has number 10.
    const sessions = Array.from({ length: SESSIONS_EACH }, (_, index) => ({
      id: `00000000-0000-4000-8000-${String(place * SESSIONS_EACH + index).padStart(12, '0')}`,
      name: `${WORDS[(place + index) % WORDS.length]} ${WORDS[(place * 3 + index) % WORDS.length]}`,
      cwd: path,
      type: 'regular',
    }))
    return { id: `w${place}`, name: `project-${place}`, path, createdAt: place, sessions }
  })
  const settings = { showHomeWorkspace: false, defaultShell: 'bash', hasCompletedOnboarding: true }
  writeFileSync(join(userData, 'config.json'), JSON.stringify({ workspaces, settings }))
  return userData
}
