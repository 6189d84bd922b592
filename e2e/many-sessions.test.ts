/*
 * Drives the real application through long stretches of use with eleven stored sessions and checks
 * that tabs, panes and windows change without disturbing the programs that run in the terminals.
 * The records are written to `config.json` before the first start, and later restarts use the same
 * folder. `app`, `page` and `home` are shared, and a restart replaces the first two. The tests
 * therefore depend on their order: each begins with the sessions, tabs and settings that the one
 * before has left.
 */
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ElementHandle, Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { TestApplication } from './application'
import { PRIMARY, pressShortcut } from './keys'
import { newHome, removeHome } from './test-home'

/**
 * The place in this list decides the id, so new names belong at the end. `Lead` is fifth, and a
 * check below looks for an id that starts with 00000005.
 */
const NAMES = [
  'Counter',
  'Notes',
  'Build',
  'Logs',
  'Lead',
  'Part 1',
  'Part 2',
  'Shop',
  'Mail',
  'Docs',
  'Deploy',
]

/**
 * `Counter` is at index 0 and gets 00000001 as its first part. The id outlasts a rename:
 * `tab('Notes')` still finds the session after it has become `Diary`.
 */
const idOf = (name: string) =>
  `${String(NAMES.indexOf(name) + 1).padStart(8, '0')}-0000-4000-8000-000000000000`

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
  const userData = mkdtempSync(join(tmpdir(), 'orvane-e2e-'))
  const sessions = NAMES.map(name => ({ id: idOf(name), name, cwd: home, type: 'regular' }))
  // Puts a session below `Lead`. Ending `Lead` later asks about three sessions because of these
  // two relations.
  const under = (to: string, at: number) => ({ from: idOf('Lead'), to: idOf(to), kind: 'opened', at })
  const records = {
    workspaces: [{ id: 'w', name: 'work', path: home, createdAt: 1, sessions }],
    sessionRelations: [under('Part 1', 1), under('Part 2', 2)],
    settings: { showHomeWorkspace: false, defaultShell: '/bin/bash', hasCompletedOnboarding: true },
  }
  writeFileSync(join(userData, 'config.json'), JSON.stringify(records))
  await start(userData)
})
afterAll(async () => {
  await app.dispose()
  removeHome(home)
})

const tab = (name: string) => `[data-session-tab="${idOf(name)}"]`
const row = (name: string) => `[data-session-item="${idOf(name)}"]`
const header = (name: string) => `nav[aria-label="Session path"] ::-p-text(${name})`

/** The row as text: a preview has a star, the tab of what is in front an exclamation mark. */
const tabs = () =>
  page.$$eval('[role="tab"]', tabs =>
    tabs
      .map(
        tab =>
          `${tab.textContent}${tab.closest('[data-preview]') ? '*' : ''}${tab.ariaSelected === 'true' ? '!' : ''}`,
      )
      .join(', '),
  )
/**
 * Sorted, so that the expected text does not depend on how the panes are arranged.
 */
const shown = () =>
  page.$$eval('[data-session-id][data-visible="true"]', boxes =>
    boxes
      .map(box => box.ariaLabel)
      .sort()
      .join(', '),
  )

/**
 * Polls until the text is exactly the expected one. When time runs out it reads once more, so that
 * the failure tells what was there instead.
 */
const see = (read: () => Promise<string>, expected: string) =>
  app
    .until(async () => (await read()) === expected, expected)
    .catch(async error => {
      throw new Error(`Instead: ${await read()}`, { cause: error })
    })

async function choose(name: string, entry: string): Promise<void> {
  await page.locator(tab(name)).click({ button: 'right' })
  await page.locator(`[data-tab-menu-item="${entry}"]`).click()
}

