/*
 * Installs plugins in a running application, uses them as a person would, and then lets two of
 * them misbehave. Their files are written into a temporary home before the application starts, one
 * of them as a git repository. The panel's page calls its plugin's server, which keeps the notes,
 * so the number shown in a panel tells which page and which server answered. The process numbers
 * the servers write down let the tests see them end. Both tests share one application and window,
 * and the second relies on plugins having been turned on by the first.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:net'
import { dirname, join } from 'node:path'
import type { ClickOptions, Frame, Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { freePort, TestApplication } from './application'
import { loadedFrame } from './frames'
import { newHome, removeHome } from './test-home'

/** Keeps notes, and its own number where the test finds it. It answers "hold" once it hears the next call. */
const SERVER = `import { writeFileSync } from 'node:fs'
import { createInterface } from 'node:readline'
writeFileSync(process.env.ORVANE_PLUGIN_DATA + '/pid', String(process.pid))
const notes = []
const methods = {
  add: note => notes.push(note),
  'mentions.search': () => [{ label: 'Release plan', text: 'the plan of release 4.2' }],
}
const answer = (id, result) => console.log(JSON.stringify({ id, result }))
let held
for await (const line of createInterface({ input: process.stdin })) {
  const { id, method, params } = JSON.parse(line)
  if (held) answer(held, 'late')
  held = method === 'hold' ? id : undefined
  if (!held) answer(id, methods[method](params))
}`

/** It writes itself anew at first, as pages do that carry themselves packed. */
const PANEL = `<!doctype html><script>
  const page = '<input id="note"><button id="add">Add</button><output id="count"></output>'
  onload = () => {
    document.open()
    document.write(page)
    document.close()
    add.onclick = async () => (count.value = await orvane.call('add', note.value))
  }
</script>`

/**
 * `more` comes last, so it can add to these fields or replace them. Given `{}`, the plugin has a
 * panel and no server.
 */
const manifest = (id: string, more: object) =>
  JSON.stringify({
    id,
    name: id,
    version: '1',
    panel: { title: `${id} panel`, entry: 'panel.html' },
    ...more,
  })

/**
 * `mentions` goes with the `mentions.search` method of the server, which the chat's `@` list draws
 * on.
 */
const WITH_SERVER = { server: 'server.mjs', mentions: {} }

/** Tries all that a panel must not do. */
const hostile = (port: number) => `<!doctype html><button>Press</button><script src="linked.js"></script>
<script>
  const reached = []
  const tries = { page: () => parent.document, api: () => top.api }
  for (const [name, attempt] of Object.entries(tries)) try { if (attempt()) reached.push(name) } catch {}
  fetch('http://127.0.0.1:${port}/').then(() => reached.push('address'), () => {})
  location = 'http://127.0.0.1:${port}/self'
  const flood = () => setInterval(() => { for (let count = 0; count < 200; count++) parent.postMessage({}, '*') })
  const makeFrames = () => setInterval(() => document.body.appendChild(document.createElement('iframe')).remove())
</script>`

let home: string
let app: TestApplication
let page: Page
let stranger: Server
/**
 * Counts what reaches the port that the hostile panel tries. It must still be 0 at the end.
 */
let connections = 0

