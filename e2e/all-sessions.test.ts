/*
 * Drives the sidebar over a prepared store of projects, sessions and a git worktree, and compares
 * the names of its rows after each step. The first test searches, files, filters, selects and
 * folds, then restarts on the same folder and expects the same rows. The second tries to merge a
 * worktree that conflicts with its parent and answers the boxes that come up. The helpers work on
 * the module's app and page, which start replaces, so they also serve the application after the
 * restart.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, realpathSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ElementHandle, Page } from 'puppeteer-core'
import { afterEach, expect, test } from 'vitest'
import { DEFAULT_SETTINGS } from '../src/shared/records/settings'
import { TestApplication } from './application'
import { pressShortcut } from './keys'

let app: TestApplication
let page: Page

async function start(userData: string): Promise<void> {
  app = await TestApplication.start({ userData })
  page = await app.page()
}

// Disposes of whichever application was started last. The one before a restart has been ended by
// the test itself.
afterEach(() => app.dispose())

const named = (name: string, role = 'button') =>
  page.waitForSelector(`::-p-aria([name="${name}"][role="${role}"])`) as Promise<ElementHandle<HTMLElement>>

/** The names of the rows, from top to bottom. */
const rows = () => page.$$eval('aside [data-row-button]', rows => rows.map(row => row.ariaLabel))

/**
 * Compared as JSON, so order and repeated names count. On a timeout the error is extended by the
 * rows that are there, as the expected ones alone would not show what went wrong.
 */
const becomes = (expected: string[]) =>
  app
    .until(
      async () => JSON.stringify(await rows()) === JSON.stringify(expected),
      `the rows ${expected.join(', ')}`,
    )
    .catch(async error => {
      throw new Error(`${error.message}\nThere are ${(await rows()).join(', ')}`)
    })

/**
 * Waits for the box with this title, so that an answer can't go out before the question is there.
 * The message is read first and returned, for the caller to check the wording.
 */
async function answer(title: string, button: string): Promise<string> {
  const dialog = async () =>
    (await app.tell({ do: 'dialogs' })).dialogs.find((dialog: { title: string }) => dialog.title === title)
  await app.until(async () => (await dialog()) !== undefined, `the box "${title}"`)
  const { message } = await dialog()
  await app.tell({ do: 'answer', button })
  return message
}

/** Two projects, the first with a worktree whose file differs from its parent's. */
function storeWithProjects(): string {
  // The temporary folder can lie behind a symbolic link, as on macOS, while git reports resolved
  // paths. Resolving it here keeps the stored paths equal to git's.
  const userData = realpathSync(mkdtempSync(join(tmpdir(), 'orvane-e2e-')))
  const folder = (name: string) => {
    const path = join(userData, 'code', name)
    mkdirSync(path, { recursive: true })
    return path
  }
  // The worktree's folder is just named here; git creates it when the worktree is added.
  const [shop, blog, tree] = [folder('shop'), folder('blog'), join(userData, 'code/tree')]
  const git = (path: string, ...args: string[]) => execFileSync('git', ['-C', path, ...args])
  const commit = (path: string, text: string) => {
    writeFileSync(join(path, 'price'), text)
    git(path, 'add', '.')
    git(path, 'commit', '-qm', text)
  }
  git(shop, 'init', '-q', '-b', 'main')
  git(shop, 'config', 'user.name', 'me')
  git(shop, 'config', 'user.email', 'me@example.com')
  // This commit is the common ancestor. Afterwards main changes the file to "in euros" and the
  // branch changes it to "in cents", so the same line differs on both sides and a merge must
  // conflict.
  commit(shop, 'first')
  git(shop, 'worktree', 'add', '-q', '-b', 'feature/cents', tree)
  commit(shop, 'in euros')
  commit(tree, 'in cents')

  // The id follows from the name, so "refunds" becomes "refunds-000000". The relation below and
  // the check of the panes rely on this form.
  const session = (name: string, more = {}) => ({
    id: `${name}-000000`,
    name,
    cwd: '',
    type: 'regular',
    ...more,
  })
  const workspaces = [
    {
      id: 'shop',
      name: 'shop',
      path: shop,
      createdAt: 1,
      sessions: [
        session('refunds', { role: 'lead' }),
        session('prices', { tags: ['cart'] }),
        session('webhooks'),
      ],
    },
    { id: 'blog', name: 'blog', path: blog, createdAt: 2, sessions: [session('typos', { role: 'lead' })] },
    {
      id: 'tree',
      name: 'feature/cents',
      path: tree,
      createdAt: 3,
      parentWorkspaceId: 'shop',
      branchName: 'feature/cents',
      baseBranch: 'main',
      sessions: [session('cents')],
    },
  ]
  // Makes webhooks a session that refunds has opened. In the tree it lies below refunds, which is
  // why folding hides it later.
  const sessionRelations = [{ from: 'refunds-000000', to: 'webhooks-000000', kind: 'opened', at: 1 }]
  const settings = {
    ...DEFAULT_SETTINGS,
    defaultShell: '/bin/bash',
    showHomeWorkspace: false,
    hasCompletedOnboarding: true,
  }
  writeFileSync(join(userData, 'config.json'), JSON.stringify({ workspaces, sessionRelations, settings }))
  return userData
}

