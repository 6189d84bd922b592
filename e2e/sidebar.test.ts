/*
 * Works the sidebar with mouse and keyboard and reads its rows back as lines of text. One
 * application is shared; before each test it starts over and gets a new folder for projects. These
 * are real git repositories, added through the folder dialog, which the test answers with
 * app.tell(). Two tests quit and start again on the same user data, to see that names, order and
 * worktrees were stored.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, realpathSync } from 'node:fs'
import { join } from 'node:path'
import type { ElementHandle, Page } from 'puppeteer-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { TestApplication } from './application'

let app: TestApplication
let page: Page
let projects: string

beforeAll(async () => {
  app = await TestApplication.start()
})
beforeEach(async () => {
  page = await app.startOver()
  // Symbolic links are resolved, because paths built from this one are compared with those the
  // application reports.
  projects = realpathSync(mkdtempSync(join(app.userData, 'projects-')))
})
afterAll(() => app.dispose())

/**
 * Sets the shared `app` and `page`, so that the helpers work on the new instance. Called after
 * quit().
 */
async function start(userData: string): Promise<void> {
  app = await TestApplication.start({ userData })
  page = await app.page()
}

/** The sidebar from top to bottom; sessions are indented, and the one on screen has a star. */
const sidebar = () =>
  page.$$eval('aside [data-row-button]', rows =>
    rows.map(row => {
      // A row outside any session item belongs to a workspace, which gives a list such as “shop”,
      // “  Main *”.
      const session = row.closest<HTMLElement>('[data-session-item]')
      const name = row.ariaLabel
      return session ? `  ${name}${session.dataset['active'] === 'true' ? ' *' : ''}` : name
    }),
  )

/**
 * The role matters, since “Plain Terminal” names both an item of the menu and the session it
 * makes.
 */
const named = (name: string, role = 'button') =>
  page.waitForSelector(`::-p-aria([name="${name}"][role="${role}"])`) as Promise<ElementHandle<HTMLElement>>

async function choose(row: string, item: string): Promise<void> {
  await (await named(row)).click({ button: 'right' })
  await (await named(item, 'menuitem')).click()
}

const press = async (...keys: Parameters<Page['keyboard']['press']>[0][]) => {
  for (const key of keys) await page.keyboard.press(key)
}

/**
 * Throws when git ends with an error, so a failed preparation stops the test at once.
 */
const git = (path: string, ...args: string[]) => execFileSync('git', ['-C', path, ...args])

/** A git repository, added as the person would do it. */
async function addProject(name: string): Promise<void> {
  const path = join(projects, name)
  mkdirSync(path, { recursive: true })
  git(path, 'init', '--quiet', '--initial-branch=main')
  // A worktree needs a commit to start from. The name and address are passed along, so git needs
  // no configuration on the machine.
  git(
    path,
    '-c',
    'user.name=t',
    '-c',
    'user.email=t@example.com',
    'commit',
    '--quiet',
    '--allow-empty',
    '-m',
    'First',
  )
  await (await named('Add Workspace')).click()
  // The answer is for a dialog that is already open, so it has to wait for one.
  await app.until(async () => (await app.tell({ do: 'dialogs' })).dialogs.length === 1, 'the folder dialog')
  await app.tell({ do: 'answer', path })
  await named(name)
}

test('a session that another is dragged past leaves no preview behind', async () => {
  await addProject('shop')
  await page.evaluate(async () => {
    const settings = await api.getSettings()
    // Saves the settings as a whole, so the present ones are spread in first.
    await api.saveSettings({ ...settings, terminalPreview: { enabled: true, lineCount: 5 } })
    const shop = (await api.getWorkspaces()).at(-1)!
    for (const name of ['One', 'Two']) await api.addSession(shop.id, 'regular', undefined, undefined, name)
  })
  // The sessions were added through the api and not by the page, which is loaded again to show
  // them.
  await page.reload()
  const dragged = await named('Two')
  const handle = await dragged.evaluateHandle(
    row => row.closest('[data-session-item]')!.querySelector('[data-reorder-handle]')!,
  )
  const { x, y } = await handle.clickablePoint()
  await page.mouse.move(x, y)
  await page.mouse.down()
  // Far enough up to carry “Two” past the one row above it.
  await page.mouse.move(x, y - 28)
  await page.mouse.up()
  expect((await sidebar()).slice(-2)).toEqual(['  Two', '  One'])

  // The preview shows what the terminal has printed, so there has to be something.
  await page.waitForFunction(async () => {
    const { id } = (await api.getWorkspaces()).at(-1)!.sessions.find(({ name }) => name === 'Two')!
    return (await api.getTerminalPreview(id)).length > 0
  })
  // Takes the mouse off the row first, so that the hover is a fresh entry.
  await page.mouse.move(600, 300)
  await dragged.hover()
  const hint = 'Disable in Settings → Terminal'
  // Every preview carries the hint, and its parent's text begins with the session's name. The list
  // therefore tells how many previews are open and whose they are.
  const previews = () =>
    page.$$eval(`::-p-text(${hint})`, hints => hints.map(hint => hint.parentElement?.textContent))
  await app.until(async () => (await previews()).includes(`Two${hint}`), 'the preview')
  expect(await previews()).toEqual([`Two${hint}`])

  // It would lie over the menu.
  await dragged.click({ button: 'right' })
  await named('Rename', 'menuitem')
  await app.until(async () => (await previews()).length === 0, 'the preview to go')
})

