/*
 * Works the settings dialog with mouse and keyboard, then compares what was chosen with what the
 * application holds. One application serves all tests; before each, it starts over and opens a
 * terminal, and the helpers act on the shared `page` of that moment. A test opens a category,
 * changes something, leaves with Save or Cancel and reads the settings back. Failures are played
 * by putting a changed copy of the global `api` into the page. The last test replaces `app` with a
 * restarted one, which is then the one disposed of.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ElementHandle, Page } from 'puppeteer-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { freePort, TestApplication } from './application'
import { edit, isMac, keysOf, PRIMARY, pressShortcut, pressTogether, shortcutName } from './keys'
import { newHome, removeHome } from './test-home'

let home: string
let app: TestApplication
let page: Page
/**
 * A function, because `home` has no value until beforeAll has run.
 */
const env = () => ({
  HOME: home,
  CODEX_HOME: '',
  CLAUDE_CONFIG_DIR: '',
  ORVANE_HOME: join(home, '.orvane'),
})

beforeAll(async () => {
  home = newHome()
  app = await TestApplication.start({ env: env() })
})
// Leaves each test with one open session, which is why a new tab makes the count 2 further down.
beforeEach(async () => {
  page = await app.startOver()
  await press('Open Terminal')
  // This is the field in which xterm takes its keys; typing before it exists would go elsewhere.
  await page.waitForSelector('[data-session-id][data-visible="true"] .xterm-helper-textarea')
})
afterAll(async () => {
  await app.dispose()
  removeHome(home)
})

/**
 * Finds the element by its accessible name and waits for it, so each press also proves that the
 * control is there.
 */
const press = async (name: string) => (await page.waitForSelector(`::-p-aria([name="${name}"])`))!.click()
/**
 * Counts in the first workspace only.
 */
const sessionCount = () => page.evaluate(async () => (await api.getWorkspaces())[0]!.sessions.length)
/**
 * Looks once and does not wait, so it suits checks made after the dialog has had its chance to
 * change.
 */
const isSettingsOpen = async () => (await page.$('[aria-modal][aria-label="Settings"]')) !== null
const stored = () => page.evaluate(() => api.getSettings())

async function openSettings(category: string): Promise<void> {
  await press('Settings')
  await press(category)
}

test('a chord is recorded, refused when it is taken, and works once it is saved', async () => {
  await openSettings('Keyboard')
  // The name of the button contains the chord that is set now, which differs between platforms.
  await press(`Toggle Sidebar: ${shortcutName('toggleSidebar')}`)
  // No shortcut acts meanwhile, not even the one that closes the settings.
  await pressShortcut(page, 'toggleSettings')
  // A refusal does not end the recording: the next chord is taken without pressing the button
  // again.
  await page.waitForSelector('::-p-text(Already used by “Toggle Settings”)')
  await pressTogether(page, PRIMARY, 'Shift', 'KeyY')
  await page.waitForSelector(`::-p-aria([name="Toggle Sidebar: ${isMac ? '⌘⇧Y' : 'Ctrl+Shift+Y'}"])`)
  await press(`Rename Tab: ${shortcutName('renameSession')}`)
  // Escape ends the recording and must not reach the dialog, which it would otherwise close.
  await page.keyboard.press('Escape')
  expect(await isSettingsOpen()).toBe(true)

  const isSidebarOpen = async () => (await page.$('aside')) !== null
  // Cancel drops the recorded chord, so pressing it now has to leave the sidebar alone.
  await press('Cancel')
  await pressTogether(page, PRIMARY, 'Shift', 'KeyY')
  expect(await isSidebarOpen()).toBe(true)

  await openSettings('Keyboard')
  await press(`Toggle Sidebar: ${shortcutName('toggleSidebar')}`)
  await pressTogether(page, PRIMARY, 'Shift', 'KeyY')
  await press('Save')
  // The dialog has to be gone before the chord is tried, since shortcuts do nothing behind it.
  await page.waitForFunction(() => !document.querySelector('[aria-modal]'))
  await pressTogether(page, PRIMARY, 'Shift', 'KeyY')
  await page.waitForFunction(() => !document.querySelector('aside'))
  // One chord was changed, yet all of them are stored. The number has to follow when a shortcut is
  // added or removed.
  expect(Object.keys((await stored()).keyboard!.shortcuts!)).toHaveLength(47)
})

