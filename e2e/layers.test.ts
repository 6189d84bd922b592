import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { ElementHandle, KeyInput, Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { TestApplication } from './application'

let app: TestApplication
let page: Page

beforeAll(async () => {
  app = await TestApplication.start()
  page = await app.page()
})
afterAll(() => app.dispose())

const named = (name: string, role = 'button') =>
  page.waitForSelector(`::-p-aria([name="${name}"][role="${role}"])`) as Promise<ElementHandle<HTMLElement>>

const press = async (...keys: KeyInput[]) => {
  for (const key of keys) await page.keyboard.press(key)
}

/** The name of what has the keyboard; "shell" for a terminal. */
const holder = () =>
  page.evaluate(() => {
    const focused = document.activeElement!
    return focused.matches('.xterm-helper-textarea') ? 'shell' : focused.ariaLabel || focused.textContent
  })

/** Whatever a shell is sent from here on. */
async function watchShell(): Promise<() => Promise<string>> {
  await page.evaluate(() => {
    const heard: string[] = []
    const note = ({ key }: Event & { key?: string }) => heard.push(key!)
    // The second comes to whatever has the keyboard after the first.
    for (const type of ['keydown', 'keypress']) document.activeElement!.addEventListener(type, note, true)
    Object.assign(window, { heard })
  })
  return () => page.evaluate(() => (window as unknown as { heard: string[] }).heard.join(' '))
}

async function openShop(): Promise<void> {
  const path = join(app.userData, 'shop')
  mkdirSync(path)
  await (await named('Add Workspace')).click()
  await app.until(async () => (await app.tell({ do: 'dialogs' })).dialogs.length === 1, 'the folder dialog')
  await app.tell({ do: 'answer', path })
  await named('shop')
  await app.until(async () => (await holder()) === 'shell', 'the terminal')
}

test('menus and dialogs keep their keys from the shell, and give it the keyboard back', async () => {
  await openShop()
  const heard = await watchShell()

  // The mouse leaves the keyboard in the terminal; the first key brings it into the menu.
  await (await named('shop')).click({ button: 'right' })
  await named('Copy Path', 'menuitem')
  expect(await holder()).toBe('shell')
  await press('Enter', 'ArrowDown')
  expect(await holder()).toBe('Pin to Top')
  await press('c', 'c', 'ArrowUp')
  expect(await holder()).toBe('Copy Name')
  await page.keyboard.type('copy p')
  expect(await holder()).toBe('Copy Path')
  await press('Escape')
  expect(await holder()).toBe('shell')

  // What would lose something starts on Cancel and stays until a button is pressed.
  await (await named('shop')).hover()
  await (await named('Delete workspace')).click()
  expect(await holder()).toBe('Cancel')
  await press('Escape', 'Tab', 'Tab', 'Tab')
  expect(await holder()).toMatch(/^Delete/)
  // Not even code that means well takes the keyboard out of it.
  await page.evaluate(() => document.querySelector<HTMLElement>('[data-visible="true"] textarea')!.focus())
  expect(await holder()).toMatch(/^Delete/)
  await press('Tab', 'Enter')
  expect(await holder()).toBe('shell')

  // A form starts in its field; Escape leaves this one.
  await (await named('More')).click()
  await (await named('New Folder', 'menuitem')).click()
  expect(await holder()).toBe('Folder name')
  await press('a', 'Escape')
  expect(await holder()).toBe('shell')
  await (await named('More')).click()
  await (await named('New Folder', 'menuitem')).click()
  await press('a', 'Enter')
  expect(await holder()).toBe('shell')

  // The same button closes the search.
  const search = await named('Search projects and sessions')
  await search.click()
  await page.waitForFunction(() => document.activeElement instanceof HTMLInputElement)
  await press('a')
  await search.click()
  await app.until(async () => (await holder()) === 'shell', 'the shell to have the keyboard')
  expect(await heard()).toBe('')
  await press('x')
  expect(await heard()).toBe('x')
})

test('a title is drawn as a tooltip, and is in its place again afterwards', async () => {
  const more = await named('More')
  await more.hover()
  const tooltip = await page.waitForSelector('[role="tooltip"]')
  expect(await tooltip!.evaluate(({ textContent }) => textContent)).toBe('More')
  // The browser's own would lie over it.
  expect(await more.evaluate(({ title }) => title)).toBe('')
  await page.mouse.move(600, 400)
  await page.waitForFunction(() => !document.querySelector('[role="tooltip"]'))
  expect(await more.evaluate(({ title }) => title)).toBe('More')
})

test('a double click opens a dialog or closes it, and presses nothing else', async () => {
  const pressTwice = async (name: string) => (await named(name)).click({ count: 2, delay: 20 })
  await pressTwice('Source Control')
  // The button for the settings lies behind it.
  await pressTwice('Close')
  await pressTwice('Review Diff')
  await pressTwice('Close')
  await page.waitForFunction(() => !document.querySelector('[role="dialog"]'))
})

test('a press beside the buttons of a question leaves them the keyboard', async () => {
  const answer = page.evaluate(() =>
    api.showMessageBox({ message: 'Sure?', buttons: ['No', 'Yes'], defaultId: 1, cancelId: 0 }),
  )
  await named('Yes')
  await page.mouse.click(5, 5)
  await page.mouse.click(600, 380)
  await press('Enter')
  expect(await answer).toMatchObject({ response: 1 })
})
