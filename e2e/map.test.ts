/*
 * Walks through the map of sessions and the list of related ones with mouse and keyboard, and
 * checks what is in the middle, in focus and on screen after each step. The application is started
 * once with stored sessions. Before each test the page forgets its local storage and loads anew,
 * while the application and its records go on, so sessions and relations made by one test are
 * there for the next. Small readers return plain values, and `shows` polls them until they match.
 */
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { TestApplication } from './application'
import { PRIMARY, pressShortcut, pressTogether } from './keys'
import { idOf, type Name, storeReleaseSessions } from './release-sessions'
import { newHome, removeHome } from './test-home'

let app: TestApplication
let page: Page
let home: string

async function start(userData: string): Promise<void> {
  app = await TestApplication.start({ userData, env: { HOME: home } })
  page = await app.page()
  await page.setViewport({ width: 1440, height: 900 })
}

beforeAll(async () => {
  home = newHome()
  await start(storeReleaseSessions(home))
})
// Storage has to be emptied before the reload, or the page would start from what the test before
// has left there.
beforeEach(async () => {
  await page.evaluate(() => localStorage.clear())
  await page.reload()
  page = await app.page()
})
afterAll(async () => {
  await app.dispose()
  removeHome(home)
})

const node = (name: Name) => `[data-map-node="${idOf(name)}"]`
const row = (name: Name) => `[data-related-session="${idOf(name)}"]`
const button = (name: string) => page.locator(`::-p-aria([name="${name}"][role="button"])`)

/**
 * Compares with `===`, so a reader has to return a string, a number or `undefined`, not an array.
 * `undefined` stands for an element that is not there.
 */
const shows = (read: () => Promise<unknown>, expected: unknown) =>
  app
    .until(async () => (await read()) === expected, String(expected))
    .catch(async error => {
      throw new Error(`Instead: ${await read()}`, { cause: error })
    })
const middle = () => page.evaluate(() => document.querySelector('[data-center="true"]')?.textContent)
const peeked = () => page.evaluate(() => document.querySelector('[data-session-peek]')?.ariaLabel)
const focused = () => page.evaluate(() => document.activeElement?.ariaLabel)
/**
 * The map page has to exist, in front or not: `$eval` throws when nothing matches.
 */
const isInFront = () => page.$eval('[data-map-page]', page => page.ariaHidden === 'false')
/**
 * The names are joined in the order of the list, so a check of this text covers the order, too.
 */
const rows = () =>
  page.$$eval('[data-related-session]', rows =>
    rows.map(row => row.querySelector('.truncate')!.textContent).join(),
  )
const onScreen = () =>
  page.$$eval('[data-session-id][data-visible="true"]', boxes => boxes.map(box => box.ariaLabel).join())

test('a person follows who opened whom, looks into a session, and finds the way back', async () => {
  await pressShortcut(page, 'openMap')
  // The second click calls off what the first one would do.
  await page.locator(node('Checkout')).click({ count: 2 })
  await shows(middle, 'Checkout')
  await page.locator(node('Refunds')).click({ count: 2 })
  await shows(middle, 'Refunds')
  expect(await peeked()).toBeUndefined()
  // Two double clicks have moved the middle twice, so it takes two steps back until no session is
  // in the middle.
  await page.keyboard.press('Backspace')
  await shows(middle, 'Checkout')
  await page.keyboard.press('Backspace')
  await shows(middle, undefined)

  await pressTogether(page, PRIMARY, 'f')
  await page.keyboard.type('re')
  await page.keyboard.press('Enter')
  await page.waitForSelector(`${node('Refunds')}[data-find="current"]`)
  // From the search field the arrow moves the focus to the session that was found.
  await page.keyboard.press('ArrowDown')
  await shows(focused, 'Refunds — Idle, opened by Checkout')
  // One step up from 100% gives 110%. The button carries the current zoom in its name, so finding
  // it proves the step.
  await pressTogether(page, PRIMARY, '=')
  await button('Zoom 110% — back to 100%').click()
  // It empties the field first.
  await page.focus('[aria-label="Find a session in the map"]')
  await page.keyboard.press('Escape')
  await page.waitForSelector(`${node('Refunds')}[data-find="none"]`)

  await page.locator(node('Prices')).click()
  await shows(peeked, 'Session: Prices')
  // This Escape closes the peek alone: the map stays in front, and the focus returns to the
  // session that was clicked.
  await page.keyboard.press('Escape')
  await shows(peeked, undefined)
  await shows(focused, 'Prices — Idle, opened by Checkout')
  expect(await isInFront()).toBe(true)
  await page.keyboard.press('Enter')
  await shows(onScreen, 'Prices')
  expect(await isInFront()).toBe(false)

  await pressShortcut(page, 'openMap')
  // With Alt held, the session joins what is on screen instead of replacing it.
  await page.keyboard.down('Alt')
  await page.locator(node('Server')).click()
  await page.keyboard.up('Alt')
  await shows(onScreen, 'Prices,Server')
})

