/*
 * Walks a whole application through its board, with a scripted agent in one of its sessions. One
 * application serves both tests: the hook before each test clears the page's storage and loads the
 * page anew, but the sessions stay as the test before left them. The helpers read `app` and `page`
 * when they are called, so they still work after the second test has quit the application and
 * started another one on the same user data. Most checks poll, because the board follows the
 * terminals with a delay.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ElementHandle, Page } from 'puppeteer-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { TestApplication } from './application'
import { pressShortcut, pressTogether } from './keys'
import { idOf, type Name, storeReleaseSessions } from './release-sessions'
import { newHome, removeHome } from './test-home'

/** It asks once, and then does nothing more. */
const SCRIPT = `export default async agent => {
  await agent.message()
  await agent.choose('permission', { command: 'npm run migrate' })
  for (;;) await agent.message()
}`

/**
 * Set anew by `start`, so a test must not keep an older copy across a restart.
 */
let app: TestApplication
let page: Page
let home: string

async function start(userData: string): Promise<void> {
  // The script has to exist before the application starts, which gets its path in the environment.
  const script = join(home, 'script.mjs')
  writeFileSync(script, SCRIPT)
  app = await TestApplication.start({
    userData,
    env: { HOME: home, CLAUDE_CONFIG_DIR: '', ORVANE_CLAUDE_SYNC_MS: '100', ORVANE_AGENT_SCRIPT: script },
  })
  page = await app.page()
  await page.setViewport({ width: 1440, height: 900 })
}

beforeAll(async () => {
  home = newHome()
  await start(storeReleaseSessions(home))
})
// Loading the page anew ends no terminal and restores no name. `app.page()` then waits until the
// sessions are back.
beforeEach(async () => {
  await page.evaluate(() => localStorage.clear())
  await page.reload()
  page = await app.page()
})
afterAll(async () => {
  await app.dispose()
  removeHome(home)
})

const named = (name: string, role = 'button') =>
  page.waitForSelector(`::-p-aria([name="${name}"][role="${role}"])`) as Promise<ElementHandle<HTMLElement>>
/**
 * The button's name carries the present choice, so a caller has to know it: after `status` was
 * chosen, "Group: Lead" is called "Group: Status".
 */
const choose = async (button: string, entry: string) => {
  await (await named(button)).click()
  await page.locator(`[data-board-menu-item="${entry}"]`).click()
}
/**
 * Goes by the session's id, so `card('Notes')` still finds the card once it is called "Minutes".
 */
const card = (name: Name) => `[data-board-card="${idOf(name)}"]`
/**
 * The names in document order as one string, such as "Prices,Server", which `shows` can compare
 * with `===`.
 */
const cards = () =>
  page.$$eval('[data-board-card]', cards =>
    cards.map(card => card.querySelector('.truncate')!.textContent).join(),
  )
/**
 * Waits for strict equality, so `read` has to give a string or undefined; two equal arrays would
 * not match.
 */
const shows = (read: () => Promise<unknown>, expected: unknown) =>
  app
    .until(async () => (await read()) === expected, String(expected))
    .catch(async error => {
      throw new Error(`Instead: ${await read()}`, { cause: error })
    })
/** The session whose card, head or row has the keyboard. */
const focused = () => page.evaluate(() => Object.values((document.activeElement as HTMLElement).dataset)[0])
/**
 * Undefined while no session is beside the board.
 */
const peeked = () => page.evaluate(() => document.querySelector('[data-session-peek]')?.ariaLabel)
const onScreen = () =>
  page.$$eval('[data-session-id][data-visible="true"]', boxes => boxes.map(box => box.ariaLabel).join())

