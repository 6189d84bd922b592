/*
 * Uses the application from a phone-sized WebKit browser by touch, while the desktop page feeds
 * the same sessions. One phone is started and paired for all tests, and each test begins by
 * opening the plain address again. The tests share the 'Refunds' session, whose agent follows
 * SCRIPT, so what one test writes there is still in the chat for the next.
 */
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { TestApplication } from '../application'
import { answerAndFindBack, MIGRATING, pair, startForPhones } from '../phone-way'
import { idOf, type Name } from '../release-sessions'
import { removeHome } from '../test-home'
import { WebKitPhone } from './webkit'

const PICTURE =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

/** "Tell 30" is answered with as many paragraphs. */
const SCRIPT = `export default async agent => {
  for (;;) {
    const text = await agent.message()
    ${MIGRATING} else if (text.startsWith('Tell')) {
      const paragraphs = Array.from({ length: Number.parseInt(text.slice(5)) }, (_, index) => 'Paragraph ' + (index + 1) + '.')
      await agent.work(20)
      agent.answer(paragraphs.join('\\n\\n') + '\\n\\nThat was ' + text)
    } else if (text === 'Draw') {
      agent.files.run('draw', 'drawn', '${PICTURE}')
      agent.answer('Here it is.')
    }
  }
}`

let home: string
let app: TestApplication
let page: Page
let onScreen: (name: Name, text: string) => Promise<void>
let address: string
let phone: WebKitPhone

beforeAll(async () => {
  ;({ home, app, page, onScreen, address } = await startForPhones(SCRIPT))
  phone = await WebKitPhone.start()
  await phone.open(address)
  await pair(page, phone)
})
afterAll(async () => {
  // The `?.` covers a start that failed halfway, when phone or app was never set.
  await phone?.end()
  await app?.dispose()
  removeHome(home)
})
beforeEach(() => phone.open(address))

test('a person answers an agent, reads a file it names, and finds the way back', () =>
  answerAndFindBack(phone))

test('a long chat opens at its end, follows it, and lets nobody lose their place', async () => {
  // The lengths go round through 10, 20, 30, 40 and 0 paragraphs: message 4 asks for 40, message 5
  // for none. The number at the end makes each answer distinct, so the wait below cannot be met by
  // an earlier one.
  for (let count = 1; count <= 25; count++) {
    await page.evaluate(
      (id, text) => api.writeTerminal(id, text),
      idOf('Refunds'),
      `Tell ${(count % 5) * 10} of ${count}`,
    )
    await page.evaluate(id => api.writeTerminal(id, '\r'), idOf('Refunds'))
    await onScreen('Refunds', `That was Tell ${(count % 5) * 10} of ${count}`)
  }
  await phone.open(`${address}?session=${idOf('Refunds')}&view=chat`)
  await phone.shows('of 25')
  // Below 2 rather than exactly 0, as scroll positions can be fractions of a pixel.
  await expect.poll(() => phone.evaluate(wayToEnd)).toBeLessThan(2)

  await phone.type('Message Claude', 'Tell 60 lines')
  await phone.tap('Send')
  await phone.shows('That was Tell 60 lines')
  await expect.poll(() => phone.evaluate(wayToEnd)).toBeLessThan(2)

  for (let swipes = 0; swipes < 10; swipes++) {
    // The turn and its height on the screen are noted before the swipe. A swipe of 120 should move
    // that same turn by 100 to 140, so a jump to another place in the chat fails.
    const { turn, y } = await phone.evaluate(turnInMiddle)
    await phone.scrollUp([200, 350], 120)
    // By a screen or more, if the turns above were only now given their heights.
    await expect.poll(async () => (await phone.evaluate(placeOf, turn)) - y).toBeGreaterThan(100)
    expect((await phone.evaluate(placeOf, turn)) - y).toBeLessThan(140)
  }
})

test('a picture is copied, and Back closes it and nothing else', async () => {
  await phone.open(`${address}?session=${idOf('Refunds')}&view=chat`)
  await phone.type('Message Claude', 'Draw')
  await phone.tap('Send')
  await phone.shows('Here it is')
  // What was done is folded at the end of the work.
  await phone.has('[aria-label="Working"]', false)
  await phone.tapWords('1 command')
  await phone.tapWords('draw', '[data-turn]:last-of-type')
  await phone.tap('Open image')
  await phone.tap('Copy image')
  await phone.shows('Copied')
  await phone.back()
  await phone.has('dialog', false)
  // The chat is still on view, so Back went no further than the picture.
  await phone.has('.chat-view')
})

// These run in the page.

/** How much of the chat is below what is seen. */
function wayToEnd(): number {
  // Climbs from a turn to the first ancestor that overflows and can scroll. With a scrollHeight of
  // 3000, a clientHeight of 700 and a scrollTop of 2300, nothing is left below.
  let area = document.querySelector('[data-turn]')!
  while (area.scrollHeight <= area.clientHeight || getComputedStyle(area).overflowY === 'visible')
    area = area.parentElement!
  return area.scrollHeight - area.clientHeight - area.scrollTop
}

/**
 * The phone sends this as source text, so it can use only its arguments and what the page has, not
 * the constants or helpers around it.
 */
function turnInMiddle(): { turn: string; y: number } {
  const turn = document.elementFromPoint(200, 350)!.closest<HTMLElement>('[data-turn]')!
  return { turn: turn.dataset.turn!, y: turn.getBoundingClientRect().y }
}

const placeOf = (turn: string) => document.querySelector(`[data-turn="${turn}"]`)!.getBoundingClientRect().y
