/*
 * Drives the running application through real key presses and clicks and checks which session
 * receives them. One application and one home folder serve all tests, while `beforeEach` supplies
 * `page` and a new `folder` for what the shells write. The usual proof is a process id: a shell is
 * made to write its own into a file, so equal numbers mean the same shell and different ones
 * another. Windows, menus and native dialogs are waited for before the next key, except where
 * typing ahead is itself the thing tested. The first test replaces `app` and `page` when it
 * restarts the application, so helpers read both at the time of the call.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { TestApplication } from './application'
import { pressShortcut, pressTogether } from './keys'
import { newHome, removeHome } from './test-home'

let app: TestApplication
let page: Page
let home: string
/** What the shells of one case write. */
let folder: string

beforeAll(async () => {
  home = newHome()
  app = await TestApplication.start({ env: environment() })
})
// File names such as `first` and `ahead` recur between tests. In a shared folder an old file would
// end a wait at once and give the process id of an earlier shell.
beforeEach(async () => {
  page = await app.startOver()
  folder = mkdtempSync(join(home, 'case-'))
})
afterAll(async () => {
  await app.dispose()
  removeHome(home)
})

/**
 * A function, because `home` has no value until `beforeAll` has run. Both starts use it, so the
 * restarted application gets the same folders.
 */
const environment = () => ({ HOME: home, ORVANE_HOME: join(home, 'orvane') })
/**
 * Goes to the main page only. For the grid window, `pressShortcut` is called with that window's
 * page.
 */
const chord = (action: Parameters<typeof pressShortcut>[1]) => pressShortcut(page, action)

/**
 * With panes side by side several boxes match, and the first in document order is answered.
 */
const shown = async () => {
  const box = await page.waitForSelector('[data-session-id][data-visible="true"]')
  return box!.evaluate(box => (box as HTMLElement).dataset['sessionId'])
}

/** Has the shell that holds the keyboard, or soon will, write its process id into a file, and answers it. */
async function typeIntoShell(name: string): Promise<number> {
  const id = (await shown())!
  // Keys go to whatever has the focus, so nothing is typed until that lies inside the session's
  // box.
  await page.waitForFunction(id => document.activeElement?.closest(`[data-session-id="${id}"]`), {}, id)

  const file = join(folder, name)
  await page.keyboard.type(`echo $$ > ${file}\n`)
  // The redirection creates the file before `echo` fills it. Existence alone could let an empty
  // text through, and `Number('')` is 0.
  await app.until(() => existsSync(file) && readFileSync(file, 'utf8') !== '', `${name} to be written`)
  // `Number` ignores the line break that `echo` adds: `4711\n` becomes 4711.
  return Number(readFileSync(file, 'utf8'))
}

const hasKeyboard = (page: Page, id: string) =>
  page.waitForFunction(id => document.activeElement?.closest(`[data-session-id="${id}"]`), {}, id)

const click = (text: string) => page.locator(`button ::-p-text(${text})`).click()

test('sessions are opened, switched and ended without leaving the keyboard, also after a restart', async () => {
  await click('Open Terminal')
  const first = await shown()
  const firstShell = await typeIntoShell('first')

  // Whoever types on at once means the new terminal.
  const ahead = join(folder, 'ahead')
  await chord('newSession')
  // Typed by hand because `typeIntoShell` would first wait for the focus, and the point here is
  // that nobody waits.
  await page.keyboard.type(`echo $$ > ${ahead}\n`)
  await app.until(() => existsSync(ahead) && readFileSync(ahead, 'utf8') !== '', 'what was typed ahead')
  expect(await shown()).not.toBe(first)
  const second = await shown()
  const secondShell = await typeIntoShell('second')
  // The two equal ids show that the early line ran in the new session's shell; the next check
  // rules out that it was the first one's.
  expect(Number(readFileSync(ahead, 'utf8'))).toBe(secondShell)
  expect(secondShell).not.toBe(firstShell)

  await app.quit()
  // `app.userData` is read before the assignment takes effect, so it is still the folder of the
  // application that has just quit.
  app = await TestApplication.start({ userData: app.userData, env: environment() })
  page = await app.page()
  expect(await shown()).toBe(second)
  await typeIntoShell('again')

  // The shell ends but its session stays listed, and is then removed by keys alone: the menu of
  // its row, `End` for the last entry, `Enter` to choose it. The entry that ends a session
  // therefore has to be the last.
  await page.keyboard.type('exit\n')
  await goToSidebar()
  await page.keyboard.press('ContextMenu')
  await page.keyboard.press('End')
  await page.keyboard.press('Enter')
  await app.until(async () => (await shown()) === first, 'the session beside it')
  // Focus has to pass to the row of the session that is left, or the `Enter` below would not lead
  // into its terminal.
  await page.waitForSelector(`[data-session-item="${first}"] [data-row-button]:focus`)
  await page.keyboard.press('Enter')
  await page.waitForFunction(() => document.activeElement?.matches('.xterm-helper-textarea'))
  await typeIntoShell('beside')
})

