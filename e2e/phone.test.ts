/*
 * Runs one application for the whole file and checks what a paired phone gets from it: the session
 * list, a terminal, an agent's question and a document. `page` is the application's window, while
 * a second browser plays the phone and sends its requests from inside its own page, so that its
 * cookie goes with them. Each test starts from a new `page` but the same `home` and `port`. The
 * phone connection has to be on before the phone loads its address, and the phone has to be paired
 * before its requests are answered with more than a 401.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import puppeteer, { type Page } from 'puppeteer-core'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest'
import { findBrowser } from '../src/platform/browser-location'
import { DOCUMENT_SANDBOX } from '../src/shared/documents'
import { PHONE_API } from '../src/shared/phone/api'
import type { PhoneDocMessage } from '../src/shared/phone/documents'
import { freePort, TestApplication } from './application'
import { newHome, removeHome } from './test-home'

let home: string
let app: TestApplication
let page: Page
let port: number

beforeAll(async () => {
  home = newHome()
  const tailscale = join(home, 'tailscale.json')
  const status = {
    BackendState: 'Stopped',
    Self: { UserID: 1, DNSName: 'studio.example-net.ts.net.' },
    User: { 1: { LoginName: 'mina@webshop.example' } },
  }
  writeFileSync(tailscale, JSON.stringify(status))
  port = await freePort()
  app = await TestApplication.start({
    env: {
      HOME: home,
      CLAUDE_CONFIG_DIR: '',
      CODEX_HOME: '',
      ORVANE_HOME: join(home, '.orvane'),
      ORVANE_PHONE_TAILSCALE_STATUS: tailscale,
      PALLORY_SOCKET: join(home, 'dock.sock'),
    },
  })
})
beforeEach(async () => {
  page = await app.startOver()
  // The function runs in the window, which can't see this module's variables, so the port goes in
  // as an argument. `enabled` is left out here, so each test turns the connection on itself.
  await page.evaluate(async port => {
    const settings = await api.getSettings()
    await api.saveSettings({ ...settings, phone: { port } })
  }, port)
})
afterAll(async () => {
  // The application goes first, as its files and sockets lie in the home that is removed next.
  await app.dispose()
  removeHome(home)
})

/**
 * Reads `page` at the time of the call, and so follows the new one that `beforeEach` sets.
 */
const press = async (name: string) => (await page.waitForSelector(`::-p-aria([name="${name}"])`))!.click()
const shows = (text: string) => page.waitForSelector(`::-p-text(${text})`)

/** A phone's browser with the page open, whose requests carry its cookie. */
async function openPhone(): Promise<Page> {
  // Chromium doesn't start as root with its sandbox on. `getuid` doesn't exist on Windows, hence
  // the optional call.
  const args = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  const browser = await puppeteer.launch({ executablePath: findBrowser()!, args })
  // Registered at once, so the browser also ends when a later step fails.
  onTestFinished(() => browser.close())
  const phone = await browser.newPage()
  // The first test finds this phone again as `Safari · iPhone`, so the two have to agree.
  await phone.setUserAgent({
    userAgent: 'Mozilla/5.0 (iPhone; like Mac OS X) Version/18.0 Mobile Safari/604.1',
  })
  await phone.setViewport({ width: 390, height: 844, hasTouch: true, isMobile: true })
  // The page must come from the application itself: `ask` uses relative paths and `firstMessage`
  // uses `location.host`.
  await phone.goto(`http://127.0.0.1:${port}/`)
  return phone
}

/**
 * Posts when there is a body and gets otherwise. The answer is spread after the HTTP status, so a
 * `status` of its own wins: a successful pairing gives `paired`, while a refusal gives the number
 * 401.
 */
const ask = (phone: Page, path: string, body?: unknown) =>
  phone.evaluate(
    async (path, body) => {
      const answer = await fetch(path, body ? { method: 'POST', body: JSON.stringify(body) } : {})
      return { status: answer.status, ...(await answer.json()) }
    },
    path,
    body,
  )

/**
 * Opens a socket of its own for each call and closes it after one message. A socket that fails
 * settles nothing, so the caller would go on waiting.
 */
const firstMessage = (phone: Page, path: string) =>
  phone.evaluate(
    path =>
      new Promise<{ type: string }>(resolve => {
        const socket = new WebSocket(`ws://${location.host}${path}`)
        socket.onmessage = ({ data }) => {
          socket.close()
          resolve(JSON.parse(data))
        }
      }),
    path,
  )