/** Drags the middle of one element onto another, or beside its middle. */
async function drag(from: string, to: string, aside = 0): Promise<void> {
  const middle = async (selector: string) => {
    const element = (await page.waitForSelector(selector)) as ElementHandle
    const { x, y, width, height } = (await element.boundingBox())!
    return { x: x + width / 2, y: y + height / 2 }
  }
  // Both places are measured before the button goes down, so `to` has to be on screen before the
  // drag begins.
  const [start, end] = [await middle(from), await middle(to)]
  await page.mouse.move(start.x, start.y)
  await page.mouse.down()
  // A browser takes a press for a drag after the pointer has moved a little with the button down.
  // The short way comes first for that, and the last pixel gives the target one more move before
  // the release.
  await page.mouse.move(start.x + 5, start.y + 5, { steps: 3 })
  await page.mouse.move(end.x + aside, end.y, { steps: 5 })
  await page.mouse.move(end.x + aside, end.y + 1)
  await page.mouse.up()
}

/** What the page hears of a tab that is let go before the browser has looked what lies below it. */
async function throwTab(name: string, onto: string): Promise<void> {
  const [thrown, target] = [await page.waitForSelector(tab(name)), await page.waitForSelector(tab(onto))]
  await page.evaluate(
    (thrown, target) => {
      const { left, right, top } = target.getBoundingClientRect()
      // Beyond its middle, seen from where the tab comes from.
      const clientX = thrown.getBoundingClientRect().left < left ? right - 5 : left + 5
      // A target that reaches from 100 to 200 gets 195 when the tab comes from the left, and 105
      // when it comes from the right.
      const options = { dataTransfer: new DataTransfer(), clientX, clientY: top + 5, bubbles: true }
      // There is no `dragover` and no `drop` between the two, so the place can be told from the
      // coordinates alone.
      for (const type of ['dragstart', 'dragend']) thrown.dispatchEvent(new DragEvent(type, options))
    },
    thrown!,
    target!,
  )
}

async function hasKeyboard(name: string): Promise<void> {
  // The focused element lies somewhere inside the session's box, which is why its ancestors are
  // searched for the id.
  await page.waitForFunction(
    id => document.activeElement?.closest(`[data-session-id="${id}"]`),
    {},
    idOf(name),
  )
}