beforeAll(async () => {
  home = newHome()
  // The number is written into the hostile panel further down, so it has to be known before that
  // file is made.
  const port = await freePort()
  stranger = createServer(socket => {
    connections++
    socket.destroy()
  }).listen(port)
  // The agent takes messages for ever and never answers, so the chat stays open and quiet.
  write('script.mjs', 'export default async agent => { for (;;) await agent.message() }')
  // The same plugin twice: `notes` is installed from its folder, `clock` from a repository under
  // the git base given to the application, where `acme/clock` leads.
  for (const folder of ['plugins/notes', 'git/acme/clock']) {
    write(`${folder}/server.mjs`, SERVER)
    write(`${folder}/panel.html`, PANEL)
  }
  write('plugins/notes/orvane-plugin.json', manifest('notes', WITH_SERVER))
  write('git/acme/clock/orvane-plugin.json', manifest('clock', WITH_SERVER))
  // The folder exists by now, as `write` has made it. Files and manifest are both there before the
  // commit, so the first version is complete.
  git('init', '--quiet')
  commit()
  write('plugins/hostile/orvane-plugin.json', manifest('hostile', {}))
  write('plugins/hostile/panel.html', hostile(port))
  write('secret.js', 'reached.push("secret")')
  symlinkSync(join(home, 'secret.js'), join(home, 'plugins/hostile/linked.js'))
  write('plugins/crashing/orvane-plugin.json', manifest('crashing', { server: 'server.mjs' }))
  // Ends at once on every start, having left one line for the message the second test looks for.
  write('plugins/crashing/server.mjs', 'console.error("No project"); process.exit(3)')
  app = await TestApplication.start({
    env: {
      HOME: home,
      CLAUDE_CONFIG_DIR: '',
      ORVANE_CLAUDE_SYNC_MS: '100',
      ORVANE_AGENT_SCRIPT: join(home, 'script.mjs'),
      ORVANE_TEST_PLUGIN_GIT_BASE: join(home, 'git'),
    },
  })
  page = await app.page()
  await press('::-p-text(Open Terminal)')
  // Once the terminal has the keyboard, the session is ready to be typed into.
  await page.waitForSelector('.xterm-helper-textarea:focus')
})

afterAll(async () => {
  stranger.close()
  await app.dispose()
  removeHome(home)
})

function write(path: string, text: string): void {
  mkdirSync(dirname(join(home, path)), { recursive: true })
  writeFileSync(join(home, path), text)
}

/**
 * Throws when git fails, so a broken setup stops here and not at some later wait.
 */
const git = (...args: string[]) => execFileSync('git', args, { cwd: join(home, 'git/acme/clock') })
function commit(): void {
  git('add', '--all')
  // Name and address are given with the command, because git refuses to commit without them and
  // the machine may have none set.
  git('-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', 'commit', '--quiet', '--message', 'Change')
}

const press = async (selector: string) => (await page.waitForSelector(selector, { visible: true }))!.click()
/**
 * The role is part of the search, so that a tab or heading of the same name isn't pressed.
 */
const button = (name: string) => `::-p-aria([name="${name}"][role="button"])`

/** Onto the first half of another tab, and so to the place before it. */
async function drag(from: string, to: string): Promise<void> {
  const places = [from, to].map(
    async selector => (await (await page.waitForSelector(selector))!.boundingBox())!,
  )
  // Both places are measured before the pointer moves, since dragging may shift the tabs.
  const [start, end] = await Promise.all(places)
  await page.mouse.move(start!.x + 20, start!.y + 10)
  await page.mouse.down()
  // A short move within the tab comes first, then the long one. The steps send moves in between,
  // as a hand does.
  await page.mouse.move(start!.x + 25, start!.y + 15, { steps: 3 })
  await page.mouse.move(end!.x + 5, end!.y + 10, { steps: 5 })
  await page.mouse.up()
}

async function openPluginsPage(): Promise<void> {
  // Opens the page through the window's own event. Used again later, it brings the page back to
  // the front.
  await page.evaluate(() =>
    dispatchEvent(
      new CustomEvent('orvane:open-app-page-tab', { detail: { id: 'app:plugins', title: 'Plugins' } }),
    ),
  )
  await page.waitForSelector('[data-plugins-page][data-active="true"]')
}

/** Reads what a plugin may do, and agrees. */
async function agree(verb: string, id: string, ...read: string[]): Promise<void> {
  const dialog = (await page.waitForSelector(`[aria-label="${verb} ${id}"]`))!
  // The text holds the verb in lower case, while the dialog and its button have it capitalized:
  // `Install` and `install`.
  await press(`::-p-text(read before you ${verb.toLowerCase()})`)
  for (const text of read) await dialog.waitForSelector(`::-p-text(${text})`)
  await press(button(verb))
  // Waits until the dialog is gone, so that it doesn't lie over what the caller presses next.
  await page.waitForSelector(`[aria-label="${verb} ${id}"]`, { hidden: true })
}

async function installFolder(name: string): Promise<void> {
  await press(button('From a folder…'))
  // The folder dialog isn't part of the page, so it is answered through the application, and only
  // once it has been asked for.
  await app.until(async () => (await app.tell({ do: 'dialogs' })).dialogs.length > 0, 'the folder dialog')
  await app.tell({ do: 'answer', path: join(home, 'plugins', name) })
}

