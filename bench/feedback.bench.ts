/*
 * Measures how long the picture for a report takes while four terminals full of coloured text are
 * on screen, and the longest frame in the meantime. A store with four sessions is written, the
 * application is started on it beside a feedback service, and the sessions are laid out next to
 * each other. Each round then clicks a point, types, waits for the picture and closes the popup,
 * which the next round relies on.
 */
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { TestApplication } from '../e2e/application'
import { FeedbackService } from '../e2e/feedback-service'
import { type Measurement, median } from './measurement'

const ROUNDS = 10
const FILL =
  'for i in $(seq 1 400); do printf "\\033[3$((i%8))m%04d the quick brown fox\\033[0m\\n" $i; done\n'

/** How long a tester waits for the picture, and whether their writing falters meanwhile. */
export default async function feedback(): Promise<Measurement[]> {
  const service = await FeedbackService.start()
  const userData = storeWithSessions()
  const app = await TestApplication.start({ userData, env: { HOME: userData, ...service.env } })
  try {
    const page = await app.page()
    await page.setViewport({ width: 1440, height: 900 })
    await page.click(`[data-session-item="${sessionId(0)}"]`)
    await page.evaluate(showBeside, [1, 2, 3].map(sessionId))
    await page.waitForFunction(() => document.querySelectorAll('[data-terminal-slot]').length === 4)
    for (const index of [0, 1, 2, 3]) {
      await page.evaluate((id, text) => api.writeTerminal(id, text), sessionId(index), FILL)
    }
    await page.click('#tellwick-floating-button')
    await new Promise(resolve => setTimeout(resolve, 3000))
    const pictures: number[] = []
    const frames: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      // The point moves 40 pixels to the right each round, from 400 to 760.
      const { picture, frame } = await reportOnce(page, 400 + round * 40)
      pictures.push(picture)
      frames.push(frame)
    }
    return [
      { name: 'a picture for a report, of four terminals', value: median(pictures), unit: 'ms', atMost: 250 },
      { name: 'the longest frame while one writes it', value: median(frames), unit: 'ms', atMost: 50 },
    ]
  } finally {
    await app.dispose()
    service.stop()
  }
}

/** Points at something and writes on while its picture is taken. */
async function reportOnce(page: Page, x: number): Promise<{ picture: number; frame: number }> {
  // Started but not awaited, so that the page is already watching when the click comes.
  const measured = page.evaluate(
    () =>
      new Promise<{ picture: number; frame: number }>(resolve => {
        // The popup stands at once.
        let start = 0
        let frame = 0
        let last = performance.now()
        // Runs once a frame. The popup appeared after the previous look, so the clock starts
        // there: seen at 1016 after a look at 1000, it counts from 1000. Gaps between frames count
        // from the next look on.
        const look = () => {
          const now = performance.now()
          if (start > 0) frame = Math.max(frame, now - last)
          else if (document.querySelector('.twk-popup')) start = last
          last = now
          if (document.querySelector('.twk-shot img')) resolve({ picture: now - start, frame })
          else requestAnimationFrame(look)
        }
        look()
      }),
  )
  await page.mouse.click(x, 300)
  await page.keyboard.type('It takes a moment.')
  const times = await measured
  // A popup left open would start the next round's clock before its click.
  await page.keyboard.press('Escape')
  return times
}

/** Drops sessions beside the one on screen. Runs in the page. */
function showBeside(ids: string[]): Promise<void> {
  const area = document.querySelector('[data-wide-panes]')!
  const send = (type: string, target: Element, sessionId: string) => {
    const dataTransfer = new DataTransfer()
    dataTransfer.setData('application/x-session-id', sessionId)
    target.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true }))
  }
  // This first event is to make the page lay a cover over the area. The drops go to that cover,
  // 100 ms later.
  send('dragover', area, '')
  return new Promise(resolve =>
    setTimeout(() => {
      const cover = area.lastElementChild!
      for (const id of ids) send('drop', cover, id)
      resolve()
    }, 100),
  )
}

/**
 * Gives the same ids to the store and to the selectors that look for a session: index 2 ends in
 * 000000000002.
 */
const sessionId = (index: number) => `00000000-0000-4000-8000-${String(index).padStart(12, '0')}`

function storeWithSessions(): string {
  const userData = mkdtempSync(join(tmpdir(), 'bench-'))
  const sessions = [0, 1, 2, 3].map(index => ({
    id: sessionId(index),
    name: `Session ${index + 1}`,
    cwd: tmpdir(),
    type: 'regular',
  }))
  const workspaces = [{ id: 'workspace', name: 'Four', path: tmpdir(), createdAt: 1, sessions }]
  const settings = { showHomeWorkspace: false, defaultShell: 'bash', hasCompletedOnboarding: true }
  writeFileSync(join(userData, 'config.json'), JSON.stringify({ workspaces, settings }))
  return userData
}
