/*
 * Times the built phone page in a browser, against a local server that answers the page's API with
 * fixed data. Each round starts from a fresh browser context and passes through the same stages:
 * the session list, the bytes fetched until then, opening a chat, loading its earlier turns and
 * scrolling through them. The functions handed to `page.evaluate` run inside the page, so they see
 * its DOM and their arguments but none of this module's constants. A last pass, with a server of
 * its own, times the picture for a report.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { fileURLToPath } from 'node:url'
import puppeteer, { type Browser, type Page } from 'puppeteer-core'
import { WebSocketServer } from 'ws'
import { PageFiles } from '../src/main/phone/server/page-files'
import { findBrowser } from '../src/platform/browser-location'
import { manyTurns } from '../src/renderer/src/pieces/conversation/scenes'
import { PHONE_API, type PhoneMeResponse } from '../src/shared/phone/api'
import type { PhoneSessionRow, PhoneSessionsResponse } from '../src/shared/phone/sessions'
import { type Measurement, median } from './measurement'

const PAGES = fileURLToPath(new URL('../dist/renderer', import.meta.url))
const SESSIONS = 200
const TURNS = 200
const ROUNDS = 3
const FRAMES = 60
/** A frame that the screen shows twice. */
const LATE_MS = 25
/** How much slower a phone is than this computer. */
const SLOWED = 4

const ME = { access: 'full', role: 'drive', via: 'device', deviceLabel: 'iPhone' } as const

/**
 * The padded index keeps the ids unique and shaped like UUIDs. Session 6, for example, gets an id
 * that starts with 00000006, the state `idle` (6 % 4 = 2) and the folder f0.
 */
const row = (index: number): PhoneSessionRow => ({
  id: `${String(index).padStart(8, '0')}-0000-4000-8000-000000000000`,
  name: `Session ${index}`,
  workspaceId: 'w',
  workspaceName: 'webshop',
  agent: 'claude',
  state: (['working', 'waiting', 'idle', 'done'] as const)[index % 4]!,
  sessionFolderId: `f${Math.floor(index / 25)}`,
})

/**
 * These ids have to match those that `row` hands out: 200 / 25 gives f0 to f7, and session 199 is
 * in floor(199 / 25) = 7. Keep SESSIONS a multiple of 25, because a fractional length is cut off
 * and the last sessions would then name a folder that isn't listed.
 */
const FOLDERS = Array.from({ length: SESSIONS / 25 }, (_, index) => ({
  id: `f${index}`,
  name: `Folder ${index}`,
}))
const LIST: PhoneSessionsResponse = {
  sessions: Array.from({ length: SESSIONS }, (_, index) => row(index)),
  sessionFolders: FOLDERS,
  allSessionFolders: FOLDERS,
}

/** What a chat reads, as the phone server sends it. */
function conversation({ limit, known }: { limit: number; known: number[] }) {
  const turns = manyTurns(TURNS)
  // A turn's id is its index, so the last ones are the newest: with 200 turns, a limit of 50 gives
  // 150 to 199. `changed` carries the contents of those the page doesn't name in `known`, so a
  // request with a higher limit is sent only the turns it lacks.
  const ids = turns.map((_, id) => id).slice(-limit)
  return {
    agent: 'claude',
    turnIds: ids,
    changed: ids.filter(id => !known.includes(id)).map(id => ({ id, turn: turns[id] })),
    totalTurns: TURNS,
    truncated: false,
    working: false,
    prompt: null,
    suggestion: null,
    queued: [],
    unsent: [],
    meta: null,
    terminalOpened: null,
    revision: 1,
  }
}