test('behind a dialog no shortcut acts, and New Tab held down opens one', async () => {
  const held = async () => {
    const keys = keysOf('newSession')
    for (const key of keys) await page.keyboard.down(key)
    // Puppeteer sends a key that is already down as a repeat, so the last key goes down five times
    // in all and must open a single tab.
    for (let repeat = 0; repeat < 4; repeat++) await page.keyboard.down(keys.at(-1)!)
    for (const key of keys.reverse()) await page.keyboard.up(key)
  }
  await held()
  await app.until(async () => (await sessionCount()) === 2, 'the new tab')
  await openSettings('General')
  // The same keys with the dialog open must add nothing, and the shortcut after them must close
  // nothing: the count is still 2 at the end.
  await held()
  await pressShortcut(page, 'closeSession')
  await pressShortcut(page, 'toggleSettings')
  await page.waitForFunction(() => !document.querySelector('[aria-modal]'))
  await pressShortcut(page, 'closeTab')
  // Longer than New Tab waits for a digit.
  await new Promise(resolve => setTimeout(resolve, 700))
  expect(await sessionCount()).toBe(2)
})

test('settings that cannot be saved stay in the dialog, which says so', async () => {
  await openSettings('Sidebar')
  await press('Show Session Count')
  // Once, the page hears what it would on a full disk.
  await page.evaluate(() => {
    const { api: real } = globalThis
    // Puts the real api back before it throws, so only the first Save fails.
    const saveSettings = async () => {
      Object.assign(globalThis, { api: real })
      throw new Error('The disk is full')
    }
    Object.assign(globalThis, { api: { ...real, saveSettings } })
  })
  await press('Save')
  await page.waitForSelector('::-p-text(The disk is full)')
  // Nothing is chosen again before this second Save, so the switch must have kept its position
  // through the failure.
  await press('Save')
  await page.waitForFunction(() => !document.querySelector('[aria-modal]'))
  expect((await stored()).showSessionCount).toBe(true)
})

/** Replaces what stands in a field. */
async function fill(label: string, text: string): Promise<void> {
  // Three clicks select all the text in the field, so that typing replaces it.
  await (await page.waitForSelector(`input[aria-label="${label}"]`))!.click({ count: 3 })
  await page.keyboard.type(text)
}

async function choose(select: string, choice: string): Promise<void> {
  // The button is named after its setting and its present value, with a colon between them, so
  // only the beginning is matched.
  await (await page.waitForSelector(`button[aria-label^="${select}:"]`))!.click()
  await (await page.waitForSelector(`[role="menu"] ::-p-text(${choice})`))!.click()
}

async function save(): Promise<void> {
  await press('Save')
  // A dialog that closes is the sign that the save went through. After a failure it stays, and
  // this times out.
  await page.waitForFunction(() => !document.querySelector('[aria-modal]'))
}

