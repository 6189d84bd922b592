/*
 * Tests what becomes of terminals and their programs when a session is removed, the browser is
 * killed, the application restarts or its windows close. Each test begins with startOver and a new
 * page, while the home stays the same for all. The helpers look from three sides: at the
 * terminal's text through the page, at the machine's process table, and at open dialogs through
 * app.tell. They read `app`, and some also `page`, when they are called, so a test that restarts
 * the application must assign both anew before it goes on.
 */
import { existsSync, mkdirSync, readFileSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { readAgentProcesses } from '../src/main/agent-programs/processes/process-table'
import { TestApplication } from './application'
import { isMac } from './keys'
import { newHome, removeHome } from './test-home'

declare global {
  /** How a page that runs with ORVANE_TERM_DEBUG shows its terminals. */
  var __termDebug: { text(id: string): string }
}

let home: string
/**
 * Kept for the tests that start the application again, which must find the same home.
 */
let env: NodeJS.ProcessEnv
let app: TestApplication
let page: Page

beforeAll(async () => {
  home = newHome()
  env = {
    HOME: home,
    CLAUDE_CONFIG_DIR: '',
    ORVANE_HOME: join(home, '.orvane'),
    ORVANE_TERM_DEBUG: '1',
    ORVANE_SCROLLBACK_SAVE_MS: '200',
  }
  app = await TestApplication.start({ env })
})
beforeEach(async () => {
  page = await app.startOver()
})
// Disposes of the application that was started last, as tests replace the variable.
afterAll(async () => {
  await app.dispose()
  removeHome(home)
})

/** Shows the home folder's session, which every Orvane has, and answers its id once its shell waits for input. */
async function openTerminal(page: Page): Promise<string> {
  await (await page.waitForSelector('::-p-text(Open Terminal)'))!.click()
  // The home folder's workspace is the first, and its first session is the one just opened.
  const id = await page.evaluate(async () => (await api.getWorkspaces())[0]!.sessions[0]!.id)
  await shows(page, id, 'at-prompt>')
  // Puts the keyboard's focus into the terminal. Without it, what the tests type would go
  // elsewhere.
  await page.mouse.click(700, 400)
  return id
}

async function shows(page: Page, id: string, text: string): Promise<void> {
  // Asks for ten lines and looks at each by itself, so a text that has scrolled away or is broken
  // across two lines isn't found.
  const lines = () => page.evaluate(id => api.getTerminalPreview(id, 10), id)
  await app.until(async () => (await lines()).some(line => line.includes(text)), `"${text}" in the terminal`)
}

/** As a script does. */
async function openSession(session: object): Promise<string> {
  // Switches the control API on and takes address and token from the answer. Port 0 lets the
  // system choose a free one.
  const { url, token } = await page.evaluate(() =>
    api.setControlApi({ enabled: true, port: 0, aiFolderName: '' }),
  )
  const answer = await fetch(`${url}/v1/sessions`, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
    body: JSON.stringify(session),
  })
  return (await answer.json()).session.id
}

/**
 * Undefined while no question is open.
 */
const openDialog = async () => (await app.tell({ do: 'dialogs' })).dialogs[0]

/**
 * Returns when the question is on screen, not when the application has ended.
 */
async function askToQuit(): Promise<void> {
  await app.tell({ do: 'quit' })
  await isAsked()
}

const isAsked = () => app.until(async () => !!(await openDialog()), 'the question')

/**
 * Whole command lines. `includes` on this list wants an exact match, `some` with a part of the
 * line is looser.
 */
const processes = async () => (await readAgentProcesses())!.map(({ argv }) => argv)