test('twelve sessions in tabs, side by side and in a second window, while programs run on', async () => {
  const counted = join(home, 'counted')
  // The shell notes its own process id and then counts into a file. With 0.01 seconds between
  // numbers, 100000 of them take at least 1000 seconds, so the loop is still running when the test
  // looks at it.
  const count = `echo $$ > ${home}/pid; for i in $(seq 100000); do echo $i >> ${counted}; sleep 0.01; done\n`
  await page.locator(row('Counter')).click()
  await hasKeyboard('Counter')
  await page.keyboard.type(count)
  await app.until(() => existsSync(counted), 'the first number')

  // One preview after the other, until one is kept.
  await see(tabs, 'Counter*!')
  // Once kept, `Counter` no longer gives up its place to the next preview. `Build` is still a
  // preview when `Notes` is clicked, and is replaced by it.
  await choose('Counter', 'keep-open')
  for (const name of ['Build', 'Notes']) await page.locator(row(name)).click()
  await see(tabs, 'Counter, Notes*!')
  // Twenty pixels left of the middle, so that `Notes` lands before `Counter` and not after it.
  await drag(tab('Notes'), tab('Counter'), -20)
  await see(tabs, 'Notes!, Counter')
  await hasKeyboard('Notes')
  await throwTab('Notes', 'Counter')
  await see(tabs, 'Counter, Notes!')
  await throwTab('Notes', 'Counter')
  await see(tabs, 'Notes!, Counter')

  // The same with the keyboard.
  await page.focus(`${tab('Notes')} [role="tab"]`)
  await page.keyboard.down('Alt')
  await page.keyboard.press('ArrowRight')
  await see(tabs, 'Counter, Notes!')
  await page.keyboard.press('ArrowLeft')
  await page.keyboard.up('Alt')
  await see(tabs, 'Notes!, Counter')
  // Without Alt the arrows go to the neighbouring tab and back, and Enter then puts the keyboard
  // into the terminal of `Notes`.
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('ArrowLeft')
  await page.keyboard.press('Enter')
  await hasKeyboard('Notes')
  // A click on the empty end of the tab row must not leave the terminal without the keyboard.
  const tabRow = (await (await page.$(':has(> [data-session-tab])'))!.boundingBox())!
  await page.mouse.click(tabRow.x + tabRow.width - 5, tabRow.y + 5)
  await hasKeyboard('Notes')
  // `cat` goes on reading during the steps that follow. The words typed into `Notes` gather in one
  // line, which ends with the newline after `fourth`, and the file shows at the end whether one
  // was lost or went elsewhere.
  await page.keyboard.type(`cat > ${home}/typed\nfirst `)

  // What is typed while a page is in front reaches no session.
  await page.locator('header [title="System Monitor"]').click()
  await see(tabs, 'Notes, Counter, System Monitor!')
  const pageHasKeyboard = () => document.activeElement?.matches('[data-system-monitor-page]')
  await page.waitForFunction(pageHasKeyboard)
  await pressShortcut(page, 'renameSession')
  await page.waitForFunction(() => document.activeElement?.ariaLabel === 'Session name')
  await page.keyboard.press('Escape')
  await page.waitForFunction(pageHasKeyboard)
  await page.keyboard.type('lost ')
  await page.keyboard.press('Escape')
  await see(tabs, 'Notes!, Counter, System Monitor')
  await hasKeyboard('Notes')
  await page.locator('[data-page-tab] [title="Close tab"]').click()
  // `Build` lost its tab when `Notes` took over the preview, but the way back still leads to it.
  await page.locator('header [title^="Back to the previous session"]').click()
  await see(shown, 'Build')
  await page.locator('header [title^="Forward to the next session"]').click()
  await see(shown, 'Notes')
  // There is nothing further: the button is disabled by now.
  await page.waitForSelector('header [title^="Forward to the next session"]:disabled')
  // `page.click` and not a locator: a locator would wait for the button to become enabled and run
  // out of time.
  await page.click('header [title^="Forward to the next session"]')
  await hasKeyboard('Notes')

  // Where nothing takes it, a drag only gives the keyboard back.
  await drag(row('Build'), 'header [title="System Monitor"]')
  await hasKeyboard('Notes')
  // Dropped on a pane, a row from the list joins it on screen. Three drops beside `Notes` make
  // four panes, and the keyboard stays where it was.
  await drag(row('Build'), '[data-session-id][data-visible="true"]')
  await drag(row('Counter'), '[data-session-id][data-visible="true"]')
  await drag(row('Lead'), '[data-session-id][data-visible="true"]')
  await see(shown, 'Build, Counter, Lead, Notes')
  await hasKeyboard('Notes')
  await page.keyboard.type('second ')
  await drag(header('Notes'), header('Lead'))
  // The first slot now belongs to `Lead`. Its number is written out because this function runs in
  // the page, where `idOf` does not exist.
  await page.waitForFunction(() =>
    document
      .querySelector('[data-terminal-slot]')
      ?.getAttribute('data-terminal-slot')
      ?.startsWith('00000005'),
  )
  await page.locator(tab('Notes')).click()
  await hasKeyboard('Notes')
  await page.keyboard.type('third ')

  // A rename and a page take the keyboard and give it back.
  await page.locator(tab('Notes')).click({ count: 2 })
  await page.waitForFunction(() => document.activeElement?.ariaLabel === 'Session name')
  await page.keyboard.type('Diary\n')
  await hasKeyboard('Notes')
  await page.keyboard.type('fourth\n')

  // The second window shows a session that is younger than itself.
  await page.locator('[title="Open in Grid Window"]').click()
  await app.until(async () => (await app.pages()).length === 2, 'the grid window')
  // Both windows are pages of the same application, and the address tells them apart.
  const grid = (await app.pages()).find(page => page.url().includes('mode=fullscreen'))!
  const inGrid = () =>
    grid.$$eval('[data-session-id]', cells =>
      cells
        .map(cell => cell.ariaLabel)
        .sort()
        .join(', '),
    )
  await see(inGrid, 'Build, Counter, Diary, Lead')
  await page.waitForFunction(() => document.body.textContent.includes('Viewing in Grid Window'))
  await page.locator('[title="Remove from split"]').click()
  // This is the twelfth session. One pane has been removed and the new session replaces another,
  // so four become three, without `Build` and `Lead`.
  await pressShortcut(page, 'newSession')
  // It takes the active pane.
  await see(inGrid, 'Counter, Diary, Terminal')
  await drag(row('Build'), '[data-session-id][data-visible="true"]')
  await see(inGrid, 'Build, Counter, Diary, Terminal')
  await grid.close()
  await page.waitForFunction(() => !document.body.textContent.includes('Viewing in Grid Window'))

  // Ending a session with others below it.
  await page.locator(row('Lead')).click()
  await choose('Lead', 'end-session')
  await app.until(async () => (await app.tell({ do: 'dialogs' })).dialogs.length === 1, 'the question')
  await app.tell({ do: 'answer', button: 'End All 3' })
  // Eleven stored sessions and one new one make twelve. `Lead` takes `Part 1` and `Part 2` along,
  // which leaves nine.
  await app.until(
    async () => (await page.evaluate(async () => (await api.getWorkspaces())[0]!.sessions.length)) === 9,
    'the end of three sessions',
  )

  const numbers = readFileSync(counted, 'utf8').trim().split('\n').map(Number)
  // The numbers have to be 1, 2, 3 and so on. A loop that was started again would show a second 1,
  // and a lost write would leave a gap.
  expect(numbers).toEqual(Array.from(numbers, (_, index) => index + 1))
  // Signal 0 does nothing to the process, but the call throws if there is none with this id.
  process.kill(Number(readFileSync(join(home, 'pid'), 'utf8')), 0)
  expect(readFileSync(join(home, 'typed'), 'utf8')).toBe('first second third fourth\n')

  // What was only looked at beside others is gone.
  await see(tabs, 'Diary, Build*, Counter!')
  await app.quit()
  await start(app.userData)
  await see(tabs, 'Diary, Counter!')
})

