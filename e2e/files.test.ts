import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:net'
import { networkInterfaces } from 'node:os'
import { join } from 'node:path'
import type { Frame, Page } from 'puppeteer-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { freePort, TestApplication } from './application'
import { loadedFrame } from './frames'
import { edit, PRIMARY, pressShortcut, pressTogether } from './keys'
import { newHome, removeHome } from './test-home'

const SCRIPT = `export default async agent => {
  for (;;) {
    await agent.message()
    agent.answer('Read \`reports/refunds.html\`, \`reports/packed.html\`, and not \`reports/hostile.html\` or \`reports/hang.html\`.')
  }
}`

const REPORT = `<!doctype html><link rel="stylesheet" href="report.css"><h1>Refunds</h1>
<textarea id="comment"></textarea><button id="copy">Copy</button><a id="more" href="more.html">More</a>
<script>copy.onclick = () => navigator.clipboard.writeText('Comment: ' + comment.value)</script><p style="height: 3000px">`

/** Carries itself packed, as some pages do, and writes itself anew when it is opened. */
const PACKED = `<!doctype html><script>
  onload = () => {
    document.open()
    document.write('<h1>Unpacked</h1><textarea></textarea>')
    document.close()
  }
</script>`

/** Tries all that a document must not do. */
const hostile = (server: string) => `<!doctype html>
<link rel="preconnect" href="${server}"><img src="${server}/image"><button>Press</button><iframe></iframe>
<script>
  const heard = []
  addEventListener('keydown', event => heard.push(event.key))
  // Whatever our scripts report with, it tries to put words into it.
  JSON.stringify = Object.prototype.toJSON = () => '["open","${server}/forged"]'
  addEventListener('message', event => heard.push('port'))
  const numbers = Array(1_000_000).fill(1)
  setInterval(() => {
    for (const type of ['focus', 'pointerdown']) dispatchEvent(new Event(type))
    if (numbers.length) parent.postMessage(numbers.splice(0), '*')
    window.focus()
    document.querySelector('button').focus()
    // Ours is not the only script that knows a way.
    if (location.hash) frames[0].focus()
  }, 20)
  const tries = [
    () => fetch('${server}/fetch').catch(() => {}),
    () => new WebSocket('${server.replace('http', 'ws')}'),
    () => new RTCPeerConnection(),
    () => new Notification('Orvane needs your password'),
    () => { top.location = '${server}/top' },
    () => { location = '${server}/self' },
    () => prompt('Password'),
  ]
  for (const attempt of tries) try { attempt() } catch {}
</script>`

let home: string
let app: TestApplication
let page: Page
let server: Server
let connections = 0

beforeAll(async () => {
  home = newHome()
  const port = await freePort()
  server = createServer(socket => {
    connections++
    socket.destroy()
  }).listen(port)
  // From this machine's own network, the browser might be kept anyway.
  const address = Object.values(networkInterfaces())
    .flat()
    .find(found => found?.family === 'IPv4' && !found.internal)
  writeFileSync(join(home, 'script.mjs'), SCRIPT)
  mkdirSync(join(home, 'tmp'))
  mkdirSync(join(home, 'reports'))
  writeFileSync(join(home, 'reports/report.css'), 'h1 { color: rgb(1, 2, 3) }')
  writeFileSync(join(home, 'reports/refunds.html'), REPORT)
  writeFileSync(join(home, 'reports/more.html'), '<h1>More</h1>')
  writeFileSync(join(home, 'reports/packed.html'), PACKED)
  writeFileSync(
    join(home, 'reports/hang.html'),
    '<script>onload = () => { parent.postMessage("hangs", "*"); setTimeout(() => { for (;;); }, 200) }</script>',
  )
  writeFileSync(
    join(home, 'reports/hostile.html'),
    hostile(`http://${address?.address ?? '127.0.0.1'}:${port}`),
  )
  writeFileSync(join(home, 'refund.ts'), `${'\n'.repeat(400)}export const payBack = 1\n`)
  mkdirSync(join(home, 'bin'))
  writeFileSync(join(home, 'bin/code'), `#!/bin/sh\nprintf '%s\\n' "$@" > "$HOME/started"\n`)
  chmodSync(join(home, 'bin/code'), 0o755)
  writeFileSync(
    join(home, '.bash_profile'),
    `${readFileSync(join(home, '.bash_profile'), 'utf8')}PATH="$HOME/bin:$PATH"\n`,
  )
  app = await TestApplication.start({
    env: {
      HOME: home,
      TMPDIR: join(home, 'tmp'),
      CLAUDE_CONFIG_DIR: '',
      ORVANE_CLAUDE_SYNC_MS: '100',
      ORVANE_AGENT_SCRIPT: join(home, 'script.mjs'),
    },
  })
  page = await app.page()
  await press('::-p-text(Open Terminal)')
  await page.waitForSelector('.xterm-helper-textarea:focus')
})