test('what is chosen holds after Save, for terminals, ports and loops, and not after Cancel', async () => {
  await openSettings('Terminal')
  await choose('Default Shell', 'Custom path...')
  // The field has the same label as the select. fill() looks for an input and choose() for a
  // button, so they do not get mixed up.
  await fill('Default Shell', '/bin/sh')
  await press('Verify')
  await page.waitForSelector('::-p-text(Found: /bin/sh)')
  // The field for the custom font takes the keyboard by itself, so the name is typed without a
  // click.
  await choose('Terminal Font', 'Custom font...')
  // On the way it is the name of a font in the list.
  await page.keyboard.type('Hack Nerd Font Mono')
  // The Enter at the end adds the scheme, which is stored in lower case and without its “://”, as
  // “obsidian”.
  await fill('Scheme', 'Obsidian://\n')
  await press('Port Monitoring')
  await fill('Min Port', '5173')
  // Focused without selecting anything, unlike in fill(), so the digits are erased one by one.
  await page.focus('input[aria-label="Max Port"]')
  for (let digit = 0; digit < 4; digit++) await page.keyboard.press('Backspace')
  // The default that stands there now gives way.
  await page.keyboard.type('8000')
  await press('Loop')
  // Entered in seconds and stored in milliseconds: 300 becomes 300_000.
  await fill('Mark as stopped after (seconds idle)', '300')
  await save()

  // Compared twice: after Save, and again after Cancel, when the port filter that was switched off
  // must still be on.
  const expected = {
    defaultShell: '/bin/sh',
    terminalFontFamily: 'Hack Nerd Font Mono',
    terminalLinkSchemes: ['obsidian'],
    portFilter: { enabled: true, minPort: 5173, maxPort: 8000 },
    loopDetection: { countMode: 'settle', stoppedIdleMs: 300_000 },
  }
  expect(await stored()).toMatchObject(expected)
  await pressShortcut(page, 'newSession')
  await app.until(async () => (await sessionCount()) === 2, 'the new tab')
  // Keys go to whatever has the focus, so the new terminal must have it before anything is typed.
  await page.waitForFunction(() => document.activeElement?.matches('[data-visible="true"] textarea'))
  // The shell puts its own name in place of $0. The typed line holds “$0” itself, so it cannot be
  // mistaken for the output.
  await page.keyboard.type('echo "it is $0"\n')
  await app.until(
    () =>
      page.evaluate(async () => {
        const { id } = (await api.getWorkspaces())[0]!.sessions.at(-1)!
        return (await api.getTerminalPreview(id)).includes('it is /bin/sh')
      }),
    'the chosen shell',
  )

  // The range in the status bar leads back there.
  await (await page.waitForSelector('::-p-text(5173-8000)'))!.click()
  await press('Enable port filter')
  // The switch goes with its page, and keys scroll the next one.
  await press('Loop')
  await page.waitForFunction(() => document.activeElement?.matches('[aria-label="Settings"] > div'))
  await press('Cancel')
  expect(await stored()).toMatchObject(expected)
})

test('loop settings and templates that cannot be stored keep the dialog open', async () => {
  await openSettings('Loop')
  await fill('Debounce (ms)', '500')
  await page.evaluate(() => {
    // This call reports failure in its answer, where saveSettings and getTemplates throw. The
    // dialog has to cope with both.
    const refuse = async () => ({ success: false as const, error: 'The disk is full' })
    Object.assign(globalThis, { api: { ...api, setLoopConfig: refuse } })
  })
  await press('Save')
  await page.waitForSelector('::-p-text(The disk is full)')
  await press('Cancel')

  await page.evaluate(() => {
    // Replaced before the category is opened, so that the page meets the failure when it reads the
    // templates.
    const getTemplates = async () => {
      throw new Error('The disk is gone')
    }
    Object.assign(globalThis, { api: { ...api, getTemplates } })
  })
  await openSettings('Templates')
  await page.waitForSelector('::-p-text(The templates could not be read)')
  // A list that could not be read is not offered for additions.
  expect(await page.$('::-p-text(Add Template)')).toBeNull()
})

