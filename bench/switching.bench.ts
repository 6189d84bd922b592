import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { TestApplication } from '../e2e/application'
import { addFrameTimer } from './drawn-frame'
import type { Measurement } from './measurement'

/** What a page offers with ORVANE_TERM_DEBUG set. */
declare const __termDebug: { ids(): string[] }

const SESSIONS = 30
/** Each terminal is full of coloured text, as after a day's work. */
const FILL =
  'for i in $(seq 1 400); do printf "\\033[3$((i%8))m%04d the quick brown fox\\033[0m\\n" $i; done\n'

/** How long a person waits for the next session when they step through many. */
export default async function switching(): Promise<Measurement[]> {
  const userData = storeWithSessions()
  // An empty home folder: what the person's own shell does at its start is no part of this.
  const app = await TestApplication.start({ userData, env: { HOME: userData, ORVANE_TERM_DEBUG: '1' } })
  try {
    const page = await app.page()
    await page.waitForFunction(
      count => '__termDebug' in globalThis && __termDebug.ids().length === count,
      {},
      SESSIONS,
    )
    for (let index = 0; index < SESSIONS; index++) {
      await page.evaluate((id, text) => api.writeTerminal(id, text), sessionId(index), FILL)
    }
    await page.locator('button ::-p-text(Open Terminal)').click()
    await new Promise(resolve => setTimeout(resolve, 3000))

    // The first round draws each terminal for the first time.
    await addFrameTimer(page)
    const first = await page.evaluate(stepThrough, SESSIONS)
    const later = await page.evaluate(stepThrough, SESSIONS * 3)
    await page.locator('header [title="System Monitor"]').click()
    const front = await page.evaluate(clickThroughTabs, 40)
    await page.evaluate(() => document.querySelector<HTMLElement>('[data-session-tab]')!.click())
    const split = await page.evaluate(splitInFour, 12)
    const row = (name: string, value: number, atMost: number) => ({ name, value, unit: 'ms', atMost })
    return [
      row('switch to a session shown before, median', percentile(later, 0.5), 50),
      row('switch to a session shown before, slowest of twenty', percentile(later, 0.95), 100),
      row('page or session brought to the front by its tab, median', percentile(front, 0.5), 50),
      row('four sessions side by side, median', percentile(split, 0.5), 100),
      row('switch to a session never shown, slowest of twenty', percentile(first, 0.95), 150),
    ]
  } finally {
    await app.dispose()
  }
}

/** Goes from a page to the session behind it and back, by their tabs. Runs in the page. */
async function clickThroughTabs(count: number): Promise<number[]> {
  const times: number[] = []
  for (let index = 0; index < count; index++) {
    const tab = document.querySelector<HTMLElement>(index % 2 ? '[data-page-tab]' : '[data-session-tab]')!
    times.push(await timeUntilDrawn(() => tab.click()))
    if (tab.dataset['active'] !== 'true') throw new Error('The tab did not come to the front')
    await new Promise(resolve => setTimeout(resolve, 60))
  }
  return times
}

/** Drops three more sessions at once beside the one on screen. Runs in the page. */
async function splitInFour(count: number): Promise<number[]> {
  const area = document.querySelector('[data-wide-panes]')!
  const send = (type: string, target: Element, sessionId: string) => {
    const dataTransfer = new DataTransfer()
    dataTransfer.setData('application/x-session-id', sessionId)
    target.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true }))
  }
  const times: number[] = []
  for (let index = 0; index < count; index++) {
    const hidden = document.querySelectorAll<HTMLElement>('[data-session-id][data-visible="false"]')
    const ids = [...hidden].slice(index, index + 3).map(box => box.dataset['sessionId']!)
    send('dragover', area, '')
    await new Promise(resolve => setTimeout(resolve, 60))
    const cover = area.lastElementChild!
    times.push(await timeUntilDrawn(() => ids.forEach(id => void send('drop', cover, id))))
    if (document.querySelectorAll('[data-terminal-slot]').length !== 4)
      throw new Error('There are no four panes')
    for (let left = 4; left > 1; left--) {
      document.querySelector<HTMLElement>('[title="Remove from split"]')!.click()
      await new Promise(resolve => setTimeout(resolve, 60))
    }
  }
  return times
}

/** Steps to the next session and takes the time until its frame has been drawn. Runs in the page. */
async function stepThrough(count: number): Promise<number[]> {
  const times: number[] = []
  const shown = () =>
    document.querySelector<HTMLElement>('[data-session-id][data-visible="true"]')?.dataset['sessionId']
  for (let index = 0; index < count; index++) {
    const before = shown()
    const key = { key: ']', code: 'BracketRight', altKey: true, bubbles: true, cancelable: true }
    const press = () => document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', key))
    times.push(await timeUntilDrawn(press))
    if (shown() === before) throw new Error('The session did not change')
    await new Promise(resolve => setTimeout(resolve, 60))
  }
  return times
}

const percentile = (values: number[], part: number) =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length * part)]!

const sessionId = (index: number) => `00000000-0000-4000-8000-${String(index).padStart(12, '0')}`

function storeWithSessions(): string {
  const userData = mkdtempSync(join(tmpdir(), 'bench-'))
  const sessions = Array.from({ length: SESSIONS }, (_, index) => ({
    id: sessionId(index),
    name: `Session ${index + 1}`,
    cwd: tmpdir(),
    type: 'regular',
  }))
  const workspace = { id: 'workspace', name: 'Many', path: tmpdir(), createdAt: 1, sessions }
  // Not every platform has a key for the next session by default.
  const shortcuts = { nextSession: { key: ']', modifiers: ['alt'], code: ']' } }
  const settings = {
    showHomeWorkspace: false,
    defaultShell: 'bash',
    hasCompletedOnboarding: true,
    keyboard: { shortcuts },
  }
  mkdirSync(userData, { recursive: true })
  writeFileSync(join(userData, 'config.json'), JSON.stringify({ workspaces: [workspace], settings }))
  return userData
}
