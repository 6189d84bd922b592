import type { ElementHandle, KeyInput, Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { TestApplication } from './application'
import { hindrances } from './hindrances'
import { PRIMARY } from './keys'
import { idOf, storeReleaseSessions } from './release-sessions'
import { newHome, removeHome } from './test-home'

let app: TestApplication
let page: Page
let home: string

beforeAll(async () => {
  home = newHome()
  app = await TestApplication.start({
    userData: storeReleaseSessions(home),
    env: { HOME: home, SHELL: '/bin/bash', CLAUDE_CONFIG_DIR: '' },
  })
  page = await app.page()
  await page.setViewport({ width: 1440, height: 900 })
})
afterAll(async () => {
  await app.dispose()
  removeHome(home)
})

const wait = (selector: string) => page.waitForSelector(selector) as Promise<ElementHandle<HTMLElement>>
const press = async (selector: string) => (await wait(selector)).click()
const row = `[data-session-item="${idOf('Checkout')}"]`

async function chord(key: KeyInput, ...modifiers: KeyInput[]): Promise<void> {
  const held = [PRIMARY, ...modifiers] as const
  for (const modifier of held) await page.keyboard.down(modifier)
  await page.keyboard.press(key)
  for (const modifier of held) await page.keyboard.up(modifier)
}

/** Everything that the elements open, one after the other. New ones among them are looked at without being named here. */
async function lookBehind(
  selector: string,
  leaveOut: RegExp,
  found: Record<string, string[]>,
): Promise<void> {
  const names = await page.$$eval(selector, buttons => buttons.map(one => one.ariaLabel ?? one.textContent))
  for (const [index, name] of names.entries()) {
    if (leaveOut.test(name)) continue
    await (await page.$$(selector))[index]!.click()
    const isInDialog = selector.includes('aria-modal')
    found[name] = await hindrances(page, isInDialog ? '[aria-modal]' : undefined)
    if (isInDialog) continue
    await leave()
    await press(row)
  }
}

/** Out of a field, of the dialog, and of the page. */
async function leave(): Promise<void> {
  for (let time = 0; time < 3; time++) await page.keyboard.press('Escape')
}

test('no screen keeps anybody out', async () => {
  const found: Record<string, string[]> = {}
  await press(row)
  found['Terminal'] = await hindrances(page)
  await lookBehind(
    'main > header button:enabled, aside > header button:enabled',
    /^(Add|Close|Back|Forward)/,
    found,
  )

  for (const [name, key] of Object.entries({ Tree: '3', List: '2', Board: '4', Folders: '1' } as const)) {
    await chord(key)
    found[name] = await hindrances(page)
  }
  await (await wait(row)).click({ button: 'right' })
  await wait('[role="menu"]')
  found['Menu'] = await hindrances(page)
  await page.keyboard.press('Escape')

  await press('main > header [title^="Settings"]')
  await wait('[aria-modal]')
  await lookBehind('[aria-modal] nav button', /^$/, found)
  await leave()

  const wrong = Object.entries(found).filter(([, problems]) => problems.length > 0)
  expect(wrong).toEqual([])
  expect(Object.keys(found).length).toBeGreaterThan(25)
})