/** The built page, with as much behind it as one person has. */
async function servePage(me: PhoneMeResponse = ME) {
  const page = new PageFiles(PAGES)
  const server = createServer(async (request, response) => {
    const path = request.url!.split('?')[0]!
    if (!path.startsWith('/api/')) return page.serve(path, response)
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk as Buffer)
    // Functions rather than values, so that only the chosen answer is made. `conversation` parses
    // the body, which would throw on a request that has none.
    const answers: Record<string, () => object> = {
      [PHONE_API.me]: () => me,
      [PHONE_API.sessions]: () => LIST,
      conversation: () => conversation(JSON.parse(Buffer.concat(chunks).toString())),
      threads: () => ({ threads: [] }),
      commands: () => ({ commands: [] }),
    }
    // Whole paths come first, then the last segment alone, so that a path ending in
    // `/conversation` is answered whatever session stands before it. Anything else gets a 404.
    const answer = answers[path] ?? answers[path.split('/').at(-1)!]
    response.writeHead(answer ? 200 : 404, { 'Content-Type': 'application/json' })
    response.end(JSON.stringify(answer?.() ?? { error: 'not_found' }))
  })
  const sockets = new WebSocketServer({ server })
  // Port 0 lets the system pick a free one, which `server.address()` knows only once the server
  // listens.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    close() {
      // `closeAllConnections` doesn't reach connections that were upgraded to WebSockets, so these
      // are ended on their own. Otherwise they would keep the server open.
      for (const socket of sockets.clients) socket.terminate()
      server.close()
      server.closeAllConnections()
    },
  }
}

/** How long a person waits with a phone in the hand. */
export default async function phone(): Promise<Measurement[]> {
  const server = await servePage()
  // Chromium refuses to start as root with its sandbox on, hence the extra argument for user 0.
  const browser = await puppeteer.launch({
    executablePath: findBrowser(),
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
  })
  try {
    const lists: number[] = []
    const chats: number[] = []
    const late: number[] = []
    const sizes: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      // Nothing is known from before.
      const context = await browser.createBrowserContext()
      const page = await context.newPage()
      await page.setViewport({ width: 390, height: 844, hasTouch: true, isMobile: true })
      // Set before the page is opened, so that the load itself is slowed too.
      await page.emulateCPUThrottling(SLOWED)
      await page.goto(server.address)
      const list = await page.evaluate(timeOfList, SESSIONS)
      lists.push(list)
      // `list` is a time on the page's own clock, the same one that resource entries use for
      // `startTime`, so the two can be compared directly.
      sizes.push(await page.evaluate(bytesUntil, list))
      // Requests still under way would otherwise compete with the chat and end up in its time.
      await page.waitForNetworkIdle()
      chats.push(await page.evaluate(timeOfChat))
      await loadAll(page)
      late.push(await page.evaluate(scroll, FRAMES, LATE_MS))
      await context.close()
    }
    // Taken once, and on a page without the slowed processor of the rounds above.
    const picture = await timeOfPicture(browser)
    return [
      {
        name: `phone: ${SESSIONS} sessions after a cold load`,
        value: median(lists),
        unit: 'ms',
        atMost: 1000,
      },
      {
        name: 'phone: scripts and styles until then',
        value: Math.min(...sizes) / 1000,
        unit: 'kB',
        atMost: 150,
      },
      { name: 'phone: the end of a chat after the tap', value: median(chats), unit: 'ms', atMost: 500 },
      {
        name: `phone: dropped frames while ${TURNS} turns scroll, of ${FRAMES}`,
        value: Math.min(...late),
        atMost: 5,
      },
      {
        name: `phone: a picture for a report, with ${TURNS} turns`,
        value: picture,
        unit: 'ms',
        atMost: 1000,
      },
    ]
  } finally {
    await browser.close()
    server.close()
  }
}