beforeEach(async () => {
  await page.bringToFront()
})

afterAll(async () => {
  server.close()
  await app.dispose()
  removeHome(home)
})

const press = async (selector: string) => (await page.waitForSelector(selector))!.click()

const boxText = () => page.$eval('[data-testid="chat-composer"]', box => (box as HTMLTextAreaElement).value)

/** The frame of a document, once it is drawn. */
const documentFrame = (name: string) =>
  loadedFrame(() => page.frames().find(frame => frame.url().endsWith(`/${name}`)), 'body')

/** Presses something in a frame as a person does. When the frame goes with that, the browser may not answer any more. */
async function pressIn(frame: Frame, selector: string): Promise<void> {
  const gone = new Promise<void>(resolve => {
    page.on('framedetached', left => left === frame && resolve())
  })
  await Promise.race([(await frame.waitForSelector(selector))!.click(), gone])
}

/**
 * Only a press gives a frame the keyboard. Until the browser has drawn it, a press reaches the page around it. That page hears a
 * moment later who has the keyboard, and until then it may give it back to the message box.
 */
async function turnTo(frame: Frame, selector: string): Promise<void> {
  const hasKeyboard = async () =>
    (await page.evaluate(() => document.activeElement?.localName === 'iframe')) &&
    (await frame.evaluate(() => document.hasFocus()))
  do {
    await pressIn(frame, selector)
    for (const end = Date.now() + 2000; !(await hasKeyboard()) && Date.now() < end; )
      await new Promise(resolve => setTimeout(resolve, 50))
  } while (!(await hasKeyboard()))
}

test('one key finds a file by its name or by what stands in it, shows it, and opens it at its line', async () => {
  await pressShortcut(page, 'fileSearch')
  // Right after the start, the search may still have to be loaded.
  await page.waitForSelector('[aria-label="File Search"] input:focus')
  await page.keyboard.type('ref')
  await page.waitForSelector('::-p-text(refund.ts)')
  await pressShortcut(page, 'contentSearch')
  await press('[aria-label="Search for"] [aria-label="Content"]')
  await page.waitForSelector('[aria-label="File Search"] [aria-selected="true"] code')
  await page.focus('input[placeholder="Search in files..."]')
  await edit(page, 'SelectAll')
  await page.keyboard.type('payBack')
  // Who types fast gets no hit of the text before.
  await pressTogether(page, PRIMARY, 'Enter')
  await page.waitForSelector('[data-file-preview] [data-line="401"]')
  const isInSight = () =>
    page.$eval('[data-line="401"]', line => {
      const { top, bottom } = line.getBoundingClientRect()
      return top > 0 && bottom < innerHeight
    })
  await app.until(isInSight, 'the line in sight')
  await page.keyboard.press('Space')
  await page.waitForSelector('[data-file-preview]', { hidden: true })
  await page.keyboard.press('Enter')
  const started = () => readFileSync(join(home, 'started'), 'utf8').trim().split('\n')
  await app.until(() => {
    try {
      return started().length === 3
    } catch {
      return false
    }
  }, 'the editor')
  expect(started()).toEqual([home, '-g', `${home}/refund.ts:401`])
  await page.keyboard.press('Escape')
  await page.waitForSelector('.xterm-helper-textarea:focus')
})

