/*
 * Tests sessions that run on another machine over ssh, first through the window and then through
 * the control API. Both tests share one SshHost, one home and one application, which beforeAll
 * starts and afterAll ends. The first test slows the line, stops the host's server and restarts
 * the host, and each time checks that the chat catches up; it leaves the line fast and the server
 * running for the second. What the page shows is awaited with waitForFunction or waitForSelector,
 * what the application knows with app.until.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { hasSshHost, SshHost } from '../test/ssh-host'
import { TestApplication } from './application'
import { pressShortcut } from './keys'
import { newHome, removeHome } from './test-home'

/**
 * These stay undefined where there is no ssh host; the tests are skipped there by runIf.
 */
let host: SshHost
let home: string
let app: TestApplication
let page: Page

beforeAll(async () => {
  if (!hasSshHost) return
  host = await SshHost.start()
  home = newHome()
  mkdirSync(join(home, '.ssh'))
  // An alias for this machine. The Settings page offers it by this name, and the dialogs and
  // messages below use it.
  writeFileSync(join(home, '.ssh/config'), 'Host build-box\n  HostName 127.0.0.1\n')
  // host.bin stands first in PATH, so its programs are found before those of the same name on this
  // machine.
  app = await TestApplication.start({
    env: {
      HOME: home,
      ORVANE_HOME: join(home, '.orvane'),
      PATH: `${host.bin}:${process.env['PATH']}`,
    },
  })
  page = await app.page()
  // With port 0 the system picks a free one, so `ask` has to read the address from a file.
  await page.evaluate(() =>
    Promise.all([
      api.setControlApi({ enabled: true, port: 0, aiFolderName: 'AI Work' }),
      api.saveTemplates([{ id: 'agent', name: 'The agent', command: 'claude' }]),
    ]),
  )
})
// The optional calls let this run where nothing was started, or where beforeAll failed half-way.
afterAll(async () => {
  await app?.dispose()
  await host?.dispose()
  if (home) removeHome(home)
})

const press = async (selector: string) => (await page.waitForSelector(selector))!.click()
const pressButton = (name: string) => press(`::-p-aria([name="${name}"][role="button"])`)
const shows = (text: string) =>
  page.waitForFunction(text => document.body.textContent.includes(text), {}, text)
/** What the terminal behind the chat shows, the chat may learn only later. */
const chatShows = (text: string) =>
  page.waitForFunction(text => document.querySelector('.chat-view')?.textContent.includes(text), {}, text)
const sessions = () => page.evaluate(async () => (await api.getWorkspaces()).flatMap(w => w.sessions))
/** Asks the control API. */
const ask = async (method: string, path: string, body?: object) => {
  // Read anew for each request, so that address and token are those in force now.
  const { url, token } = JSON.parse(readFileSync(join(home, '.orvane/control-api.json'), 'utf8'))
  const headers = { Authorization: `Bearer ${token}` }
  return (await fetch(url + path, { method, headers, ...(body && { body: JSON.stringify(body) }) })).json()
}
/**
 * Searches the answer as JSON text, whatever its shape. A quotation mark or backslash in `text`
 * would be escaped there and not be found.
 */
const screenShows = (id: string, text: string) =>
  app.until(
    async () => JSON.stringify(await ask('GET', `/v1/sessions/${id}/output`)).includes(text),
    `"${text}" in the terminal`,
  )
/** Picks one of the choices of a field in the New Session dialog. */
const choose = async (field: string, choice: string) => {
  // The choice must be the exact text of an item, and can't hold a double quote, which would end
  // the XPath string.
  await press(`#new-session-${field}`)
  await press(`::-p-xpath(//*[@role="menu"]//*[text()="${choice}"])`)
}

