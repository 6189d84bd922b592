/*
 * Times how fast a chat appears and grows, and counts late frames while a far longer one scrolls.
 * Each round reloads the page, shows the first turns and adds nine more one at a time. The
 * scrolling comes last, on a chat of 2000 turns whose own arrival is not reported. The helper
 * functions run in the page, where showTurns exists.
 */
import { type Measurement, median } from './measurement'
import { openPiecePage } from './piece-page'

/** What `many-turns.tsx` offers. */
declare function showTurns(count: number): void

const TURNS = 200
const LOADED = 2000
const ROUNDS = 5
const FRAMES = 60
/** A frame that the screen shows twice. */
const LATE_MS = 25

/** How long a person waits for a long chat full of work, and whether it scrolls smoothly when all of it is loaded. */
export default async function chatView(): Promise<Measurement[]> {
  const page = await openPiecePage('conversation/many-turns.tsx')
  try {
    await page.setViewport({ width: 1440, height: 900 })
    const draws: number[] = []
    const additions: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      await page.reload()
      // Fonts that load during a measurement would add to it. The empty answer keeps font objects
      // from being sent back out of the page.
      await page.evaluate(() => Promise.all([...document.fonts].map(font => font.load())).then(() => {}))
      await page.waitForSelector('textarea')
      draws.push(await page.evaluate(timeToShow, TURNS))
      for (let count = TURNS + 1; count < TURNS + 10; count++) {
        additions.push(await page.evaluate(timeToShow, count))
      }
    }
    await page.evaluate(timeToShow, LOADED)
    const late: number[] = []
    for (let round = 0; round < ROUNDS; round++) late.push(await page.evaluate(scroll, FRAMES, LATE_MS))
    return [
      { name: `show a chat of ${TURNS} turns`, value: Math.min(...draws), unit: 'ms', atMost: 300 },
      { name: 'show one more turn', value: median(additions), unit: 'ms', atMost: 30 },
      {
        name: `dropped frames while ${LOADED} turns scroll, of ${FRAMES}`,
        value: Math.min(...late),
        atMost: 2,
      },
    ]
  } finally {
    await page.browser().close()
  }
}

async function timeToShow(count: number): Promise<number> {
  const start = performance.now()
  showTurns(count)
  while (document.querySelectorAll('[data-turn]').length !== count) {
    if (performance.now() - start > 30_000) throw new Error('The turns never came.')
    await new Promise(resolve => setTimeout(resolve))
  }
  // Asking for a size forces the layout of the new turns, so its cost is part of the time.
  document.body.getBoundingClientRect()
  return performance.now() - start
}

/** Answers how many frames came late. */
async function scroll(frames: number, lateMs: number): Promise<number> {
  const scroller = document.querySelector('[data-turn-group]')!.parentElement!.parentElement!
  let late = 0
  let last = await new Promise<number>(requestAnimationFrame)
  for (let frame = 0; frame < frames; frame++) {
    scroller.scrollTop -= 120
    const now = await new Promise<number>(requestAnimationFrame)
    // At 60 frames a second the gap is about 17 ms, or 33 when one is missed, which exceeds 25. A
    // longer gap still counts once.
    if (now - last > lateMs) late++
    last = now
  }
  return late
}