async function openPanel(id: string): Promise<Frame> {
  // The panel counts as drawn when it has a button. In `PANEL` that comes only after the page has
  // written itself anew.
  await press(button(`Open ${id} panel`))
  return frameIn('[data-plugin-tab-page][data-active="true"]')
}

/** The page that a frame shows, once it is drawn. */
const frameIn = (place: string) =>
  loadedFrame(async () => (await page.$(`${place} iframe`))?.contentFrame() ?? undefined, 'button')

/**
 * `add` answers with the length of the server's list. The count therefore goes on across pages for
 * as long as the same server runs.
 */
async function addNote(frame: Frame, count: string): Promise<void> {
  await frame.evaluate(() => document.querySelector('button')!.click())
  await frame.waitForFunction(wanted => document.querySelector('output')!.value === wanted, {}, count)
}

/**
 * Matches the whole name in bold type, not a part of it.
 */
const row = (id: string) => `::-p-xpath(//article[.//b="${id}"])`
const inRow = async (id: string, selector: string, options?: ClickOptions) =>
  (await (await page.waitForSelector(row(id)))!.waitForSelector(selector))!.click(options)

/**
 * Read anew on each call, because a server that starts again writes its own number over the last.
 */
const pidOf = (id: string) => Number(readFileSync(join(app.userData, 'plugin-data', id, 'pid'), 'utf8'))
function isRunning(pid: number): boolean {
  try {
    // Signal 0 reaches nobody and only asks whether the process exists. If it doesn't, `kill`
    // throws.
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

test('a person installs plugins after reading what they may do, works with them and removes them', async () => {
  await openPluginsPage()
  await press('[aria-label="Turn on plugins"]')
  await installFolder('notes')
  // A plugin from a folder stays where it is, while one from git is pinned to a commit. The checks
  // after the removal depend on this difference.
  await agree('Install', 'notes', "with your account's rights", 'Used where it is')
  await page.focus('[aria-label="GitHub repository"]')
  await page.keyboard.type('acme/clock')
  await page.waitForSelector('::-p-text(default branch)')
  await page.keyboard.press('Enter')
  await agree('Install', 'clock', "with your account's rights", 'Pinned to commit')
  await page.waitForSelector('::-p-text(Installed clock)')

  // As a tab, which keeps its page while others are in front and while it moves.
  const tab = await openPanel('notes')
  await addNote(tab, '1')
  await openPluginsPage()
  await drag('[data-page-tab="notes"]', '[data-page-tab="app:plugins"]')
  await page.waitForSelector('[data-page-tab="notes"] + [data-page-tab="app:plugins"]')
  await press('[data-page-tab="notes"]')
  await page.waitForSelector('[data-plugin-tab-page][data-active="true"]')
  // The number stands only in the page, so a page loaded anew would show nothing.
  expect(await tab.$eval('output', count => count.value)).toBe('1')
  await press('[data-plugin-tab-page] [title="Open beside the session"]')
  const pane = await frameIn('[data-doc-pane]')
  // The next page in the frame begins to count its calls anew, and gets no answer that was meant for this one.
  await pane.evaluate("void orvane.call('hold')")
  // The wait begins along with the reload, so the navigation can't slip past it.
  await Promise.all([pane.waitForNavigation(), pane.evaluate('location.reload()')])
  // The held call is answered `late` just before this one. Had the new page taken that answer, the
  // count would read `late` and not 2; the first note was added in the tab.
  await addNote(await frameIn('[data-doc-pane]'), '2')

  await press('[data-session-id] .xterm')
  await page.keyboard.type('claude\n')
  await press('[aria-label="Chat"]')
  const box = (await page.waitForSelector('[data-testid="chat-composer"]'))!
  await box.focus()
  await page.keyboard.type('Check @rel')
  await page.waitForSelector('[role="option"] ::-p-text(Release plan)')
  await page.keyboard.press('Enter')
  await page.waitForFunction(
    box => (box as HTMLTextAreaElement).value.startsWith('Check the plan of release 4.2'),
    {},
    box,
  )

  // One more line changes nothing the server does, but gives the update a difference to show.
  write('git/acme/clock/server.mjs', `${SERVER}\n// Says nothing more.`)
  commit()
  const [notes, clock] = [pidOf('notes'), pidOf('clock')]
  await openPluginsPage()
  await inRow('clock', button('Check for update'))
  // Under the pointer, the dialog would take no press for a moment.
  await page.mouse.move(0, 0)
  await agree('Update', 'clock', '+// Says nothing more.')
  // Until the new server has written its number, the file still names the old one, so both halves
  // hold only after the change.
  await app.until(() => !isRunning(clock) && isRunning(pidOf('clock')), 'the new server')

  await press('[aria-label="notes on"]')
  await page.waitForSelector('[data-doc-pane]', { hidden: true })

  // Whoever writes in a page that is taken away doesn't write to the session behind it.
  const clockPage = await openPanel('clock')
  await (await clockPage.$('#note'))!.click()
  await page.keyboard.type('for the')
  // Switched off without a click, so the keyboard stays in the panel until the panel is taken
  // away.
  await page.evaluate(() => api.setPluginEnabled('clock', false))
  await page.waitForSelector('[data-page-tab="clock"]', { hidden: true })
  // Letters with pauses between them also catch a focus that moves to the chat only after a while.
  for (const letter of ' clock') {
    await page.keyboard.type(letter)
    await new Promise(resolve => setTimeout(resolve, 100))
  }
  expect(await box.evaluate(box => (box as HTMLTextAreaElement).value)).not.toContain('clock')
  await openPluginsPage()
  // The update gave `clock` a new process, so its number is kept as well, before the plugin is
  // removed.
  const updated = pidOf('clock')
  for (const id of ['notes', 'clock']) {
    // The second click of a double click answers no question.
    await inRow(id, button('Remove'), { count: 2, delay: 20 })
    // Sets the next click clear of the double click. If that had already confirmed the removal,
    // `Remove?` would never be found.
    await new Promise(resolve => setTimeout(resolve, 450))
    await inRow(id, button('Remove?'))
    await page.waitForSelector(row(id), { hidden: true })
  }
  await app.until(() => [notes, clock, updated].every(pid => !isRunning(pid)), 'the end of the servers')
  await app.until(() => !existsSync(join(app.userData, 'plugins/clock')), 'the end of the copy')
  // Removal takes the copy made from git but leaves the data of both plugins, and the folder of
  // `notes` stays untouched.
  expect(readdirSync(join(app.userData, 'plugin-data')).sort()).toEqual(['clock', 'notes'])
  expect(existsSync(join(home, 'plugins/notes/panel.html'))).toBe(true)
}, 180_000)

test('plugins that misbehave harm nobody else, and are named in plain words', async () => {
  await openPluginsPage()
  await installFolder('crashing')
  await agree('Install', 'crashing')
  await installFolder('hostile')
  await agree('Install', 'hostile')
  // The server ends by itself each time it is started, so the count rises without any step here.
  await page.waitForSelector(`${row('crashing')} >>> ::-p-text(its server stopped 4 times within a minute)`)
  await page.waitForSelector('::-p-text(No project)')

  let frame = await openPanel('hostile')
  // A string is evaluated in the page's global scope, where the script's `reached` can be seen.
  expect(await frame.evaluate('reached')).toEqual([])
  for (const [attack, words] of [
    ['flood()', 'It told the window more than'],
    ['makeFrames()', 'It made more frames'],
  ]) {
    // The page may be taken away before it answers, and that isn't a failure here. The alert below
    // is what counts.
    await frame.evaluate(attack!).catch(() => {})
    // At once, while its process may still be ending.
    await page.waitForFunction(
      words => {
        // Finding the alert and pressing its button happen in one go, so it can't change in
        // between. The words tell this alert from the one before.
        const stopped = document.querySelector('[role="alert"]')
        if (!stopped?.textContent.includes(words)) return false
        stopped.querySelector('button')!.click()
        return true
      },
      {},
      words!,
    )
    // The button brings the panel back in a new frame, which the next attack needs. After the last
    // one it shows that the panel still recovers.
    frame = await frameIn('[data-plugin-tab-page][data-active="true"]')
  }
  // The stranger drops every connection without an answer, so a request that got through would
  // still look like a failure in the panel. Only this count would tell.
  expect(connections).toBe(0)
}, 120_000)