test('templates with logos are made, sorted, edited and deleted, and new sessions start from them', async () => {
  const logo = join(home, 'logo.svg')
  writeFileSync(logo, '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1 1"><path d="M0 0h1v1z"/></svg>')
  const notes = join(home, 'notes.txt')
  writeFileSync(notes, 'no picture')
  // Relies on the name having the focus in a new template, and on the command being two Tabs
  // further on. A field added between them breaks it.
  const add = async (name: string, command: string) => {
    await press('Add Template')
    await edit(page, 'SelectAll')
    await page.keyboard.type(name)
    for (let field = 0; field < 2; field++) await page.keyboard.press('Tab')
    await page.keyboard.type(command)
  }
  const names = () => page.evaluate(async () => (await api.getTemplates()).map(({ name }) => name))

  await openSettings('Templates')
  await add('First', 'echo one')
  await page.keyboard.press('Enter')
  await add('Second', 'echo two')
  const picker = (await page.waitForSelector('input[type="file"][accept]')) as ElementHandle<HTMLInputElement>
  // The refused file leaves the template open, so that another one can be picked.
  await picker.uploadFile(notes)
  await page.waitForSelector('::-p-text(Choose a PNG or SVG image.)')
  // Saved at once, it waits for its logo.
  await picker.uploadFile(logo)
  await press('Save Template')
  await (await page.waitForSelector('::-p-aria([name="Move Second — drag, or press ↑ / ↓"])'))!.focus()
  await page.keyboard.press('ArrowUp')
  await save()
  expect(await names()).toEqual(['Second', 'First'])
  const [second] = await page.evaluate(() => api.getTemplates())
  // An SVG was uploaded, but the logo is stored as a PNG within a data URL.
  expect(second!.logo).toMatch(/^data:image\/png;base64,/)

  // The keys for a new tab, with the template's number, open a session from it.
  await pressShortcut(page, 'newSession')
  await page.keyboard.press('Digit1')
  // Only “Second” has a logo, so a picture in the row shows that number 1 follows the new order.
  await page.waitForSelector('[data-session-item] img')

  await (await page.waitForSelector('[data-kind="home"]'))!.click({ button: 'right' })
  await press('Manage Templates...')
  const grip = (await page.waitForSelector('::-p-aria([name="Move Second — drag, or press ↑ / ↓"])'))!
  const { x, y } = await grip.clickablePoint()
  await page.mouse.move(x, y)
  await page.mouse.down()
  // Moved in steps, so that the page sees the pointer on its way and not just where it ends.
  await page.mouse.move(x, y + 30, { steps: 3 })
  await page.mouse.move(x, y + 60, { steps: 3 })
  await page.mouse.up()
  await press('Edit First')
  await edit(page, 'SelectAll')
  await page.keyboard.type('Former\n')
  await press('Delete Second')
  await save()
  // One Save stores both the new name and the deletion.
  expect(await names()).toEqual(['Former'])
  await press('New session')
  await (await page.waitForSelector('#new-session-run'))!.click()
  await page.waitForSelector('[role="menu"] ::-p-text(Former)')
})

test('whatever the search finds leads to its row, which lights up', async () => {
  await press('Settings')
  await page.waitForSelector('input[aria-label="Search settings"]')
  for (const [query, row] of [
    ['font', 'Sidebar Font Size'],
    ['port', 'AI Control API'],
    ['board shortcut', 'Board Tab'],
  ]) {
    // Has to lead back to the search and select what stands there, or the queries would run
    // together.
    await pressTogether(page, PRIMARY, 'f')
    await page.keyboard.type(`${query}\n`)
    await page.waitForFunction(
      row => document.querySelector('[data-settings-found]')?.textContent?.includes(row),
      {},
      row!,
    )
  }

  // Puppeteer sends the source of the function to the page, so it can use nothing else from this
  // module.
  const { found, dark } = await page.evaluate(pickWhateverIsFound)
  expect(dark).toEqual([])
  // Without this, a search that found nothing would pass, since no row would stay dark either.
  expect(found).toBeGreaterThan(70)

  // Escape empties the search first.
  await page.focus('input[aria-label="Search settings"]')
  await page.keyboard.press('Escape')
  expect(await isSettingsOpen()).toBe(true)
  await page.keyboard.press('Escape')
  expect(await isSettingsOpen()).toBe(false)
})