/** How long a tester waits for the form of a report, which comes with a picture of a long chat. */
async function timeOfPicture(browser: Browser): Promise<number> {
  const feedback = { appVersion: '1', endpoint: 'https://maker.test/in/project' }
  // A second server, because what `me` answers is fixed when a server is made.
  const server = await servePage({ ...ME, feedback })
  try {
    const page = await browser.newPage()
    await page.setViewport({ width: 390, height: 844, hasTouch: true, isMobile: true })
    await page.goto(server.address)
    // `timeOfChat` clicks the first row without waiting for it. In the rounds `timeOfList` has
    // seen to that already, here this line does.
    await page.waitForSelector('[data-session-item] button')
    await page.evaluate(timeOfChat)
    await loadAll(page)
    await page.click('#tellwick-floating-button')
    await page.click('[data-twk-pick-menu]')
    // The clock starts and stops inside the page, so the messages between puppeteer and the
    // browser aren't part of the time.
    return await page.evaluate(async () => {
      const start = performance.now()
      document.querySelector<HTMLElement>('[data-twk-pick-whole]')!.click()
      while (!document.querySelector('.twk-preview img')) await new Promise(requestAnimationFrame)
      return performance.now() - start
    })
  } finally {
    server.close()
  }
}

/** From the beginning of the load until the screen is full of rows. All of them must come. */
async function timeOfList(count: number): Promise<number> {
  const rows = () => document.querySelectorAll('[data-session-item]')
  // Without rows the end is 0, which keeps the loop below waiting.
  const end = () => [...rows()].at(-1)?.getBoundingClientRect().bottom ?? 0
  while (end() < innerHeight) await new Promise(requestAnimationFrame)
  // A frame callback runs before its frame is painted. One frame later, the rows found by the loop
  // have had their turn on the screen.
  await new Promise(requestAnimationFrame)
  // `performance.now()` counts from the start of the navigation, so no starting time has to be
  // subtracted.
  const time = performance.now()
  // The time is already taken. This wait only makes sure that a list which leaves rows out never
  // yields a number.
  while (rows().length < count) await new Promise(requestAnimationFrame)
  return time
}

/** Of scripts and styles, as they were sent. What is fetched ahead for later doesn't count, nor what came from the cache. */
function bytesUntil(time: number): number {
  const files = performance.getEntriesByType('resource') as PerformanceResourceTiming[]
  // A file counts in full if its request began before `time`, even when it finished later. The sum
  // is of compressed bodies, without headers.
  return files
    .filter(({ name, startTime }) => startTime < time && /\.(?:js|css)$/.test(name))
    .filter(({ transferSize }) => transferSize > 0)
    .reduce((bytes, { encodedBodySize }) => bytes + encodedBodySize, 0)
}

/**
 * Expects a page that shows no turn yet, since the loop would otherwise end at once and measure
 * nothing but a frame.
 */
async function timeOfChat(): Promise<number> {
  const start = performance.now()
  document.querySelector<HTMLElement>('[data-session-item] button')!.click()
  while (!document.querySelector('[data-turn]')) await new Promise(requestAnimationFrame)
  await new Promise(requestAnimationFrame)
  return performance.now() - start
}

async function loadAll(page: Page): Promise<void> {
  for (;;) {
    const count = await page.evaluate(() => document.querySelectorAll('[data-turn]').length)
    if (count >= TURNS) return
    const earlier = await page.waitForSelector('::-p-text(earlier)')
    await earlier!.evaluate(element => (element as HTMLElement).click())
    // Counting again before the new turns are in would click for the same ones twice.
    await page.waitForFunction(count => document.querySelectorAll('[data-turn]').length > count, {}, count)
  }
}

/** Answers how many frames came late. */
async function scroll(frames: number, lateMs: number): Promise<number> {
  const scroller = document.querySelector('[data-turn-group]')!.parentElement!.parentElement!
  let late = 0
  // The first frame only gives a time to compare with, so `frames` intervals are measured after
  // it.
  let last = await new Promise<number>(requestAnimationFrame)
  for (let frame = 0; frame < frames; frame++) {
    scroller.scrollTop -= 120
    const now = await new Promise<number>(requestAnimationFrame)
    // At 60 Hz frames are 16.7 ms apart, and one that is shown twice makes a gap of 33.3 ms, which
    // is above 25. A gap counts once however long it is: 100 ms also adds 1.
    if (now - last > lateMs) late++
    last = now
  }
  return late
}