test('the map of all sessions begins at the one on screen', async () => {
  // A window this small has room for less of the map, so where it begins matters. The threshold of
  // 1 asks for the complete node in view.
  await page.setViewport({ width: 800, height: 300 })
  await page.locator(`[data-session-item="${idOf('Server')}"] [data-row-button]`).click()
  await shows(onScreen, 'Server')
  await pressShortcut(page, 'openMap')
  const server = (await page.waitForSelector(node('Server')))!
  expect(await server.isIntersectingViewport({ threshold: 1 })).toBe(true)
  // The viewport belongs to the shared page, so the usual size is put back for the test that
  // follows.
  await page.setViewport({ width: 1440, height: 900 })
})

test('the list around a session takes in others, starts new ones and opens some side by side', async () => {
  // The row is found by its text and clicked from within the page, so it need not be in view.
  await page.evaluate(id => {
    const rows = [...document.querySelectorAll<HTMLElement>('[data-session-item] [data-row-button]')]
    rows.find(row => row.textContent.includes(id))!.click()
  }, 'Checkout')
  await shows(onScreen, 'Checkout')
  await pressShortcut(page, 'toggleRelated')
  await shows(rows, 'Refunds,Prices,Release')

  await page.locator('[aria-label="Add a session"]').click()
  await page.keyboard.type('note')
  await page.locator('[title="Add to related sessions"]').click()
  await shows(rows, 'Notes,Refunds,Prices,Release')
  await page.locator(row('Notes')).hover()
  await button('Remove Notes from related sessions').click()
  await shows(rows, 'Refunds,Prices,Release')

  await page.locator('[data-map-page] [title="Start a session and list it here"]').click()
  await page.locator('#new-session-name').click()
  await page.keyboard.type('Fresh\n')
  await shows(rows, 'Fresh,Refunds,Prices,Release')
  expect(await isInFront()).toBe(true)
  // The new session has come on screen behind the page, and is typed into as soon as that goes.
  await page.keyboard.press('Escape')
  await page.waitForFunction(() =>
    document.activeElement?.closest('[data-session-id][data-visible="true"][aria-label="Fresh"]'),
  )

  // `Fresh` is on screen now, so this is the list around `Fresh`. `Checkout` is a row itself and
  // brings the sessions related to it.
  await pressShortcut(page, 'toggleRelated')
  await shows(rows, 'Release,Checkout,Refunds,Prices')
  // It is here by way of Checkout only.
  expect(
    await page.$eval(`${row('Release')} [aria-label^="Remove"]`, remove => remove.matches(':disabled')),
  ).toBe(true)
  await page.click(`${row('Prices')} input`)
  await page.click(`${row('Checkout')} input`)
  await button('Open side by side').click()
  // The two ticked sessions come on screen together with the one already there, which makes three.
  await app.until(async () => (await onScreen()).split(',').length === 3, 'three sessions')

  await pressShortcut(page, 'toggleRelated')
  await page.locator('[title^="Sessions above this one"]').click()
  // The restart happens within the test, so local storage is not emptied in between. The choice
  // about sessions above must still hold afterwards: with `Checkout` in the middle, two nodes are
  // drawn.
  const { userData } = app
  await app.quit()
  await start(userData)
  await pressShortcut(page, 'openMap')
  await page.locator(node('Checkout')).click({ count: 2 })
  await shows(() => page.$$eval('[data-map-node]', nodes => nodes.length), 2)
})
