/*
 * Builds a repository of 20,000 small files, changes part of it and measures how long the window
 * takes to show its status and a long diff, how many frames come late while that diff scrolls, and
 * how long reads of the same repository block the process that runs them. The reads come first, in
 * this process, before the application starts on the same folder. Git's own median time is
 * subtracted from the two times in the window, so those rows hold only what comes on top.
 */
import { execFileSync } from 'node:child_process'
import {
  appendFileSync,
  closeSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { TestApplication } from '../e2e/application'
import { newWorkspace } from '../src/main/records/new-workspace'
import { readDiffSummary } from '../src/main/source-control/review/diff-summary'
import { readFileDiff } from '../src/main/source-control/review/file-diff'
import { readStatus } from '../src/main/source-control/status'
import { longestPause } from './longest-pause'
import { type Measurement, median } from './measurement'
import { startAside } from './start-aside'

const FILES = 20_000
const CHANGED = 1000
const LINES = 4000
const ROUNDS = 7
const FRAMES = 60
/** A frame that the screen shows twice. */
const LATE_MS = 25

/** What a person waits for beyond git itself, and how long a large repository holds up the terminals. */
export default async function sourceControl(): Promise<Measurement[]> {
  const userData = mkdtempSync(join(tmpdir(), 'bench-'))
  const folder = join(userData, 'project')
  // Runs git in the repository and throws if it exits with an error. Its standard error is
  // dropped, and the limit on collected output is far above the default.
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', folder, ...args], { maxBuffer: 1e9, stdio: ['ignore', 'pipe', 'ignore'] })
  makeRepository(folder, git)
  const timeGit = (...args: string[]) => {
    const times = Array.from({ length: ROUNDS }, () => {
      const start = performance.now()
      git(...args)
      return performance.now() - start
    })
    return median(times)
  }

  await startAside()
  const pauses = await timePauses(folder)
  const app = await TestApplication.start({ userData, env: { HOME: userData } })
  try {
    const page = await app.page()
    await page.setViewport({ width: 1440, height: 900 })
    await page.locator('::-p-text(Reviewed)').click()
    const statuses: number[] = []
    const diffs: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      statuses.push(await timeUntilShown(page, 'button[aria-label="Source Control"]', '[data-file]', 1))
      await page.keyboard.press('Escape')
      await page.waitForFunction(() => !document.querySelector('dialog'))
      await page.click('button[aria-label="Review Diff"]')
      await page.waitForSelector('button[title="0/long"]')
      await page.waitForSelector('[data-line]')
      // The first lines fill the window; the others follow.
      diffs.push(await timeUntilShown(page, 'button[title="0/long"]', '[data-line="0:100"]', 1))
      await page.waitForSelector(`[data-line="0:${LINES - 1}"]`)
      // The last round leaves the diff open, because scroll needs its lines on the page.
      if (round < ROUNDS - 1) await page.keyboard.press('Escape')
    }
    const late: number[] = []
    for (let round = 0; round < ROUNDS; round++) late.push(await page.evaluate(scroll, FRAMES, LATE_MS))
    const status = timeGit('status', '--porcelain=v2', '--branch', '-z', '--untracked-files=all')
    const diff = timeGit('diff', 'HEAD', '--', '0/long')
    return [
      {
        name: `show the status of ${FILES} files, ${CHANGED} changed, beyond git's own ${Math.round(status)} ms`,
        value: median(statuses) - status,
        unit: 'ms',
        atMost: 100,
      },
      {
        name: `show ${LINES} changed lines, beyond git's own ${Math.round(diff)} ms`,
        value: median(diffs) - diff,
        unit: 'ms',
        atMost: 150,
      },
      { name: `dropped frames while they scroll, of ${FRAMES}`, value: median(late), atMost: 2 },
      ...pauses,
    ]
  } finally {
    await app.dispose()
  }
}