/** From the search on to the row of the session on screen. */
async function goToSidebar(): Promise<void> {
  // Each key waits for the focus that the one before it brings. An arrow pressed too early would
  // go to the terminal instead of the search.
  await chord('searchSessions')
  await page.waitForFunction(() => document.activeElement?.closest('aside input'))
  await page.keyboard.press('ArrowDown')
  await page.waitForFunction(() => document.activeElement?.closest('[data-session-item]'))
}

test('the keys of the shell do their work in the shell', async () => {
  await click('Open Terminal')
  const shell = await typeIntoShell('first')
  // Each takes back what was typed before it.
  await page.keyboard.type('wrong')
  await pressTogether(page, 'Control', 'w')
  await page.keyboard.type('wrong too')
  // Control+K deletes from the cursor to the end of the line, so it needs Control+A to go to the
  // start first.
  await pressTogether(page, 'Control', 'a')
  await pressTogether(page, 'Control', 'k')
  await page.keyboard.type('wrong again')
  // Undoes the typing. Were it left, the shell would get `wrong againecho $$ > …`, which creates
  // the file but leaves it empty, and `typeIntoShell` would wait in vain.
  await pressTogether(page, 'Control', '/')
  expect(await typeIntoShell('second')).toBe(shell)
  await pressTogether(page, 'Control', 'r')
  await page.keyboard.type('second')
  // Leaves the history search that Control+R began. Without this the next command would be taken
  // as more text to search for.
  await pressTogether(page, 'Control', 'g')
  expect(await typeIntoShell('third')).toBe(shell)
  // Still one session, so none of these keys has made the application open another.
  expect(await page.evaluate(async () => (await api.getWorkspaces())[0]!.sessions.length)).toBe(1)

  // Closing the tab does not end the session: opening a terminal again leads to the same process
  // id.
  await chord('closeTab')
  await click('Open Terminal')
  expect(await typeIntoShell('fourth')).toBe(shell)
})

/** Opens another session, with a tab of its own. */
async function openBeside(first: string): Promise<string> {
  // Has to come before the new session, while the tab in use is still that of `first`.
  await chord('toggleTabPin')
  await chord('newSession')
  await app.until(async () => (await shown()) !== first, 'the second session')
  return (await shown())!
}