test('what runs in a hidden workspace goes on, and nothing is kept of a session that was ended', async () => {
  const id = await openTerminal(page)
  const history = join(app.userData, 'scrollback', `${id}.ans`)
  // The file must have been there once, or its absence at the end would prove nothing.
  await app.until(() => existsSync(history), 'its history on disk')
  // An unusual number, so that no other process on the machine is taken for this one.
  await page.keyboard.type('sleep 4321\n')
  const isRunning = async () => (await processes()).includes('sleep 4321')
  await app.until(isRunning, 'its program')
  const workspace = await page.evaluate(async () => {
    // Spreads the present settings, so that only this one changes.
    await api.saveSettings({ ...(await api.getSettings()), showHomeWorkspace: false })
    return (await api.getWorkspaces())[0]!
  })
  // Hidden, the workspace is still listed with its session, and the program runs on.
  expect(workspace.sessions.map(session => session.id)).toContain(id)
  expect(await isRunning()).toBe(true)

  await page.evaluate((workspace, id) => api.removeSession(workspace, id), workspace.id, id)
  await app.until(async () => !(await isRunning()), 'the end of its program')
  expect(existsSync(history)).toBe(false)
  const kept = await page.evaluate(
    async id => [await api.feedbackTerminalContext(id), await api.getRecentSessions()] as const,
    id,
  )
  // Neither the text of the terminal nor an entry among the recent sessions is left.
  expect(kept).toEqual([expect.objectContaining({ terminal: null }), []])
})

/** The number of the first process whose command line fits. */
const processOf = async (fits: (argv: string) => boolean): Promise<number> =>
  (await readAgentProcesses())!.find(({ argv }) => fits(argv))!.pid

test('an agent works on while the browser ends, and is on screen again with the next one', async () => {
  const id = await openTerminal(page)
  // The number of the test's own process marks the command. With 4711 it is `claude --model 4711`,
  // which tells this agent from others on the machine.
  const command = `claude --model ${process.pid}`
  await page.keyboard.type(`${command}\n`)
  await shows(page, id, '? for shortcuts')
  const isAgent = (argv: string) => argv.includes(command)
  const agent = await processOf(isAgent)
  const screen = await page.evaluate(id => __termDebug.text(id), id)

  // Chromium's child processes carry --type= and its main process doesn't. The user-data folder
  // tells this browser from others.
  const isBrowser = (argv: string) =>
    ['--remote-debugging-pipe', app.userData].every(part => argv.includes(part)) && !argv.includes('--type=')
  // SIGKILL can't be caught, so the browser gets no chance to save or tidy up.
  process.kill(await processOf(isBrowser), 'SIGKILL')
  // Asking for a page or its text can throw while the old browser is gone and the new one isn't
  // ready. That counts as not yet.
  const isBack = async () => {
    try {
      page = await app.page()
      return (await page.evaluate(id => __termDebug.text(id), id)).includes('? for shortcuts')
    } catch {
      return false
    }
  }
  await app.until(isBack, 'the window')
  expect(await page.evaluate(id => __termDebug.text(id), id)).toBe(screen)
  // The same process number: the agent ran on and wasn't started again.
  expect(await processOf(isAgent)).toBe(agent)

  await page.mouse.click(700, 400)
  await page.keyboard.type('Still there\r')
  await shows(page, id, 'You said: Still there')
})

test('a restart shows the session again, with its agent in its conversation', async () => {
  const id = await openTerminal(page)
  await page.keyboard.type('claude\n')
  await shows(page, id, '? for shortcuts')
  await page.keyboard.type('Remember this\r')
  await shows(page, id, 'You said: Remember this')
  // Read from the stored session, because the command that resumes the agent needs this id after
  // the restart.
  const linked = () => page.evaluate(async () => (await api.getWorkspaces())[0]!.sessions[0]!.cliSessionId)
  const conversation = await linked()
  expect(conversation).toMatch(/^[0-9a-f-]{36}$/)

  await app.quit()
  // The same user-data folder makes this a restart. The folder is read from the old object before
  // the variable is replaced.
  app = await TestApplication.start({ userData: app.userData, env })
  page = await app.page()
  await app.until(
    async () => (await processes()).some(line => line.includes(`claude --resume ${conversation}`)),
    'the agent',
  )
  expect(await linked()).toBe(conversation)
  const text = await page.evaluate(id => __termDebug.text(id), id)
  // The s flag lets the dot cross line ends, so the old text must come first and the notice after
  // it.
  expect(text).toMatch(/You said: Remember this.+Restored from previous session/s)
  await page.waitForSelector('header ::-p-text(Main)')
})