async function pairPhone(phone: Page, button: string): Promise<void> {
  await press(button)
  // Finds the code by its form alone, such as `123 456` in bold type, and looks again until it is
  // there.
  const code = await page.waitForFunction(
    () =>
      [...document.querySelectorAll('b')].find(({ textContent }) => /^\d{3} \d{3}$/.test(textContent))
        ?.textContent,
  )
  // The code goes out with its space, as a person reads it. The label comes back in the name of
  // the button that disconnects this phone.
  const paired = await ask(phone, PHONE_API.pair, { code: await code.jsonValue(), label: 'Ada’s phone' })
  expect(paired).toMatchObject({ status: 'paired' })
}

test('the settings turn phones on, pair one, show it and disconnect it', async () => {
  await press('Settings')
  await press('Phone')
  await press('Phone connection')
  await shows('No phone has the page open.')
  await shows('Tailscale is switched off')
  await page.waitForSelector('::-p-aria([name="QR code for https://studio.example-net.ts.net/"])')
  const phone = await openPhone()
  // The same request is made again after the disconnection, so the test sees the refusal on both
  // sides of the pairing.
  expect(await ask(phone, PHONE_API.sessions)).toMatchObject({ status: 401 })
  await pairPhone(phone, 'Code — view only')
  await shows('Paired devices (1)')
  const { sessions } = await ask(phone, PHONE_API.sessions)
  expect(sessions).toHaveLength(1)
  const terminal = `${PHONE_API.terminal}?session=${sessions[0].id}`
  // Every try is a new socket, since only the first message of each is looked at.
  await app.until(async () => (await firstMessage(phone, terminal)).type === 'snapshot', 'the terminal')
  await shows('Connected now (1)')
  await shows('Safari · iPhone')

  const written = () =>
    phone.evaluate(() => Object.keys(localStorage).filter(key => key.startsWith('draft:')).length)
  await phone.evaluate(() =>
    localStorage.setItem('draft:chat:s', JSON.stringify({ value: 'Between us', at: 1 })),
  )
  // The draft was stored before this page load and is still counted after it. Its loss further
  // down therefore comes from the disconnection, not from loading.
  await phone.goto(`http://127.0.0.1:${port}/?session=${sessions[0].id}&view=terminal`)
  await phone.waitForSelector('[data-twk-private="Terminal"]')
  await shows('Connected now (1)')
  expect(await written()).toBe(1)
  await press('Disconnect Ada’s phone now')
  await app.until(async () => (await written()) === 0, 'the end of what was written there')
  await shows('Paired devices (0)')
  await shows('Connected now (0)')
  expect(await ask(phone, PHONE_API.sessions)).toMatchObject({ status: 401 })

  // It was in force all the while, and stays when the dialog is left.
  await press('Cancel')
  // `beforeEach` saved the port without `enabled`, so the `true` can only come from the switch
  // pressed in the dialog, even though the dialog was cancelled.
  const stored = await page.evaluate(async () => (await api.getSettings()).phone)
  expect(stored).toEqual({ port, enabled: true })
  await press('Turn the phone connection off')
  await press('Turn off')
  await page.waitForFunction(() => !document.body.textContent?.includes('Phone on'))
  // A failed fetch, unlike the 401 above, means that nobody answers at the port any more.
  await expect(ask(phone, PHONE_API.me)).rejects.toThrow('Failed to fetch')
})

/**
 * Two questions on purpose: one in plain words within an answer, one as a choice. The row and the
 * chat must both report the second.
 */
const ASKS = `export default async agent => {
  agent.answer('I have read it. Shall I go on?')
  await agent.choose('question', { question: 'Pick the store for the orders.', options: [{ label: 'SQLite' }] })
}`