test('keys are about what the person sees: the open menu, the pane in use, the new terminal', async () => {
  await click('Open Terminal')
  const first = (await shown())!
  await typeIntoShell('first')
  const second = await openBeside(first)
  await typeIntoShell('second')

  // A double click names another tab's session, which is then there to be typed into.
  const tab = (id: string) => page.locator(`[data-session-tab="${id}"]`)
  await tab(first).click({ count: 2 })
  await page.waitForSelector('[aria-label="Session name"]:focus')
  // `Enter` completes the name, and the call below then waits until the keyboard is back in a
  // terminal.
  await page.keyboard.type('named\n')
  await typeIntoShell('named')
  await chord('sessionHistoryBack')
  await app.until(async () => (await shown()) === second, 'the second session again')

  // Side by side, the pane that a key or a press turns to has the keyboard.
  await tab(first).click({ button: 'right' })
  await click('Open Side by Side')
  // Gives undefined while the focus is outside every session, as it can be in the middle of a
  // change.
  const holder = () =>
    page.evaluate(() => document.activeElement?.closest('[data-session-id]')?.getAttribute('data-session-id'))
  const panes = () =>
    page.$$eval('[data-session-id][data-visible="true"]', boxes =>
      boxes.map(box => box.getAttribute('data-session-id')),
    )
  const pressOtherHead = async () => {
    const head = await page.waitForSelector('header[data-active="false"]')
    await head!.click({ offset: { x: 4, y: 16 } })
  }
  // Every turn starts where the last one ended. With panes A and B and the keyboard in A, the keys
  // go to B and back to A, and the two presses do the same.
  for (const turn of [() => chord('nextTab'), () => chord('nextTab'), pressOtherHead, pressOtherHead]) {
    const before = await holder()
    await turn()
    // Both values mean that the change is not complete: the old pane still has the keyboard, or no
    // pane has it yet.
    await app.until(async () => ![before, undefined].includes(await holder()), 'the other pane')
  }
  const ahead = join(folder, 'ahead')
  await chord('newSession')
  await page.keyboard.type(`echo $$ > ${ahead}\n`)
  await app.until(() => existsSync(ahead) && readFileSync(ahead, 'utf8') !== '', 'what was typed ahead')
  // The early line has reached a shell; this adds that the keyboard is in a pane that can be seen.
  expect(await panes()).toContain(await holder())

  // The chord in the menu ends the menu's session, not the one that has the keyboard.
  const inUse = await holder()
  await tab(first).click({ button: 'right' })
  await page.waitForSelector('[role="menu"]')
  await chord('closeSession')
  await page.waitForFunction(id => !document.querySelector(`[data-session-tab="${id}"]`), {}, first)
  expect(await holder()).toBe(inUse)
})

test('on a row or a tab, the keys that its menu names are about its own session', async () => {
  await click('Open Terminal')
  const first = (await shown())!
  await typeIntoShell('first')
  // Keeps a command running in the first session, so that closing it brings up the question
  // answered below.
  await page.keyboard.type('sleep 1000\n')
  const second = await openBeside(first)
  const secondShell = await typeIntoShell('second')

  // The focus is put on the tab of `first` while `second` is the session last typed into, so a
  // shortcut that followed the terminal would rename the wrong one.
  await page.focus(`[data-session-tab="${first}"] [role="tab"]`)
  await chord('renameSession')
  await page.waitForSelector(`[data-session-tab="${first}"] [aria-label="Session name"]:focus`)
  await page.keyboard.type('named\n')
  await page.waitForSelector(`[data-session-item="${first}"] [aria-label="named"]`)
  await page.focus(`[data-session-item="${first}"] [aria-label="named"]`)
  await chord('closeSession')
  const dialogs = async () => (await app.tell({ do: 'dialogs' })).dialogs
  // This dialog is listed and answered through `app.tell`, not found in the page.
  await app.until(async () => (await dialogs()).length === 1, 'the question of its menu')
  await app.tell({ do: 'answer', button: 'Terminate' })
  await page.waitForFunction(id => !document.querySelector(`[data-session-item="${id}"]`), {}, first)
  // The row that had the focus is gone, so a press gives the keyboard back to the terminal.
  await page.locator(`[data-session-id="${second}"] .xterm-screen`).click()
  expect(await typeIntoShell('still')).toBe(secondShell)
})

