import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { TestApplication } from '../e2e/application'
import type { Measurement } from './measurement'

const SESSIONS = 30
/** Each terminal is full of coloured text, as after a day's work. */
const FILL =
  'for i in $(seq 1 400); do printf "\\033[3$((i%8))m%04d the quick brown fox\\033[0m\\n" $i; done\n'

/** How long a person waits for the next session when they step through many. */
export default async function switching(): Promise<Measurement[]> {
  const userData = storeWithSessions()
  // An empty home folder: what the person's own shell does at its start is no part of this.
  const app = await TestApplication.start({ userData, env: { HOME: userData } })
  try {
    const page = await app.page()
    await page.waitForFunction(
      count => document.querySelectorAll('[data-session-id] .xterm').length === count,
      {},
      SESSIONS,
    )
    for (let index = 0; index < SESSIONS; index++) {
      await page.evaluate((id, text) => api.writeTerminal(id, text), sessionId(index), FILL)
    }
    await page.locator('button ::-p-text(Open Terminal)').click()
    await new Promise(resolve => setTimeout(resolve, 3000))

    // The first round draws each terminal for the first time.
    const first = await page.evaluate(stepThrough, SESSIONS)
    const later = await page.evaluate(stepThrough, SESSIONS * 3)
    const row = (name: string, value: number, atMost: number) => ({ name, value, unit: 'ms', atMost })
    return [
      row('switch to a session shown before, median', percentile(later, 0.5), 50),
      row('switch to a session shown before, slowest of twenty', percentile(later, 0.95), 100),
      row('switch to a session never shown, slowest of twenty', percentile(first, 0.95), 150),
    ]
  } finally {
    await app.dispose()
  }
}

/** Steps to the next session and takes the time until its frame has been drawn. Runs in the page. */
async function stepThrough(count: number): Promise<number[]> {
  const times: number[] = []
  const shown = () =>
    document.querySelector<HTMLElement>('[data-session-id][data-visible="true"]')?.dataset['sessionId']
  for (let index = 0; index < count; index++) {
    const before = shown()
    const start = performance.now()
    const key = { key: ']', code: 'BracketRight', ctrlKey: true, bubbles: true, cancelable: true }
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', key))
    await new Promise<void>(resolve => {
      requestAnimationFrame(() => {
        const afterFrame = new MessageChannel()
        afterFrame.port1.onmessage = () => resolve()
        afterFrame.port2.postMessage(null)
      })
    })
    times.push(performance.now() - start)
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
  const settings = { showHomeWorkspace: false, defaultShell: 'bash', hasCompletedOnboarding: true }
  mkdirSync(userData, { recursive: true })
  writeFileSync(join(userData, 'config.json'), JSON.stringify({ workspaces: [workspace], settings }))
  return userData
}