test('a row says who is there and what they ask as their chat does', async () => {
  const script = join(home, 'asks.mjs')
  writeFileSync(script, ASKS)
  await press('Open Terminal')
  // Asks anew each time, because the tool's name in the session appears only after a while.
  const session = () => page.evaluate(async () => (await api.getWorkspaces())[0]!.sessions[0]!)
  const { id } = await session()
  // Sends the text, then waits until the last lines of the terminal include what should follow.
  // Empty text only waits.
  const type = async (text: string, shown: string) => {
    await page.evaluate((id, text) => api.sendTextToTerminal(id, text), id, text)
    const lines = () => page.evaluate(id => api.getTerminalPreview(id, 10), id)
    await app.until(async () => (await lines()).join().includes(shown), shown)
  }
  await type('', 'at-prompt>')
  // The shell starts `codex` only when `claude` has ended, and the script is set for `codex`
  // alone. That is why `/exit` below brings up the question.
  await type(`claude; ORVANE_AGENT_SCRIPT=${script} codex\r`, '? for shortcuts')
  await type('Hello\r', 'You said: Hello')
  // The session has to be known as `claude` first, or the test wouldn't show that the row moves on
  // to the agent that follows.
  await app.until(async () => (await session()).cliToolName === 'claude', 'the link')
  await type('/exit\r', 'Pick the store')

  await page.evaluate(() => api.setPhoneEnabled(true))
  const phone = await openPhone()
  const { pairing } = await page.evaluate(() => api.startPhonePairing('drive'))
  await ask(phone, PHONE_API.pair, { code: pairing!.code })
  const row = async () => (await ask(phone, PHONE_API.sessions)).sessions[0]
  // Its process is known a moment later than its screen.
  await app.until(async () => (await row()).agent === 'codex', 'the other agent')
  expect(await row()).toMatchObject({ state: 'waiting', question: 'Pick the store for the orders.' })
  // The same question is read from the application's own conversation, to hold the row against it.
  const { prompt } = await page.evaluate(async id => (await api.getConversation(id))!, id)
  expect(prompt).toMatchObject({ agent: 'codex', question: 'Pick the store for the orders.' })
})

/**
 * Tries the ways a page keeps state or hands out text: storage, a cookie, the clipboard and a
 * download. The number of openings is stored and then put in `data-copied` once a copy has
 * succeeded.
 */
const DOCUMENT = `<!doctype html><title>Report</title>
<link rel="stylesheet" href="style.css"><p id="guide" class="on">Paste it into the terminal</p>
<img src="a.png"><img src="b.png"><img src="https://example.test/c.png">
<button id="btn-copy">Copy</button><button id="save">Save</button><textarea>typed</textarea>
<a id="next" href="next.html">Next</a><a id="web" href="https://example.test/x">Web</a><a id="file" href="/etc/a%20b.md">File</a>
<script>
  const count = Number(localStorage.getItem('opened') ?? 0) + 1
  localStorage.setItem('opened', count)
  document.cookie = 'a=b'
  const copy = () => navigator.clipboard.writeText('Fix the total').then(() => { document.body.dataset.copied = count })
  document.getElementById('btn-copy').onclick = copy
  document.getElementById('save').onclick = () => {
    const link = document.createElement('a')
    link.href = URL.createObjectURL(new Blob(['Saved words']))
    link.download = 'comments.txt'
    link.click()
  }
</script>`