test.runIf(hasSshHost)('a host from the ssh settings runs an agent, whose chat is here', async () => {
  await pressButton('Settings')
  await pressButton('Remote hosts')
  await pressButton('build-box')
  await press('form button[type="submit"]')
  await page.waitForFunction(() => document.activeElement?.textContent === 'Add host')
  await pressButton('Check')
  await shows('Connected (')
  await pressButton('Close')

  await pressButton('New session')
  await choose('where', 'build-box (ssh)')
  await choose('run', 'The agent')
  await pressButton('Create')
  await app.until(async () => (await sessions()).some(({ remote }) => remote), 'a session there')
  const { id } = (await sessions()).find(({ remote }) => remote)!
  await screenShows(id, '? for shortcuts')
  // A file of this machine may have the same path.
  const screen = (await page.waitForSelector(`[data-session-id="${id}"] .xterm-screen`))!
  // Measured from the upper left corner of the terminal's screen. The point must lie on a word,
  // because a double click there has to select one.
  const words = { offset: { x: 90, y: 62 } }
  // Each try selects the word and opens the menu again, until the item for its file is there and
  // disabled.
  const isRefused = async () => {
    // The page may not have drawn yet what the main process knows.
    await screen.click({ ...words, count: 2 })
    await screen.click({ ...words, button: 'right' })
    return (await page.$('[title="Files on build-box can’t be opened here"]:disabled')) !== null
  }
  await app.until(isRefused, 'the menu of the selected word')
  // Closes the menu, so that the next click reaches the terminal.
  await page.keyboard.press('Escape')
  // Nor does the project's folder on this machine hold what runs there.
  await screen.click()
  await pressShortcut(page, 'openInEditor')
  await shows('Files on build-box can’t be opened here.')

  // Doesn't wait for the message to be accepted. The caller has to check what came of it.
  const say = async (text: string) => {
    await page.focus('[data-testid="chat-composer"]')
    await page.keyboard.type(text)
    await page.keyboard.press('Enter')
  }
  const conversation = async () =>
    (await sessions()).some(session => session.id === id && session.remote?.conversation)
  // The Chat button is pressed only once the session is linked to a conversation.
  await app.until(conversation, 'its conversation')
  await press('[aria-label="Session view"] [aria-label="Chat"]')
  await say('Ask me first')
  await press('::-p-xpath(//*[contains(@class, "chat-view")]//*[text()="The oldest"])')
  await chatShows('Cleared: The oldest')

  // On a slow line, too, a message is sent that the agent answers with a question at once.
  host.network.delayMs = 700
  await say('Ask me slowly')
  const answer = '::-p-xpath(//*[contains(@class, "chat-view")]//*[text()="All of them"])'
  await page.waitForSelector(answer)
  // Nobody can press what has only just appeared.
  await new Promise(resolve => setTimeout(resolve, 1000))
  await press(answer)
  await chatShows('Cleared: All of them')
  // An empty box shows that the message was sent and not handed back.
  expect(await page.$eval('[data-testid="chat-composer"]', box => (box as HTMLTextAreaElement).value)).toBe(
    '',
  )
  host.network.delayMs = 0

  await host.stopServer()
  await shows('Connection to build-box lost')
  // The chat's buttons cover nothing of it, however little room there is.
  await page.setViewport({ width: 700, height: 700 })
  const [notice, find] = await Promise.all(
    ['[role="status"]:has(button)', '[aria-label="Find in Chat"]'].map(async selector =>
      (await page.waitForSelector(selector, { visible: true }))!.boundingBox(),
    ),
  )
  // The two don't overlap if the notice ends left of the Find button or begins below it. A notice
  // at x 100 with a width of 300 ends at 400, so a button at 500 is clear of it.
  expect(notice!.x + notice!.width < find!.x || notice!.y > find!.y + find!.height).toBe(true)
  await page.setViewport({ width: 1280, height: 900 })
  // Typed on the host itself while the connection is down. The chat must show this exchange after
  // it reconnects, though it saw nothing of it happen.
  host.run('tmux -L orvane send-keys "Said in between"; sleep 1; tmux -L orvane send-keys Enter')
  // Refused for now, but the text stays in the box, which is why Enter alone sends it further
  // down.
  await say('Too soon')
  const refusal = '::-p-text(Orvane is reconnecting)'
  await page.waitForSelector(refusal)
  await host.startServer()
  await pressButton('Retry now')
  await chatShows('Done: Said in between')
  await page.waitForSelector(refusal, { hidden: true })
  // The keyboard is still in the message box.
  await page.keyboard.press('Enter')
  await chatShows('Done: Too soon')

  const queued = () => page.evaluate(async id => (await api.getConversation(id))!.queued, id)
  // Keeps the agent busy, so that the next message has to wait in the queue.
  await say('Slowly now')
  await shows('Claude is working')
  await say('What waits meanwhile')
  await app.until(async () => (await queued()).length === 1, 'the waiting message')
  // The connection ends while one message is queued. It must still reach the agent afterwards.
  await host.stopServer()
  await shows('Connection to build-box lost')
  await host.startServer()
  await pressButton('Retry now')
  await chatShows('Done: What waits meanwhile')

  // The agent goes on with its conversation after the machine has begun anew.
  await host.restart()
  await shows('a new one started there')
  await say('Once more')
  await chatShows('Done: Once more')
  await chatShows('Cleared: The oldest')
  // Ends the children of the pane's process, which is the agent, while the shell that started it
  // stays.
  host.run('kill $(pgrep -P $(tmux -L orvane list-panes -a -F "#{pane_pid}"))')
  await shows('Claude has ended')
  await chatShows('Done: Once more')

  // Started without -L, so it lives on the user's own tmux server and not on the one named orvane.
  // `exec cat` keeps it open after the echo.
  host.run('tmux new-session -d -s nightly "echo it ran all night; exec cat"')
  await pressButton('New session')
  await choose('where', 'build-box (ssh)')
  await choose('tmux', 'Attach: nightly (your tmux)')
  await pressButton('Create')
  await app.until(
    async () => (await sessions()).some(({ name }) => name === 'nightly'),
    'the attached session',
  )
  const attached = (await sessions()).find(({ name }) => name === 'nightly')!
  await screenShows(attached.id, 'it ran all night')
})

test.runIf(hasSshHost)('a script opens a session there, and gives it work', async () => {
  const command = 'claude --dangerously-skip-permissions'
  const input = { path: home, host: 'build-box', command, prompt: 'Count' }
  const opened = await ask('POST', '/v1/sessions', input)
  expect(opened).toMatchObject({ promptSent: true })
  await screenShows(opened.session.id, 'Done: Count')
  expect(host.run('tmux -L orvane ls').split('\n')).toHaveLength(2)

  // Should the machine begin anew, the next agent gets no more rights than it has now.
  const { id } = opened.session
  const conversation = async () => (await sessions()).find(session => session.id === id)?.remote?.conversation
  await app.until(async () => (await conversation()) !== undefined, 'its conversation')
  // The option that skips permissions isn't kept with the conversation.
  expect((await conversation())!.command).toBeUndefined()
  const type = (text: string) => page.evaluate((id, text) => api.writeTerminal(id, text), id, text)
  await type('/exit\r')
  await screenShows(id, 'build-box>')
  await type('claude')
  // Enter is sent only when the whole word stands at the prompt.
  await screenShows(id, 'build-box> claude')
  await type('\r')
  // A command typed by hand is kept, in contrast to the one above.
  await app.until(async () => (await conversation())!.command === 'claude', 'what started it')
})