test('a terminal that was hidden meanwhile comes back in the new size of letters and window', async () => {
  const letters = () =>
    page.evaluate(() => {
      const box = document.querySelector('[data-session-id][data-visible="true"]')!
      const rows = box.querySelector('.xterm-rows')!
      // The text has to match as a whole, so the command line that also contains the word is not
      // taken for its output.
      const printed = [...rows.querySelectorAll('span')].find(span => span.textContent === 'printed')!
      return {
        size: Number.parseFloat(getComputedStyle(printed).fontSize),
        isRed: getComputedStyle(printed).color !== getComputedStyle(rows).color,
        /** What is left below the last row. */
        space: box.getBoundingClientRect().bottom - rows.getBoundingClientRect().bottom,
      }
    })
  await page.locator(row('Notes')).click()
  await hasKeyboard('Notes')
  // `printf` turns `\033[31m` into the sequence for colour 1, which xterm.js marks with the class
  // `xterm-fg-1`.
  await page.keyboard.type('clear; printf "\\033[31mprinted\\033[0m\\n"\n')
  await page.waitForFunction(() => document.querySelector('[data-visible="true"] .xterm-fg-1'))
  const before = await letters()

  await page.locator(row('Build')).click()
  await hasKeyboard('Build')
  // Window and letters change while `Build` is in front, so `Notes` has to catch up with both when
  // it is shown again.
  await page.setViewport({ width: 1440, height: 600 })
  for (const key of ['=', '=', '='] as const) {
    await page.keyboard.down(PRIMARY)
    await page.keyboard.press(key)
    await page.keyboard.up(PRIMARY)
  }
  await page.locator(row('Notes')).click()
  await app.until(async () => (await letters()).size > before.size, 'larger letters')
  // Rows are whole, so a little space may be left below the last one. The absolute value also
  // catches rows that reach beyond the lower edge of the box.
  await app.until(async () => Math.abs((await letters()).space) < 40, 'rows for the lower window')
  expect([before.isRed, (await letters()).isRed]).toEqual([true, true])
})