/** Answers how agents ask for something. */
async function startControlApi() {
  // Port 0 by convention leaves the choice to the system, so the address is taken from the answer.
  const { url, discoveryPath } = await page.evaluate(() =>
    api.setControlApi({ enabled: true, port: 0, aiFolderName: 'AI' }),
  )
  const { token } = JSON.parse(readFileSync(discoveryPath!, 'utf8'))
  const headers = { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' }
  // Spreading an undefined `body` adds nothing, so requests such as `DELETE` go out without one.
  return (method: string, path: string, body?: object) =>
    fetch(url + path, { method, headers, ...(body && { body: JSON.stringify(body) }) })
}

test('who writes in the grid window is left there, and goes on in the same session afterwards', async () => {
  const ask = await startControlApi()
  await click('Open Terminal')
  const first = (await shown())!
  await typeIntoShell('first')
  const second = await openBeside(first)
  await typeIntoShell('second')
  await page.locator(`[data-session-tab="${first}"]`).click({ button: 'right' })
  await click('Open Side by Side')
  await page.waitForSelector('header[data-active="false"]')
  const openGrid = async () => {
    const buttons = await page.$$('[title="Open in Grid Window"]')
    // Of the buttons in document order this is the second, and the wait below requires that its
    // window gives `first` the keyboard.
    await buttons[1]!.click()
    await app.until(async () => (await app.pages()).length === 2, 'the grid window')
    // Both windows belong to the same application and are told apart by their address.
    const grid = (await app.pages()).find(page => page.url().includes('mode=fullscreen'))!
    await hasKeyboard(grid, first)
    return grid
  }
  const closeGrid = async (grid: Page) => {
    await grid.close()
    await page.waitForFunction(() => !document.body.textContent.includes('Viewing in Grid Window'))
  }

  const grid = await openGrid()
  const mark = join(folder, 'mark')
  // Half a line now and the rest after the agent's notice, so that its request for focus falls in
  // the middle of the writing.
  await grid.keyboard.type('echo ')
  expect(await ask('POST', '/v1/sessions', { path: folder, focus: true })).toMatchObject({ ok: true })
  await page.waitForSelector('::-p-text(An agent has something to show)')
  await grid.keyboard.type(`> ${mark}\n`)
  await app.until(() => existsSync(mark), 'the whole line')
  // The grid window is left in another session than the one it began with, so the main window has
  // to follow the change and not return to `first`.
  await pressShortcut(grid, 'nextSplitPane')
  await hasKeyboard(grid, second)
  await closeGrid(grid)
  await hasKeyboard(page, second)

  // Where the main window shows it no more, nobody gets the keyboard.
  const again = await openGrid()
  const remove = await page.$$('[title="Remove from split"]')
  await remove[1]!.click()
  await page.waitForFunction(() => !document.querySelector('header[data-active]'))
  await closeGrid(again)
  // As long as anything may still hand it on.
  await new Promise(resolve => setTimeout(resolve, 1000))
  expect(await page.evaluate(() => document.activeElement === document.body)).toBe(true)
})

test('what somebody writes where an agent closes the session goes to nobody else', async () => {
  const ask = await startControlApi()
  const close = async (id: string) => {
    expect(await ask('DELETE', `/v1/sessions/${id}`)).toMatchObject({ ok: true })
  }
  /** Writes a line into a session that is closed in the middle of it. Any other shell would make the file. */
  const writeWhileClosed = async (page: Page, id: string, name: string) => {
    // The session has to hold the keyboard already or be about to; nothing here gives it the
    // focus.
    await hasKeyboard(page, id)
    await page.keyboard.type('echo ')
    await close(id)
    // The rest is typed only after the box has gone, so none of it can still reach the closed
    // session.
    await page.waitForFunction(id => !document.querySelector(`[data-session-id="${id}"]`), {}, id)
    // As long as anything may still hand the keyboard on.
    for (const letter of `x > ${name}`) {
      await page.keyboard.type(letter)
      await new Promise(resolve => setTimeout(resolve, 50))
    }
    await page.keyboard.press('Enter')
  }

  await click('Open Terminal')
  const first = (await shown())!
  await typeIntoShell('first')
  const second = await openBeside(first)
  await typeIntoShell('second')
  await page.locator(`[data-session-tab="${first}"]`).click({ button: 'right' })
  await click('Open Side by Side')
  await page.waitForSelector('header[data-active="false"]')
  // Gives `second` the keyboard, which `writeWhileClosed` waits for.
  await page.locator(`[data-session-id="${second}"] .xterm-screen`).click()
  const strays = [join(folder, 'split'), join(folder, 'grid')] as const
  await writeWhileClosed(page, second, strays[0])
  await page.waitForSelector('::-p-text(An agent has closed)')
  await page.locator(`[data-session-id="${first}"] .xterm-screen`).click()
  await typeIntoShell('turned')

  await chord('newSession')
  await app.until(async () => (await shown()) !== first, 'the third session')
  const third = (await shown())!
  await page.evaluate((...ids) => api.openFullscreenTerminal(ids), third, first)
  await app.until(async () => (await app.pages()).length === 2, 'the second window')
  const grid = (await app.pages()).find(page => page.url().includes('mode=fullscreen'))!
  // First from `third` to `first`, then back. This shows that both panes can be reached and leaves
  // the keyboard in `third`, which is closed next.
  for (const next of [first, third]) {
    await hasKeyboard(grid, next === first ? third : first)
    await pressShortcut(grid, 'nextSplitPane')
    await hasKeyboard(grid, next)
  }
  await writeWhileClosed(grid, third, strays[1])
  await grid.locator(`[data-session-id="${first}"] .xterm-screen`).click()
  const mark = join(folder, 'mark')
  await grid.keyboard.type(`echo > ${mark}\n`)
  await app.until(() => existsSync(mark), 'what is typed after a press')
  // Looked at only after the mark has appeared, so that a stray line has had time to run.
  expect(strays.filter(existsSync)).toEqual([])
  await grid.close()
})

test('a page that can not be drawn leaves the terminals as they are', async () => {
  await click('Open Terminal')
  const shell = await typeIntoShell('before')
  await page.evaluate(() => {
    const { observe } = ResizeObserver.prototype
    // Throws only for elements inside the loop page. Others go on to the kept original, so
    // terminals are still measured.
    ResizeObserver.prototype.observe = function (element) {
      if (element.closest('[data-loop-page]')) throw new Error('Nothing is measured here')
      observe.call(this, element)
    }
  })
  await page.locator('::-p-aria(Loop Dashboard)').click()
  await page.waitForSelector('::-p-text(This page can’t be shown)')
  await page.locator('::-p-aria(Close Loop)').click()
  expect(await typeIntoShell('after')).toBe(shell)
})

test('a deleted workspace ends what runs in it', async () => {
  const path = join(folder, 'shop')
  mkdirSync(path)
  await click('Add Folder…')
  await app.until(async () => (await app.tell({ do: 'dialogs' })).dialogs.length === 1, 'the folder dialog')
  await app.tell({ do: 'answer', path })
  // No terminal is opened by hand: adding the folder has to bring one up with the keyboard in it.
  const shell = await typeIntoShell('shell')

  await page.locator('aside [data-row-button] ::-p-text(shop)').hover()
  await page.locator('[title="Delete workspace"]').click()
  await page.locator('[role="alertdialog"] button ::-p-text(Delete)').click()
  // The process and the record are waited for separately, as the workspace could vanish from the
  // list while its shell lives on.
  await app.until(() => !isAlive(shell), 'the shell to end')
  const isRemoved = async () => (await page.evaluate(() => api.getWorkspaces())).length === 1
  await app.until(isRemoved, 'the workspace to go')
})

test('what can not be saved is said, also when the person tries again', async () => {
  await click('Open Terminal')
  await typeIntoShell('before')
  const records = join(app.userData, 'config.json')
  const stored = readFileSync(records)
  rmSync(records)
  // A folder in place of the file makes saving fail, whoever runs the test. The content was read
  // beforehand so that it can be put back.
  mkdirSync(records)

  await chord('newSession')
  // With no dialog open the title is undefined, which counts as not yet told.
  const isTold = async () => (await app.tell({ do: 'dialogs' })).dialogs[0]?.title === 'Saving Failed'
  await app.until(isTold, 'the message box')
  await app.tell({ do: 'answer', button: 'OK' })
  // The session works although it could not be saved.
  await typeIntoShell('again')
  // What was said of the first try still stands there. The next key would end the second one's wait for a digit and open two.
  await page.$$eval('[role="log"] p', all => {
    for (const said of all) said.dataset['old'] = ''
  })
  await chord('newSession')
  // Leaves out the marked paragraphs, so the words of the first failure can not pass for those of
  // the second.
  const news = () => page.$$eval('[role="log"] p:not([data-old])', all => all.map(said => said.textContent))
  await app.until(async () => (await news()).join().includes('That did not work'), 'word of the second try')

  rmSync(records, { recursive: true })
  // With the file back, the next session has to open normally, without a restart.
  writeFileSync(records, stored)
  await chord('newSession')
  await page.waitForFunction(() => document.querySelectorAll('[data-session-id]').length === 2)
})

function isAlive(pid: number): boolean {
  try {
    // Signal 0 is not delivered; it only checks that the process can be signalled, and throws when
    // there is none.
    process.kill(pid, 0)
    return true
  } catch {
    return false
  }
}