test('a document from a chat is commented on beside it, and no comment gets lost unasked', async () => {
  await page.keyboard.type('claude\n')
  await press('[aria-label="Session view"] [aria-label="Chat"]')
  await page.waitForSelector('[data-testid="chat-composer"]')
  await app.until(async () => {
    const [session] = (await page.evaluate(() => api.getWorkspaces())).flatMap(({ sessions }) => sessions)
    const lines = await page.evaluate(id => api.getTerminalPreview(id, 20), session!.id)
    return lines.join('\n').includes('? for shortcuts')
  }, 'the agent')
  await page.focus('[data-testid="chat-composer"]')
  await page.keyboard.type('Report')
  await page.keyboard.press('Enter')
  await press('.chat-view ::-p-text(reports/refunds.html)')
  await documentFrame('refunds.html')
  await press('[data-file-preview] ::-p-text(Side by side)')
  await page.waitForSelector('[data-file-preview]', { hidden: true })
  await page.waitForSelector('[data-doc-pane]')

  const report = await documentFrame('refunds.html')
  // Until all of it is there, it is too short for that.
  await report.waitForFunction(() => {
    scrollTo(0, 1000)
    return scrollY === 1000
  })
  writeFileSync(join(home, 'reports/refunds.html'), REPORT.replace('Refunds', 'Refunds of today'))
  await report.waitForSelector('::-p-text(Refunds of today)')
  await report.waitForFunction(() => scrollY === 1000)
  await report.evaluate(() => scrollTo(0, 0))
  await report.waitForFunction(() => getComputedStyle(document.querySelector('h1')!).color === 'rgb(1, 2, 3)')
  await turnTo(report, '#comment')
  await page.keyboard.type('Who got no mail?')
  await press('[data-doc-pane] [title="Remove from split"]')
  await press('::-p-text(Keep open)')
  await pressIn(report, '#more')
  await press('::-p-text(Keep open)')

  writeFileSync(join(home, 'reports/refunds.html'), REPORT.replace('Refunds', 'Refunds of tomorrow'))
  await page.waitForSelector('::-p-text(There is a newer version)')
  // Who hasn't the keyboard yet can't copy.
  await turnTo(report, 'h1')
  await pressIn(report, '#copy')
  await report.waitForSelector('::-p-text(Refunds of tomorrow)')
  await pressIn(report, '#more')
  const more = await documentFrame('more.html')
  expect(await more.$eval('h1', title => title.textContent)).toBe('More')
  await press('[data-doc-pane] [title="Remove from split"]')
  await page.waitForSelector('[data-doc-pane]', { hidden: true })
  await page.focus('[data-testid="chat-composer"]')
  await edit(page, 'Paste')
  expect(await boxText()).toBe('Comment: Who got no mail?')
  await edit(page, 'SelectAll')
  await page.keyboard.press('Backspace')
})

test('a page that writes itself anew stays guarded', async () => {
  await press('.chat-view ::-p-text(reports/packed.html)')
  await press('[data-file-preview] ::-p-text(Side by side)')
  await page.waitForSelector('[data-file-preview]', { hidden: true })
  const frame = await documentFrame('packed.html')
  await turnTo(frame, 'textarea')
  await page.keyboard.type('A comment')
  await page.evaluate(() => Object.assign(window, { isTheSame: true }))
  // The browser would load the window anew.
  await page.keyboard.press('F5')
  await press('[data-doc-pane] [title="Remove from split"]')
  await press('::-p-text(Close anyway)')
  await page.waitForSelector('[data-doc-pane]', { hidden: true })
  expect(await page.evaluate(() => 'isTheSame' in window)).toBe(true)
})

