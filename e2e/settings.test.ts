import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { freePort, TestApplication } from './application'
import { newHome, removeHome } from './test-home'

let home: string
let app: TestApplication
let page: Page
const env = () => ({
  HOME: home,
  SHELL: '/bin/bash',
  CODEX_HOME: '',
  CLAUDE_CONFIG_DIR: '',
  ORVANE_HOME: join(home, '.orvane'),
})

beforeEach(async () => {
  home = newHome()
  app = await TestApplication.start({ env: env() })
  page = await app.page()
  await press('Open Terminal')
  await page.waitForSelector('[data-session-id][data-visible="true"] .xterm-helper-textarea')
})
afterEach(async () => {
  await app.dispose()
  removeHome(home)
})

const press = async (name: string) => (await page.waitForSelector(`::-p-aria([name="${name}"])`))!.click()
const sessionCount = () => page.evaluate(async () => (await api.getWorkspaces())[0]!.sessions.length)
const isSettingsOpen = async () => (await page.$('[aria-modal][aria-label="Settings"]')) !== null
const stored = () => page.evaluate(() => api.getSettings())

/** Presses keys as a person does: the last one while the others are held. */
async function chord(...keys: import('puppeteer-core').KeyInput[]): Promise<void> {
  for (const key of keys) await page.keyboard.down(key)
  for (const key of keys.reverse()) await page.keyboard.up(key)
}

async function openSettings(category: string): Promise<void> {
  await press('Settings')
  await press(category)
}

test('a chord is recorded, refused when it is taken, and works once it is saved', async () => {
  await openSettings('Keyboard')
  await press('Toggle Sidebar: Ctrl+Shift+B')
  // No shortcut acts meanwhile, not even the one that closes the settings.
  await chord('Control', 'Comma')
  await page.waitForSelector('::-p-text(Already used by "Toggle Settings")')
  await chord('Control', 'Shift', 'KeyY')
  await page.waitForSelector('::-p-aria([name="Toggle Sidebar: Ctrl+Shift+Y"])')
  await press('Rename Tab: Ctrl+Shift+R')
  await page.keyboard.press('Escape')
  expect(await isSettingsOpen()).toBe(true)

  const isSidebarOpen = async () => (await page.$('aside')) !== null
  await press('Cancel')
  await chord('Control', 'Shift', 'KeyY')
  expect(await isSidebarOpen()).toBe(true)

  await openSettings('Keyboard')
  await press('Toggle Sidebar: Ctrl+Shift+B')
  await chord('Control', 'Shift', 'KeyY')
  await press('Save')
  await page.waitForFunction(() => !document.querySelector('[aria-modal]'))
  await chord('Control', 'Shift', 'KeyY')
  await page.waitForFunction(() => !document.querySelector('aside'))
  expect(Object.keys((await stored()).keyboard!.shortcuts!)).toHaveLength(47)
})

test('behind a dialog no shortcut acts, and New Tab held down opens one', async () => {
  const held = async () => {
    for (const key of ['Control', 'Shift'] as const) await page.keyboard.down(key)
    for (let time = 0; time < 5; time++) await page.keyboard.down('KeyT')
    for (const key of ['KeyT', 'Shift', 'Control'] as const) await page.keyboard.up(key)
  }
  await held()
  await app.until(async () => (await sessionCount()) === 2, 'the new tab')
  await openSettings('General')
  await held()
  await chord('Control', 'Alt', 'KeyW')
  await chord('Control', 'Comma')
  await page.waitForFunction(() => !document.querySelector('[aria-modal]'))
  await chord('Control', 'Shift', 'KeyW')
  // Longer than New Tab waits for a digit.
  await new Promise(resolve => setTimeout(resolve, 700))
  expect(await sessionCount()).toBe(2)
})