test('a project that was renamed meanwhile is found again, and its agent goes on there', async () => {
  const before = join(home, 'shop')
  const now = join(home, 'store')
  mkdirSync(before)
  const id = await openSession({ path: before, command: 'claude', focus: true })
  // The project was opened last, so it is the last in the list.
  const project = () => page.evaluate(async () => (await api.getWorkspaces()).at(-1)!)
  await shows(page, id, '? for shortcuts')
  await page.mouse.click(700, 400)
  await page.keyboard.type('Remember this\r')
  await shows(page, id, 'You said: Remember this')

  await app.quit()
  // Only between quitting and starting, so the application can't see it happen.
  renameSync(before, now)
  app = await TestApplication.start({ userData: app.userData, env })
  page = await app.page()
  await shows(page, id, 'or Ctrl+O to find it')
  // Gives the terminal the focus, so that Ctrl+O goes to it.
  await page.mouse.click(700, 400)
  await page.keyboard.down('Control')
  await page.keyboard.press('o')
  await page.keyboard.up('Control')
  await app.until(async () => !!(await openDialog()), 'the question')
  expect(await openDialog()).toMatchObject({ title: 'Where is shop now?' })
  await app.tell({ do: 'answer', path: now })
  const { cliSessionId } = (await project()).sessions[0]!
  await app.until(
    async () => (await processes()).some(line => line.includes(`claude --resume ${cliSessionId}`)),
    'the agent',
  )
  // The project takes its name from the new folder, and its session moves along: shop becomes
  // store.
  expect(await project()).toMatchObject({ name: 'store', path: now, sessions: [{ cwd: now }] })
  await page.waitForSelector('header ::-p-text(store)')
})

test('what a script ran in a session stands at the prompt after a restart, and does not run again', async () => {
  const ran = join(home, 'ran')
  // `tee -a` appends, so a second run would leave the line in the file twice.
  const command = `echo published | tee -a ${ran}`
  const id = await openSession({ path: home, command })
  await app.until(() => existsSync(ran), 'the command')

  await app.quit()
  app = await TestApplication.start({ userData: app.userData, env })
  page = await app.page()
  await shows(page, id, `at-prompt> ${command}`)
  // Time for a second run to show itself, if there were one.
  await new Promise(resolve => setTimeout(resolve, 500))
  expect(readFileSync(ran, 'utf8')).toBe('published\n')
})

test('terminals go on in the background until they are terminated, and then nothing is left', async () => {
  const id = await openTerminal(page)
  // One program in the background and one in the foreground, which must both be gone at the end.
  await page.keyboard.type('sleep 98765 & sleep 98766\n')
  await app.until(async () => (await processes()).includes('sleep 98766'), 'the program')

  // As its own button does. The question comes while the last window still stands. On macOS, Orvane goes on without windows.
  if (isMac) await app.tell({ do: 'quit' })
  else await page.close({ runBeforeUnload: true })
  await isAsked()
  // The question was asked before the window closed.
  expect(await app.pages()).toHaveLength(1)
  expect(await openDialog()).toMatchObject({
    title: 'Quit Orvane',
    message: '1 of 1 terminal(s) have running processes.',
    buttons: ['Keep Running in Background', 'Terminate All & Quit', 'Cancel'],
  })
  await app.tell({ do: 'answer', button: 'Keep Running in Background' })
  await app.until(() => app.output.includes('[Background Mode] Entered'), 'the background')

  // What is asked meanwhile has a window of its own, which the next one would cover.
  await askToQuit()
  // Starting it a second time brings back the window of the one that runs, and the question is
  // still open in it.
  await app.startAgain()
  await app.until(() => app.output.includes('[Background Mode] Exited'), 'the window')
  await page.waitForSelector('orvane-dialog')
  await app.tell({ do: 'answer', button: 'Cancel' })
  await page.waitForFunction(() => !document.querySelector('orvane-dialog'))
  // Cancel has ended nothing.
  expect(await processes()).toContain('sleep 98766')
  // Ctrl+C ends the sleep in the foreground, so that the shell takes input again.
  await page.keyboard.down('Control')
  await page.keyboard.press('c')
  await page.keyboard.up('Control')
  // The typed line holds the sum and not its result. So 'still 42' can appear only if the shell
  // has really run it.
  await page.keyboard.type('echo still $((40 + 2))\n')
  await shows(page, id, 'still 42')

  await askToQuit()
  await app.tell({ do: 'answer', button: 'Terminate All & Quit' })
  await app.until(() => app.hasEnded, 'the end')
  // The pattern fits both 98765 and 98766. The user-data folder finds processes of the application
  // itself.
  await app.until(
    async () => !(await processes()).some(line => /sleep 9876/.test(line) || line.includes(app.userData)),
    'the end of every process',
  )
})