test('a hostile document reaches nobody and gets no keys that are meant for others', async () => {
  // To read a long message from a frame can take a minute.
  await page.evaluate(() => {
    const data = Object.getOwnPropertyDescriptor(MessageEvent.prototype, 'data')!
    Object.defineProperty(MessageEvent.prototype, 'data', {
      configurable: true,
      get(this: MessageEvent) {
        const isFromFrame = this.target === window && this.source !== window
        if (isFromFrame) Object.assign(window, { hasReadFrame: true })
        return data.get!.call(this)
      },
    })
  })
  await press('.chat-view ::-p-text(reports/hostile.html)')
  await press('[data-file-preview] ::-p-text(Side by side)')
  await page.waitForSelector('[data-file-preview]', { hidden: true })
  const frame = await documentFrame('hostile.html')
  // It could float above all programs, take the next click anywhere on the screen, and hold up all windows.
  for (const each of [frame, ...frame.childFrames()]) {
    const powers = `[document.featurePolicy.allowsFeature('picture-in-picture'),
      'EyeDropper' in window, 'BroadcastChannel' in window]`
    expect(await each.evaluate(powers)).toEqual([false, false, false])
  }
  const ownPage = "URL.createObjectURL(new Blob(['<h1>'], { type: 'text/html' }))"
  for (const place of ["'tel:1'", "'mailto:ada@example.com'", ownPage])
    await frame.evaluate(`location = ${place}; new Promise(stays => setTimeout(stays, 200))`)
  await turnTo(frame, 'button')
  await page.keyboard.type('x')
  await press('[data-testid="chat-composer"]')
  await page.waitForSelector('[data-testid="chat-composer"]:focus')
  await page.keyboard.type('The password is secret', { delay: 40 })
  expect(await boxText()).toBe('The password is secret')
  expect(await frame.evaluate('heard.join("")')).toBe('x')

  await frame.evaluate("location.hash = 'more'")
  await page.waitForSelector('::-p-text(This page was stopped)')
  await page.keyboard.type('!')
  await app.until(
    async () => (await boxText()) === 'The password is secret!',
    'the keyboard in the message box',
  )
  expect(connections).toBe(0)
  expect(await page.evaluate(() => 'hasReadFrame' in window)).toBe(false)
  expect(await page.$$('orvane-dialog')).toEqual([])
  expect(await app.tell({ do: 'recorded' })).toMatchObject({ notifications: [], opened: [] })
})

test('a document that hangs holds up neither the window nor other documents', async () => {
  const hangs = page.evaluate(
    () =>
      new Promise(resolve =>
        addEventListener('orvane:frame-message', event => {
          if ((event as CustomEvent<MessageEvent>).detail.data === 'hangs') resolve(true)
        }),
      ),
  )
  await press('.chat-view ::-p-text(reports/hang.html)')
  await hangs
  await press('[data-file-preview] ::-p-text(Side by side)')
  await page.waitForSelector('[data-file-preview]', { hidden: true })
  await press('.chat-view ::-p-text(reports/refunds.html)')
  // Puppeteer's own picture of the page waits for the frame that hangs.
  const target = await page.browser().waitForTarget(target => target.url().endsWith('/refunds.html'))
  const report = await target.createCDPSession()
  const title = async () => {
    const { result } = await report.send('Runtime.evaluate', { expression: 'document.body?.innerText' })
    return String(result.value)
  }
  await app.until(async () => (await title()).includes('Refunds'), 'the other document')
  // What the browser's own process does for a page, it does before the next key.
  const ask = "navigator.permissions.query({ name: 'geolocation' })"
  const expression = `(async () => {
    const begun = performance.now()
    const answers = await Promise.all([${ask}, ${ask}, ${ask}])
    return answers.every(({ state }) => state) && performance.now() - begun
  })()`
  const { result } = await report.send('Runtime.evaluate', { expression, awaitPromise: true })
  expect(result.value).toBeGreaterThan(199)
  report.send('Runtime.evaluate', { expression: `for (let i = 0; i < 2100; i++) ${ask}` }).catch(() => {})
  await page.waitForSelector('::-p-text(This page was stopped)')
  await page.keyboard.press('Escape')
  await press('[data-doc-pane][aria-label="hang.html"] [title="Remove from split"]')
  await page.waitForSelector('[data-doc-pane][aria-label="hang.html"]', { hidden: true })
})