function makeRepository(folder: string, git: (...args: string[]) => unknown): void {
  // Half of LINES on each side: the old file has line0 to line1999, the new one line4000 to
  // line5999. With no line in common, the diff has 2000 removed and 2000 added lines, 4000 in all.
  const text = (from: number) =>
    Array.from({ length: LINES / 2 }, (_, line) => `const line${from + line} = ${line}\n`)
  for (let index = 0; index < FILES; index++) {
    const place = join(folder, String(index % 100))
    // The first hundred indexes each make their folder, so that it exists for the later files:
    // index 250 goes into folder 50. The long file needs folder 0 as well.
    if (index < 100) mkdirSync(place, { recursive: true })
    writeFileSync(join(place, `file ${index}`), `${index}\n`)
  }
  writeFileSync(join(folder, '0/long'), text(0).join(''))
  writeLargeFile(join(folder, 'large'), 'a')
  git('init', '-q')
  git('add', '.')
  // The commit gets its identity here, so it works on a machine where git has none set.
  git('-c', 'user.name=me', '-c', 'user.email=me', 'commit', '-qm', 'first')
  for (let index = 0; index < CHANGED; index++) {
    appendFileSync(join(folder, String(index % 100), `file ${index}`), 'changed\n')
  }
  writeFileSync(join(folder, '0/long'), text(LINES).join(''))
  writeLargeFile(join(folder, 'large'), 'b')
  // Written after the commit and not added, so git sees it as untracked, while the file large is a
  // changed one.
  writeLargeFile(join(folder, 'large and new'), 'b')
  const workspace = {
    ...newWorkspace({ name: 'project', path: folder }),
    sessions: [
      { id: '10000000-0000-4000-8000-000000000000', name: 'Reviewed', cwd: folder, type: 'regular' },
    ],
  }
  const settings = { showHomeWorkspace: false, defaultShell: '/bin/bash', hasCompletedOnboarding: true }
  writeFileSync(join(folder, '../config.json'), JSON.stringify({ workspaces: [workspace], settings }))
}

const LARGE_BYTES = 50 * 1024 * 1024

function writeLargeFile(path: string, letter: string): void {
  const piece = `${letter.repeat(99)}\n`.repeat(10_000)
  const file = openSync(path, 'w')
  // A piece is 100 bytes times 10,000, one million bytes. The loop stops at the first total that
  // reaches 52,428,800, so 53 pieces are written.
  for (let bytes = 0; bytes < LARGE_BYTES; bytes += piece.length) writeSync(file, piece)
  closeSync(file)
}

/** With the writing of the answer, as the page gets it. */
async function timePauses(folder: string): Promise<Measurement[]> {
  const workspace = newWorkspace({ name: 'project', path: folder })
  const work = {
    'read the status': () => readStatus(folder),
    'list the changes': () => readDiffSummary(workspace, 'head'),
    'compare a file of 50 MB': () => readFileDiff(workspace, 'large', 'head'),
    'compare a new file of 50 MB': () => readFileDiff(workspace, 'large and new', 'head'),
  }
  const rows: Measurement[] = []
  for (const [name, read] of Object.entries(work)) {
    const pauses: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      pauses.push(await longestPause(async () => JSON.stringify(await read())))
    }
    rows.push({ name: `${name}: longest pause`, value: median(pauses), unit: 'ms', atMost: 20 })
  }
  return rows
}

/** From a press until there are so many elements, and their frame has been drawn. */
const timeUntilShown = (page: Page, button: string, selector: string, count: number) =>
  page.evaluate(
    async (button, selector, count) => {
      const start = performance.now()
      document.querySelector<HTMLElement>(button)!.click()
      const isShown = () => document.querySelectorAll(selector).length >= count
      // The count is looked at right after the click and then once per timer, so the page can work
      // between two looks. The limit of 30 seconds keeps a missing element from holding up the
      // benchmark forever.
      while (!isShown()) {
        if (performance.now() - start > 30_000) throw new Error(`${selector} never came`)
        await new Promise(resolve => setTimeout(resolve))
      }
      // The callback runs before its frame is painted; the timer after it lets the browser go on
      // to draw before the clock is read.
      await new Promise(requestAnimationFrame)
      await new Promise(resolve => setTimeout(resolve))
      return performance.now() - start
    },
    button,
    selector,
    count,
  )

/** Answers how many frames came late. */
async function scroll(frames: number, lateMs: number): Promise<number> {
  const scroller = document.querySelector('[role="listbox"]')!.parentElement!
  // Each round begins at the top, so all of them scroll the same stretch.
  scroller.scrollTop = 0
  let late = 0
  let last = await new Promise<number>(requestAnimationFrame)
  for (let frame = 0; frame < frames; frame++) {
    scroller.scrollTop += 300
    const now = await new Promise<number>(requestAnimationFrame)
    // A gap above 25 ms counts as one late frame, however long it is: on a 60 Hz screen 17 ms is
    // in time and 33 ms is late.
    if (now - last > lateMs) late++
    last = now
  }
  return late
}
