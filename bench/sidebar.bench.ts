import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { TestApplication } from '../e2e/application'
import type { Measurement } from './measurement'

const WORKSPACES = 40
const SESSIONS_EACH = 5
const WORDS = ['refund', 'price', 'search', 'mail', 'invoice', 'audit', 'queue', 'login', 'export', 'report']

/** How long a person with many sessions waits for the sidebar. */
export default async function sidebar(): Promise<Measurement[]> {
  const userData = storeWithSessions()
  const app = await TestApplication.start({ userData, env: { HOME: userData } })
  try {
    const page = await app.page()
    const rows = WORKSPACES * SESSIONS_EACH
    await page.waitForFunction(
      count => document.querySelectorAll('[data-session-item]').length === count,
      {},
      rows,
    )
    // Two hundred shells start in the background; they are no part of this.
    await new Promise(resolve => setTimeout(resolve, 15_000))

    const folds = await median(page, 40, '[data-workspace-item] [data-row-button][aria-expanded]')
    await page.click('aside [aria-label^="Search projects"]')
    const letters = await typeLetters(page)
    await page.keyboard.press('Escape')
    const row = (name: string, value: number) => ({ name, value, unit: 'ms', atMost: 50 })
    return [
      row(`fold a workspace among ${rows} sessions, median`, folds),
      row(`type a letter into the search over ${rows} sessions, median`, letters),
    ]
  } finally {
    await app.dispose()
  }
}

/** Clicks the elements one after another and takes the time until each frame has been drawn. */
async function median(page: Page, count: number, selector: string): Promise<number> {
  const times = await page.evaluate(
    async (count, selector) => {
      const times: number[] = []
      for (let index = 0; index < count; index++) {
        const elements = document.querySelectorAll<HTMLElement>(selector)
        const start = performance.now()
        elements[index % elements.length]!.click()
        await new Promise<void>(resolve => {
          requestAnimationFrame(() => {
            const afterFrame = new MessageChannel()
            afterFrame.port1.onmessage = () => resolve()
            afterFrame.port2.postMessage(null)
          })
        })
        times.push(performance.now() - start)
        await new Promise(resolve => setTimeout(resolve, 30))
      }
      return times
    },
    count,
    selector,
  )
  return middle(times)
}

/** Words from their first letter on: the first ones find most. */
async function typeLetters(page: Page): Promise<number> {
  const times = await page.evaluate(async words => {
    const field = document.querySelector<HTMLInputElement>('aside input')!
    const setValue = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!
    const times: number[] = []
    for (const text of words.flatMap(word => [...word].map((_, end) => word.slice(0, end + 1)))) {
      const start = performance.now()
      setValue.call(field, text)
      field.dispatchEvent(new Event('input', { bubbles: true }))
      await new Promise<void>(resolve => {
        requestAnimationFrame(() => {
          const afterFrame = new MessageChannel()
          afterFrame.port1.onmessage = () => resolve()
          afterFrame.port2.postMessage(null)
        })
      })
      times.push(performance.now() - start)
      await new Promise(resolve => setTimeout(resolve, 30))
    }
    return times
  }, WORDS)
  return middle(times)
}

const middle = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!

function storeWithSessions(): string {
  const userData = mkdtempSync(join(tmpdir(), 'bench-'))
  const workspaces = Array.from({ length: WORKSPACES }, (_, place) => {
    const path = join(userData, 'code', `${WORDS[place % WORDS.length]}-${place}`)
    mkdirSync(path, { recursive: true })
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