test('a person finds who waits among all sessions, looks in, and goes there', async () => {
  const screenHas = (text: string) =>
    app.until(
      async () =>
        (await page.evaluate(id => api.getTerminalPreview(id, 20), idOf('Prices'))).join().includes(text),
      text,
    )
  await screenHas('at-prompt>')
  await page.evaluate(id => api.sendTextToTerminal(id, 'claude\r'), idOf('Prices'))
  await screenHas('? for shortcuts')
  // The script's first `message()` takes this, and only then does it ask for permission.
  await page.evaluate(id => api.sendTextToTerminal(id, 'go\r'), idOf('Prices'))
  await pressShortcut(page, 'openBoard')
  await page.waitForSelector(`${card('Prices')}[data-state="waiting"] ::-p-text(Do you want to proceed?)`)
  // What the board lies over is passed on the way back to the tabs.
  await page.waitForSelector('[data-board-page]:focus')
  await pressTogether(page, 'Shift', 'Tab')
  await page.waitForSelector('[data-page-tab] :focus')
  // Checkout leads its lane and Release stands above all of them.
  expect(await cards()).toBe('Prices,Refunds,Notes,Server')

  // This button is a switch: the filter outlasts the change of grouping below, and the second
  // press takes it away.
  await (await named('1 waiting')).click()
  await shows(cards, 'Prices')
  await choose('Group: Lead', 'status')
  await shows(cards, 'Prices')
  await (await named('1 waiting')).click()
  await shows(cards, 'Prices,Release,Checkout,Refunds,Notes,Server')

  // It takes the keyboard along to its next column.
  await page.focus(card('Prices'))
  // Return accepts the option that the agent's question offers first, so the card stops waiting
  // and moves.
  await page.evaluate(id => api.sendTextToTerminal(id, '\r'), idOf('Prices'))
  await page.waitForSelector(`${card('Prices')}:not([data-state="waiting"])`)
  await shows(focused, idOf('Prices'))

  await page.click(card('Refunds'))
  await shows(peeked, 'Session: Refunds')
  await page.waitForFunction(() =>
    document.querySelector('[data-session-peek]')?.textContent.includes('at-prompt>'),
  )
  // The first Escape belongs to the menu.
  await (await named('Group: Status')).click()
  await page.waitForSelector('[data-board-menu-item]')
  await page.keyboard.press('Escape')
  expect(await peeked()).toBe('Session: Refunds')
  // With the menu gone, this Escape reaches the session beside the board.
  await page.keyboard.press('Escape')
  await shows(peeked, undefined)
  await shows(focused, idOf('Refunds'))

  await page.keyboard.down('Shift')
  await page.keyboard.press('Enter')
  await page.keyboard.up('Shift')
  await shows(peeked, 'Session: Refunds')
  await page.keyboard.press('Escape')
  await shows(focused, idOf('Refunds'))
  // Without Shift, Enter leaves the board for the session itself. The board stays in the document
  // and is merely hidden.
  await page.keyboard.press('Enter')
  await shows(onScreen, 'Refunds')
  expect(await page.$eval('[data-board-page]', page => page.ariaHidden)).toBe('true')
})

test('the menu of a card renames and ends sessions, and the board stays', async () => {
  await pressShortcut(page, 'openBoard')
  await page.locator(card('Notes')).click({ button: 'right' })
  await (await named('Rename', 'menuitem')).click()
  await (await named('Session name', 'textbox')).evaluate(field => field.matches(':focus'))
  // The line break is typed as Enter, which ends the renaming.
  await page.keyboard.type('Minutes\n')
  await shows(
    () => page.$eval(card('Notes'), card => card.querySelector('.truncate')!.textContent),
    'Minutes',
  )

  await page.click(card('Notes'))
  await shows(peeked, 'Session: Minutes')
  // With a session beside the board, the shortcut that closes sessions means that one.
  await pressShortcut(page, 'closeSession')
  await shows(cards, 'Prices,Refunds,Server')
  await shows(peeked, undefined)
  expect(await page.$eval('[data-board-page]', page => page.ariaHidden)).toBe('false')

  // The card that had the keyboard is gone.
  await page.locator(card('Refunds')).click({ button: 'right' })
  await (await named('Delete', 'menuitem')).click()
  await shows(cards, 'Prices,Server')
  await shows(() => page.evaluate(() => document.activeElement!.ariaLabel), 'Board')

  await choose('Group: Lead', 'status')
  await choose('Display — what the cards show', 'sessionId')
  const { userData } = app
  // Quitting keeps the user-data folder, which `dispose` would remove, so the next start finds the
  // choice made above.
  await app.quit()
  await start(userData)
  await pressShortcut(page, 'openBoard')
  await page.waitForSelector(card('Server'))
  expect(await page.$eval(card('Server'), card => card.textContent)).toContain('#6000')
})