test('after a start, the session on screen gets its shell before all others, and before the window is there', async () => {
  await page.locator(row('Mail')).click()
  await hasKeyboard('Mail')
  // `Mail` is on screen when the application quits, and so it is the session that has to come
  // first after the next start.
  await app.quit()

  const config = join(app.userData, 'config.json')
  const records = JSON.parse(readFileSync(config, 'utf8'))
  expect(records.firstTerminalSize.cols).toBeGreaterThan(100)
  // Only a shell that was started before the window can have another size than this has room for.
  writeFileSync(config, JSON.stringify({ ...records, firstTerminalSize: { cols: 77, rows: 22 } }))
  const begun = join(home, 'begun')
  // Each login shell adds a line with its process id, its session and its size. `stty size` gives
  // rows before columns, so 77 columns and 22 rows read `22 77`.
  writeFileSync(join(home, '.bash_profile'), `echo $$ $ORVANE_SESSION_ID $(stty size) >> ${begun}\n`)
  await start(app.userData)
  await hasKeyboard('Mail')
  // Shells may write their lines in another order than they were started in, so the process ids
  // decide. The id is cut off afterwards: `812 x 22 77` becomes `x 22 77`.
  const shells = () =>
    readFileSync(begun, 'utf8')
      .trim()
      .split('\n')
      .sort((one, other) => Number.parseInt(one, 10) - Number.parseInt(other, 10))
      .map(line => line.replace(/^\d+ /, ''))
  const { sessions } = records.workspaces[0]
  await app.until(() => existsSync(begun) && shells().length === sessions.length, 'all shells')
  expect(shells()[0]).toBe(`${idOf('Mail')} 22 77`)
  // Only the session on screen was started with the stored size; a second such line would mean
  // that another shell came before the window, too.
  expect(shells().filter(line => line.endsWith(' 22 77'))).toHaveLength(1)
})

test('programs ask for colours and set them in a session that nobody has seen yet', async () => {
  await app.quit()
  // Sends a colour query, reads the answer up to the backslash that ends it, and stores it in a
  // file in the home folder. Without an answer `read` waits on, and the file does not appear.
  const ask = `ask() { printf '\\e]%s;?\\e\\\\' "$1"; IFS= read -rs -d '\\' answer; echo "$answer" > ~/"$2"; }`
  // Every shell sets colour 1, but `Docs` alone asks for colour 11, the background, while it is
  // still hidden.
  const atStart = `printf '\\e]4;1;rgb:12/34/56\\e\\\\'; [ "$ORVANE_SESSION_ID" = ${idOf('Docs')} ] && ask 11 hidden`
  writeFileSync(join(home, '.bash_profile'), `${ask}\n${atStart}\n`)
  await start(app.userData)
  const answer = async (name: string) => {
    await app.until(() => existsSync(join(home, name)), 'the answer')
    // The answer begins with the escape character, which is dropped here.
    return readFileSync(join(home, name), 'utf8').slice(1)
  }
  expect(await answer('hidden')).toContain(']11;rgb:0f0f/0f0f/1212')

  await page.locator(row('Docs')).click()
  await hasKeyboard('Docs')
  await page.keyboard.type('ask "4;1" shown\n')
  // The colour was set as 12/34/56 before the session was first shown. The answer has four digits
  // for each part, so 12 comes back as 1212.
  expect(await answer('shown')).toContain(']4;1;rgb:1212/3434/5656')
})