test('what acts at once outlasts Cancel, other changes and a restart', async () => {
  await openSettings('Agents')
  await press('Enable AI Control API')
  const port = await freePort()
  await (await page.waitForSelector('::-p-aria([name="Port"])'))!.click({ clickCount: 3 })
  await page.keyboard.type(`${port}\n`)
  await page.waitForSelector(`::-p-text(Listening on http://127.0.0.1:${port})`)
  await press('Enable Official Integration')
  await page.waitForSelector('::-p-text(Connected)')
  await press('Enable usage alerts')
  await press('Enable Session Monitoring')
  await press('Cancel')

  await openSettings('Sidebar')
  await press('Show Session Count')
  await press('Save')
  await page.waitForFunction(() => !document.querySelector('[aria-modal]'))
  const expected = {
    controlApi: { enabled: true, port },
    agentHooks: { enabled: true },
    usageAlerts: { enabled: false },
    hooks: { enabled: true },
    showSessionCount: true,
  }
  expect(await stored()).toMatchObject(expected)
  expect(readFileSync(join(home, '.claude', 'settings.json'), 'utf8')).toContain(join(home, '.orvane'))

  const { userData } = app
  await app.quit()
  app = await TestApplication.start({ userData, env: env() })
  page = await app.page()
  expect(await stored()).toMatchObject(expected)
  expect(await page.evaluate(() => api.getControlApiState())).toMatchObject({ running: true, port })
})

test('settings that cannot be saved stay in the dialog, which says so', async () => {
  await openSettings('Sidebar')
  await press('Show Session Count')
  // Once, the page hears what it would on a full disk.
  await page.evaluate(() => {
    const { api: real } = globalThis
    const saveSettings = async () => {
      Object.assign(globalThis, { api: real })
      throw new Error('The disk is full')
    }
    Object.assign(globalThis, { api: { ...real, saveSettings } })
  })
  await press('Save')
  await page.waitForSelector('::-p-text(The disk is full)')
  await press('Save')
  await page.waitForFunction(() => !document.querySelector('[aria-modal]'))
  expect((await stored()).showSessionCount).toBe(true)
})

test('whatever the search finds leads to its row, which lights up', async () => {
  await press('Settings')
  const search = 'input[aria-label="Search settings"]'
  for (const [query, row] of [
    ['font', 'Sidebar Font Size'],
    ['port', 'AI Control API'],
    ['board shortcut', 'Board Tab'],
  ]) {
    await chord('Control', 'KeyF')
    await page.keyboard.type(`${query}\n`)
    await page.waitForFunction(
      row => document.querySelector('[data-settings-found]')?.textContent?.includes(row),
      {},
      row!,
    )
  }

  const found = new Set<string>()
  const dark: string[] = []
  for (const letter of 'abcdefghijklmnopqrstuvwxyz') {
    await page.locator(search).fill(letter)
    for (const title of await page.evaluate(unfoldResults)) {
      if (found.has(title)) continue
      found.add(title)
      if (!(await page.evaluate(pickResult, title))) dark.push(title)
    }
  }
  expect(dark).toEqual([])
  expect(found.size).toBeGreaterThan(70)

  // Escape empties the search first.
  await page.focus(search)
  await page.keyboard.press('Escape')
  expect(await isSettingsOpen()).toBe(true)
  await page.keyboard.press('Escape')
  expect(await isSettingsOpen()).toBe(false)
})

/** In the page: answers the tooltips of everything that was found. */
async function unfoldResults(): Promise<string[]> {
  const buttons = () => [...document.querySelectorAll<HTMLElement>('nav button')]
  for (;;) {
    const more = buttons().find(({ textContent }) => /^\+\d+ more$/.test(textContent!))
    if (!more) break
    more.click()
    await new Promise(resolve => setTimeout(resolve))
  }
  return buttons().flatMap(({ title, ariaLabel }) => (title && !ariaLabel ? [title] : []))
}

/** In the page: whether the row that it names lights up. */
async function pickResult(title: string): Promise<boolean> {
  const buttons = [...document.querySelectorAll<HTMLElement>('nav button')]
  buttons.find(button => button.title === title)!.click()
  const end = Date.now() + 2000
  while (Date.now() < end) {
    await new Promise(resolve => setTimeout(resolve, 5))
    const row = document.querySelector('[data-settings-found]')
    if (row?.textContent?.includes(title.split(' (')[0]!)) return true
  }
  return false
}
