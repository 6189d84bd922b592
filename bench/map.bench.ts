import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { TestApplication } from '../e2e/application'
import { addFrameTimer } from './drawn-frame'
import { type Measurement, median } from './measurement'

const SESSIONS = 200
const LEADS = 8
const STEPS = 50

/** Two frames. */
const MOST_MS = 33

/** How long a person with many sessions waits for the map to zoom. */
export default async function map(): Promise<Measurement[]> {
  const userData = storeWithTrees()
  const app = await TestApplication.start({ userData, env: { HOME: userData } })
  try {
    const page = await app.page()
    await addFrameTimer(page)
    await page.setViewport({ width: 1440, height: 900 })
    // Two hundred shells start in the background; they are no part of this.
    await wait(15_000)
    await page.keyboard.down('Control')
    await page.keyboard.press('5')
    await page.keyboard.up('Control')
    await page.waitForFunction(
      count => document.querySelectorAll('[data-map-node]').length === count,
      {},
      SESSIONS,
    )
    const value = median(await page.evaluate(timeZoomSteps, STEPS))
    return [{ name: `zoom the Map of ${SESSIONS} sessions, median`, value, unit: 'ms', atMost: MOST_MS }]
  } finally {
    await app.dispose()
  }
}

/** Zooms in and out again, and takes the time until each frame has been drawn. Runs in the page. */
async function timeZoomSteps(steps: number): Promise<number[]> {
  const times: number[] = []
  for (let step = 0; step < steps; step++) {
    const button = document.querySelector<HTMLElement>(`[aria-label="Zoom ${step % 10 < 5 ? 'in' : 'out'}"]`)!
    times.push(await timeUntilDrawn(() => button.click()))
    await new Promise(resolve => setTimeout(resolve, 30))
  }
  return times
}

/** A few sessions have opened all others. */
function storeWithTrees(): string {
  const userData = mkdtempSync(join(tmpdir(), 'bench-'))
  const idOf = (index: number) => `00000000-0000-4000-8000-${String(index).padStart(12, '0')}`
  const sessions = Array.from({ length: SESSIONS }, (_, index) => ({
    id: idOf(index),
    name: `session ${index}`,
    cwd: userData,
    type: 'regular',
  }))
  const sessionRelations = sessions.slice(LEADS).map(({ id }, index) => ({
    from: idOf(index % LEADS),
    to: id,
    kind: 'opened',
    at: index,
  }))
  const workspaces = [{ id: 'w', name: 'project', path: userData, createdAt: 1, sessions }]
  const settings = { showHomeWorkspace: false, defaultShell: 'bash', hasCompletedOnboarding: true }
  writeFileSync(join(userData, 'config.json'), JSON.stringify({ workspaces, sessionRelations, settings }))
  return userData
}