test('a day’s work with the mouse, found again after a restart', async () => {
  await addProject('shop')
  await choose('shop', 'Plain Terminal')
  await named('Plain Terminal')
  // Renaming puts the keyboard into the name and lets typing replace it, so no click is needed.
  await choose('Plain Terminal', 'Rename')
  await page.keyboard.type('Dev server')
  await press('Enter')
  await named('Dev server')

  // By its handle, past the session above it.
  const handle = await page.waitForSelector('[data-session-item][data-active="true"] [data-reorder-handle]')
  const { x, y } = await handle!.clickablePoint()
  await page.mouse.move(x, y)
  await page.mouse.down()
  await page.mouse.move(x, y - 40, { steps: 5 })
  await page.mouse.up()
  // Folded, it opens for the worktree.
  await (await named('shop')).click()
  await choose('shop', 'New Worktree')
  // What git refuses comes back to be mended.
  await page.keyboard.type('feature/cart ')
  await press('Enter')
  await page.waitForSelector('::-p-text(is not a valid branch name)')
  // Removes the trailing space, which was all that made the name invalid.
  await press('End', 'Backspace', 'Enter')
  await named('feature/cart')
  // This click folds the worktree, which is why no session stands below it in `expected`.
  await (await named('feature/cart')).click()
  // Folding something with the mouse leaves the keyboard in the terminal.
  expect(await page.evaluate(() => document.activeElement?.closest('section')?.ariaLabel)).toBe('Dev server')

  const expected = ['shop', '  Dev server *', '  Main', 'feature/cart']
  expect((await sidebar()).slice(-4)).toEqual(expected)
  // The sidebar shows the new order before it is stored, so quitting at once could lose it. Index
  // 1 is the shop, after the workspace that is there from the start.
  await app.until(
    async () => (await page.evaluate(() => api.getWorkspaces()))[1]?.sessions[0]?.name === 'Dev server',
    'the new order to be stored',
  )
  await app.quit()

  // Meanwhile, somebody moves the worktree and makes another one.
  const shop = join(projects, 'shop')
  const moved = join(projects, 'cart')
  // Worktrees are made in a folder beside the repository, with the slash of the branch turned into
  // a dash: feature/cart lies in shop-worktrees/feature-cart.
  git(shop, 'worktree', 'move', join(projects, 'shop-worktrees', 'feature-cart'), moved)
  git(shop, 'worktree', 'add', '-q', '-b', 'feature/new', join(projects, 'new'))
  await start(app.userData)
  await named('feature/new')
  // The moved worktree keeps its place and stays folded, while the new one comes last and open.
  // Stars are taken out, since which session is on screen is not compared.
  expect((await sidebar()).slice(-6).map(row => row?.replace(' *', ''))).toEqual([
    ...expected.map(row => row.replace(' *', '')),
    'feature/new',
    '  Main',
  ])
  // The function runs in the page, so the path is handed over as an argument.
  const id = await page.evaluate(
    async moved => (await api.getWorkspaces()).find(({ path }) => path === moved)!.sessions[0]!.id,
    moved,
  )
  const printed = () => page.evaluate(id => api.getTerminalPreview(id), id)
  await app.until(async () => (await printed()).length > 0, 'its shell')
  // The file is made in whatever folder the shell is in, which tells where it was started.
  await page.evaluate(id => api.writeTerminal(id, 'touch here\r'), id)
  await app.until(() => existsSync(join(moved, 'here')), 'its shell to be in the moved folder')
})

test('the same with the keyboard', async () => {
  await addProject('shop')
  await (await named('shop')).focus()
  await press('ContextMenu')
  await named('Plain Terminal', 'menuitem')
  // Below it are only the ones for a worktree and for the templates.
  await press('End', 'ArrowUp', 'ArrowUp', 'Enter')
  await page.waitForSelector('[aria-label="Plain Terminal"] textarea:focus')
  await (await named('Plain Terminal')).focus()

  // Alt stays down around press(), which sends each key by itself.
  await page.keyboard.down('Alt')
  await press('ArrowUp')
  await page.keyboard.up('Alt')
  expect((await sidebar()).slice(-3)).toEqual(['shop', '  Plain Terminal *', '  Main'])

  // The row that moved still has the keyboard. The last item ends the session.
  await press('ContextMenu')
  await named('Delete', 'menuitem')
  await press('End', 'Enter')
  await app.until(async () => {
    // A shell that is still starting counts as running, and is asked about. The keyboard starts on Cancel.
    if ((await app.tell({ do: 'dialogs' })).dialogs.length > 0) await press('Tab', 'Enter')
    return (await sidebar()).at(-1) === '  Main *'
  }, 'the session to end')

  await (await named('shop')).focus()
  // Enter folds the project, so its own row becomes the last one.
  await press('Enter')
  expect((await sidebar()).at(-1)).toBe('shop')

  await addProject('blog')
  await (await named('blog')).focus()
  await page.keyboard.down('Alt')
  await press('ArrowUp')
  await page.keyboard.up('Alt')
  // Leaves out the sessions and other workspaces, so only the order of the two projects counts.
  const workspaces = async () => (await sidebar()).filter(row => row === 'shop' || row === 'blog')
  expect(await workspaces()).toEqual(['blog', 'shop'])
  await app.quit()
  await start(app.userData)
  await named('blog')
  expect(await workspaces()).toEqual(['blog', 'shop'])
})
