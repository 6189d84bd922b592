/*
 * Measures two costs of having many sessions: how long the Board in a started application takes to
 * draw after each filter choice, and how long a look at every session holds up this process. The
 * first part writes a store to disk, starts the application on it and times clicks inside its
 * page. The second needs no window: it fills real terminals and calls the service directly.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { TestApplication } from '../e2e/application'
import { startControlApi } from './control-api-service'
import { addFrameTimer } from './drawn-frame'
import { longestPause } from './longest-pause'
import { type Measurement, median } from './measurement'

const SESSIONS = 200
const LEADS = 8
const RUNS = 9
const ROLES = ['work', 'talk', 'watch'] as const

/** What a board of many sessions costs the person who filters it, and the terminals behind it. */
export default async function board(): Promise<Measurement[]> {
  return [
    {
      name: `filter the Board among ${SESSIONS} sessions, median`,
      value: await timeFilters(),
      unit: 'ms',
      atMost: 33,
    },
    { name: `look at ${SESSIONS} sessions: longest pause`, value: await timePeeks(), unit: 'ms', atMost: 10 },
  ]
}

async function timeFilters(): Promise<number> {
  const userData = storeWithSessions()
  const app = await TestApplication.start({ userData, env: { HOME: userData } })
  try {
    const page = await app.page()
    await addFrameTimer(page)
    await page.setViewport({ width: 1440, height: 900 })
    // Two hundred shells start in the background; they are no part of this.
    await wait(15_000)
    await page.keyboard.down('Control')
    await page.keyboard.press('4')
    await page.keyboard.up('Control')
    await page.waitForSelector('[data-board-card]')
    await page.locator('[aria-label="Filter by role"]').click()
    await page.waitForSelector('[data-board-menu-item]')
    // The function travels to the page as text, so it can use its argument and what the page
    // holds, such as the timer added above, but nothing from this module.
    return median(await page.evaluate(timeChoices, RUNS))
  } finally {
    await app.dispose()
  }
}

/** Ticks every entry of the open menu and takes the time until each frame has been drawn. Runs in the page. */
async function timeChoices(rounds: number): Promise<number[]> {
  const times: number[] = []
  for (let round = 0; round < rounds; round++) {
    for (const entry of document.querySelectorAll<HTMLElement>('[data-board-menu-item]')) {
      times.push(await timeUntilDrawn(() => entry.click()))
      // Work that follows a drawn frame gets 30 ms to finish outside the timed part, or it would
      // count against the next click.
      await new Promise(resolve => setTimeout(resolve, 30))
    }
  }
  return times
}

/** A few sessions have opened most of the others. */
function storeWithSessions(): string {
  const userData = mkdtempSync(join(tmpdir(), 'bench-'))
  const path = join(userData, 'project')
  mkdirSync(path)
  const idOf = (index: number) => `00000000-0000-4000-8000-${String(index).padStart(12, '0')}`
  // The first eight are leads. After them the role follows the index: session 8 gets ROLES[2],
  // 'watch', and session 9 gets 'work'.
  const sessions = Array.from({ length: SESSIONS }, (_, index) => ({
    id: idOf(index),
    name: `session ${index}`,
    cwd: path,
    type: 'regular',
    role: index < LEADS ? 'lead' : ROLES[index % ROLES.length],
  }))
  // Sessions 8 to 191 were opened by the leads in turn, 23 by each: session 8 by session 0,
  // session 15 by session 7, session 16 by session 0 again. The last eight have no opener.
  const sessionRelations = sessions.slice(LEADS, -LEADS).map(({ id }, index) => ({
    ...{ from: idOf(index % LEADS), to: id },
    ...{ kind: 'opened', at: index },
  }))
  const workspaces = [{ id: 'w', name: 'project', path, createdAt: 1, sessions }]
  const settings = { showHomeWorkspace: false, defaultShell: 'bash', hasCompletedOnboarding: true }
  writeFileSync(join(userData, 'config.json'), JSON.stringify({ workspaces, sessionRelations, settings }))
  return userData
}

const FILL_SCREEN =
  'i=0; while [ $i -lt 200 ]; do i=$((i+1)); echo "$i the quick brown fox jumps over the lazy dog"; done\r'

async function timePeeks(): Promise<number> {
  const { log } = console
  console.log = () => {}
  const folder = mkdtempSync(join(tmpdir(), 'bench-'))
  const { host, mirror, service, ids } = startControlApi(folder, SESSIONS)
  try {
    for (const id of ids) {
      host.createTerminal(id, tmpdir(), 120, 40, '/bin/sh')
      host.writeInput(id, FILL_SCREEN)
    }
    // One of the 40 rows holds the cursor and stays empty, so 39 rows are a full screen.
    while (ids.some(id => mirror.screen(id).length < 39)) await wait(100)
    await wait(1000)
    const pauses: number[] = []
    for (let run = 0; run < RUNS; run++) {
      pauses.push(await longestPause(() => service.listings.peekSessions(ids)))
    }
    return median(pauses)
  } finally {
    await host.killAll()
    mirror.disposeAll()
    rmSync(folder, { recursive: true, force: true })
    console.log = log
  }
}