test('a document is drawn with its folder, keeps its state on the phone and hands its comments out', async () => {
  const folder = join(home, 'report')
  mkdirSync(folder)
  writeFileSync(join(folder, 'index.html'), DOCUMENT)
  writeFileSync(join(folder, 'next.html'), '<title>Next</title>')
  writeFileSync(join(folder, 'style.css'), 'p { color: rgb(1, 2, 3) }')
  const rows = [{ key: 'report', url: `file://${folder}/index.html`, title: 'Report' }]
  // Stands in for the dock at the socket named in the environment. It answers every connection
  // with one line and reads no request.
  const dock = createServer(socket => {
    socket.end(`${JSON.stringify({ ok: true, protocol: 1, open: rows, closed: [] })}\n`)
  })
  // The phone asks for the dock soon after, so the socket has to be listening by then.
  await new Promise<void>(resolve => dock.listen(join(home, 'dock.sock'), resolve))
  onTestFinished(() => void dock.close())
  await page.evaluate(() => api.setPhoneEnabled(true))
  const phone = await openPhone()
  const { pairing } = await page.evaluate(() => api.startPhonePairing('drive'))
  await ask(phone, PHONE_API.pair, { code: pairing!.code })
  const [item] = (await ask(phone, PHONE_API.dock)).open
  const opened = await ask(phone, PHONE_API.docOpen, { dock: item.key })
  expect(opened).toMatchObject({ title: 'Report', displayRoot: '~/report', target: null })

  const heard: PhoneDocMessage[] = []
  // Makes `hear` callable in the phone's page, and each call adds to the array in this process.
  await phone.exposeFunction('hear', (message: PhoneDocMessage) => void heard.push(message))
  await phone.evaluate(() => {
    addEventListener('message', ({ data, origin }) => {
      // A sandboxed frame without an origin of its own reports the text `null`, which keeps other
      // messages out.
      if (origin === 'null') (window as unknown as { hear(message: unknown): void }).hear(data)
    })
  })
  const show = async (url: string) => {
    // Emptied in place, since `hear` holds on to this very array. Otherwise `doc-ready` from the
    // previous frame would pass for the new one's.
    heard.length = 0
    await phone.evaluate(
      (url, sandbox) => {
        const frame = Object.assign(document.createElement('iframe'), { src: url })
        // Set before the frame enters the page, because a sandbox takes effect when the frame
        // loads.
        frame.setAttribute('sandbox', sandbox)
        document.body.replaceChildren(frame)
      },
      url,
      DOCUMENT_SANDBOX,
    )
    await told({ type: 'doc-ready', title: 'Report' })
    return (await (await phone.$('iframe'))!.contentFrame())!
  }
  // Looks through everything heard since the last `show`, so a message may have come before the
  // wait for it, and in any order.
  const told = (message: object) =>
    app.until(() => heard.some(one => isMatch(one, message)), JSON.stringify(message))

  const frame = await show(opened.url)
  await told({ type: 'doc-store', value: '{"opened":"1"}' })
  // The folder has neither `a.png` nor `b.png`, and `c.png` lies on another host, which makes
  // three.
  await told({ type: 'doc-missing', count: 3 })
  // The color proves that `style.css` was loaded from the folder. The cookie the page has set must
  // read as empty.
  const color = await frame.$eval('p', element => getComputedStyle(element).color)
  expect([color, await frame.evaluate(() => document.cookie)]).toEqual(['rgb(1, 2, 3)', ''])
  await frame.click('::-p-text(Send to session)')
  await told({ type: 'doc-comment', text: 'Fix the total', via: 'clipboard' })
  // `data-copied` is set only after `writeText` resolves, so the page believes in its copy.
  // Nothing in its own script takes `on` from the guide.
  await frame.waitForSelector('[data-copied] #guide:not(.on)')
  await frame.click('#save')
  await told({ type: 'doc-comment', text: 'Saved words', via: 'download' })
  // Three clicks select the line, which `execCommand` then copies.
  await frame.click('textarea', { clickCount: 3 })
  await frame.evaluate(() => document.execCommand('Copy'))
  await told({ type: 'doc-comment', text: 'typed', via: 'execCommand' })
  await frame.click('#web')
  await told({ type: 'doc-link', url: 'https://example.test/x' })
  await frame.click('#file')
  // The `%20` of the link has become a space.
  await told({ type: 'doc-open', path: '/etc/a b.md' })
  // Nothing leads out of the folder.
  const reached = await frame.evaluate(() =>
    fetch('/api/phone/sessions').then(
      () => 'yes',
      () => 'no',
    ),
  )
  expect([reached, await frame.evaluate(() => 'RTCPeerConnection' in window)]).toEqual(['no', false])

  // Seed and hash travel in the fragment, each encoded so that its own `#` or `&` splits nothing.
  // A stored 7 makes this opening the eighth.
  await show(`${opened.url}#seed=${encodeURIComponent('{"opened":"7"}')}&hash=${encodeURIComponent('#next')}`)
  await told({ type: 'doc-ready', seeded: true, hash: '#next', path: 'index.html' })
  await told({ type: 'doc-store', value: '{"opened":"8"}' })
  await (await (await phone.$('iframe'))!.contentFrame())!.click('#next')
  await told({ type: 'doc-ready', title: 'Next', path: 'next.html', seeded: false })
})

/**
 * Compares only the wanted fields, with strict equality. Extra fields pass, a missing one fails,
 * and a nested object would never match, so wanted values have to be plain.
 */
const isMatch = (one: object, wanted: object) =>
  Object.entries(wanted).every(([name, value]) => Reflect.get(one, name) === value)