/** In the page: searches for each letter, and picks each result once. Answers how many, and those whose rows stayed dark. */
async function pickWhateverIsFound(): Promise<{ found: number; dark: string[] }> {
  const search = document.querySelector<HTMLInputElement>('input[aria-label="Search settings"]')!
  // The setter of the prototype bypasses a `value` property put on the element itself. The event
  // after it tells the page of the change.
  const setText = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!
  const buttons = () => [...document.querySelectorAll<HTMLElement>('nav button')]
  const wait = (ms = 0) => new Promise(resolve => setTimeout(resolve, ms))
  const lightsUp = async (row: string) => {
    for (const end = Date.now() + 2000; Date.now() < end; await wait(5)) {
      if (document.querySelector('[data-settings-found]')?.textContent?.includes(row)) return true
    }
    return false
  }
  // Keyed by title, so a result that several letters find is picked only once.
  const found = new Set<string>()
  const dark: string[] = []
  for (const letter of 'abcdefghijklmnopqrstuvwxyz') {
    setText.call(search, letter)
    search.dispatchEvent(new Event('input', { bubbles: true }))
    await wait()
    // Each click changes the list, so the buttons are read afresh until none offers more.
    for (;;) {
      const more = buttons().find(({ textContent }) => /^\+\d+ more$/.test(textContent!))
      if (!more) break
      more.click()
      await wait()
    }
    for (const button of buttons()) {
      const { title, ariaLabel } = button
      // A result has a title and no aria-label. Other buttons of the navigation are passed over.
      if (!title || ariaLabel || found.has(title)) continue
      found.add(title)
      button.click()
      // The row is looked for by what stands before the first “ (”: “Name (Place)” is sought as
      // “Name”.
      if (!(await lightsUp(title.split(' (')[0]!))) dark.push(title)
    }
  }
  return { found: found.size, dark }
}

test('what acts at once outlasts Cancel, other changes and a restart', async () => {
  await openSettings('Agents')
  await press('Enable AI Control API')
  const port = await freePort()
  await (await page.waitForSelector('::-p-aria([name="Port"])'))!.click({ clickCount: 3 })
  await page.keyboard.type(`${port}\n`)
  await page.waitForSelector(`::-p-text(Listening on http://127.0.0.1:${port})`)
  await (await page.waitForSelector('::-p-aria([name="Sidebar folder for AI workspaces"])'))!.click({
    clickCount: 3,
  })
  // Not ended with Enter: the name has to be kept when the field is left for another category.
  await page.keyboard.type('Robots')
  await press('Terminal')
  await press('Agents')
  await press('Enable Official Integration')
  await page.waitForSelector('::-p-text(Connected)')
  // The alerts are on at first, so this press switches them off, as `expected` has it.
  await press('Enable usage alerts')
  await press('Enable Session Monitoring')
  await press('Cancel')

  // An ordinary Save afterwards must not put older values back over those that acted at once.
  await openSettings('Sidebar')
  await press('Show Session Count')
  await press('Save')
  await page.waitForFunction(() => !document.querySelector('[aria-modal]'))
  const expected = {
    controlApi: { enabled: true, port, aiFolderName: 'Robots' },
    agentHooks: { enabled: true },
    usageAlerts: { enabled: false },
    hooks: { enabled: true },
    showSessionCount: true,
  }
  expect(await stored()).toMatchObject(expected)
  // The integration writes to the agent's own settings in the home of the test, and refers to the
  // application's folder there.
  expect(readFileSync(join(home, '.claude', 'settings.json'), 'utf8')).toContain(join(home, '.orvane'))

  const { userData } = app
  await app.quit()
  app = await TestApplication.start({ userData, env: env() })
  page = await app.page()
  expect(await stored()).toMatchObject(expected)
  // The server comes up on the same port by itself after the restart.
  expect(await page.evaluate(() => api.getControlApiState())).toMatchObject({ running: true, port })
})