async function drag(from: ElementHandle, to: ElementHandle): Promise<void> {
  const [start, end] = [await from.clickablePoint(), await to.clickablePoint()]
  await page.mouse.move(start.x, start.y)
  await page.mouse.down()
  // A short first move lets the page recognise a drag before the pointer travels on. The last step
  // of one pixel gives the target one more move event before the button is let go.
  await page.mouse.move(start.x + 5, start.y + 5, { steps: 3 })
  await page.mouse.move(end.x, end.y, { steps: 5 })
  await page.mouse.move(end.x, end.y + 1)
  await page.mouse.up()
}

test('sessions are found, narrowed, filed and shown side by side, and a restart shows the same', async () => {
  await start(storeWithProjects())
  await (await named('Search projects and sessions')).click()
  await page.keyboard.type('cent')
  // The expected list holds "cents" twice, so the check would fail if either of the two rows were
  // missing.
  await becomes(['shop', 'refunds', 'prices', 'webhooks', 'feature/cents', 'cents', 'cents'])
  const holder = () => page.evaluate(() => document.activeElement!.ariaLabel)
  await page.keyboard.press('ArrowDown')
  expect(await holder()).toBe('shop')
  await page.keyboard.press('ArrowUp')
  expect(await holder()).toBe('Search projects and sessions')
  await page.keyboard.press('Escape')

  await pressShortcut(page, 'viewList')
  // The list leaves out the projects and shows sessions alone, those of the worktree between those
  // of shop and blog.
  await becomes(['refunds', 'prices', 'webhooks', 'cents', 'typos'])
  await (await named('More')).click()
  await (await named('New Session Folder', 'menuitem')).click()
  await page.keyboard.type('Today\n')
  await named('Today')
  await drag(await named('prices'), (await page.waitForSelector('::-p-text(Drag sessions here)'))!)
  await becomes(['Today', 'prices', 'No folder', 'refunds', 'webhooks', 'cents', 'typos'])
  await (await named('Today')).click({ button: 'right' })
  await (await named('New Session…', 'menuitem')).click()
  // The typing must wait until the focus is inside the dialog, or the name would go to whatever
  // had the focus before.
  await page.waitForFunction(() => document.activeElement?.closest('dialog'))
  await page.keyboard.type('notes\n')
  await becomes(['Today', 'notes', 'prices', 'No folder', 'refunds', 'webhooks', 'cents', 'typos'])

  // In the store just refunds and typos have the role "lead". The menu is closed before the rows
  // are compared, so the next step finds the sidebar free.
  const showLeads = async () => {
    await (await named('Filter by role or tag')).click()
    await (await named('Lead', 'menuitemradio')).click()
    await page.keyboard.press('Escape')
    await becomes(['refunds', 'typos'])
  }
  await showLeads()
  // The session on screen is renamed in its row, which has to be there for that.
  await pressShortcut(page, 'renameSession')
  await page.waitForFunction(() => document.activeElement?.ariaLabel === 'Session name')
  await page.keyboard.press('Escape')
  // Renaming has lifted the filter, because the session on screen had no row under it. Leaving the
  // name field does not bring the filter back, so it is set again below.
  await becomes(['Today', 'notes', 'prices', 'No folder', 'refunds', 'webhooks', 'cents', 'typos'])
  await showLeads()

  // Chosen against the order of the list, where refunds stands before typos. The panes are
  // expected in the order of choosing, so the two can be told apart.
  for (const name of ['typos', 'refunds']) {
    await (await named(name)).hover()
    await (await named(`Select ${name}`, 'checkbox')).click()
  }
  await (await named('Side by side')).click()
  const panes = () =>
    page.$$eval('[data-terminal-slot]', slots => slots.map(slot => slot.getAttribute('data-terminal-slot')))
  await app.until(async () => (await panes()).join() === 'typos-000000,refunds-000000', 'two panes')

  await pressShortcut(page, 'viewTree')
  // While a filter is set, its button carries the filter's name, so it is no longer found as
  // "Filter by role or tag".
  await (await named('Filter: Lead')).click()
  await (await named('Clear filter', 'menuitem')).click()
  await (await page.waitForSelector('[aria-label="Fold what is below"]'))!.click()
  // Webhooks is missing, as its parent refunds is folded. The same list is expected after the
  // restart, which shows that both the view and the fold are kept.
  const tree = ['refunds', 'prices', 'notes', 'cents', 'typos']
  await becomes(tree)
  // Quitting ends the application while its data folder is still needed: the next start gets the
  // same one.
  await app.quit()
  await start(app.userData)
  await becomes(tree)
})

test('a conflict between a worktree and its parent is told, and nothing happens before the question is answered', async () => {
  const userData = storeWithProjects()
  await start(userData)
  await (await named('feature/cents')).click({ button: 'right' })
  await (await named('Merge to main', 'menuitem')).click()
  // The first question is cancelled, then the merge is asked for again. That the question comes up
  // a second time shows that cancelling leaves the worktree ready to be merged.
  expect(await answer('Merge Worktree', 'Cancel')).toContain('Merge “feature/cents” into “main”?')
  await (await named('feature/cents')).click({ button: 'right' })
  await (await named('Merge to main', 'menuitem')).click()
  await answer('Merge Worktree', 'Merge')
  // The message has to name the file that differs, "price", on a line of its own.
  expect(await answer('Merge Conflict', 'Cancel')).toMatch(/^Merge conflict occurred:\nprice\n/)
})
