import { cpSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import puppeteer, { type Page } from 'puppeteer-core'
import { expect, onTestFinished, test } from 'vitest'
import { findBrowser } from '../src/platform/browser-location'
import { FEEDBACK_RELAY_ORIGIN } from '../src/shared/feedback/relay'
import { freePort, TestApplication } from './application'
import { FeedbackService, PASSWORD } from './feedback-service'
import { pressShortcut } from './keys'
import { idOf, storeReleaseSessions } from './release-sessions'

const BUTTON = '#tellwick-floating-button'
const POPUP = '#tellwick-annotation'
const SECRET = `sk-ant-${'a1b2'.repeat(8)}`
const project = fileURLToPath(new URL('..', import.meta.url))

async function start(options: { env?: NodeJS.ProcessEnv; userData?: string; program?: string } = {}) {
  const service = await FeedbackService.start()
  const home = mkdtempSync(join(tmpdir(), 'orvane-home-'))
  const userData = options.userData ?? storeReleaseSessions(home)
  const env = { ...service.env, ...options.env }
  const app = await TestApplication.start({ ...options, userData, env })
  onTestFinished(async () => {
    await app.dispose()
    service.stop()
    rmSync(home, { recursive: true, force: true })
  })
  return { service, app, page: await app.page(), userData, env }
}

async function middleOf(page: Page, selector: string): Promise<[x: number, y: number]> {
  const { x, y, width, height } = (await (await page.waitForSelector(selector, {
    visible: true,
  }))!.boundingBox())!
  return [x + width / 2, y + height / 2]
}

const row = (name: Parameters<typeof idOf>[0]) => `[data-session-item="${idOf(name)}"]`

/** Points at something and writes a sentence about it. */
async function report(page: Page, at: string, comment: string): Promise<void> {
  await page.mouse.click(...(await middleOf(page, at)))
  await page.waitForFunction(selector => document.activeElement?.matches(selector), {}, POPUP)
  await page.keyboard.type(comment)
  await page.keyboard.press('Enter')
}

const markers = (page: Page) =>
  page.$$eval('.twk-marker', all =>
    all.map(one => `${one.ariaLabel?.split(': ')[1]} ${one.getAttribute('data-status')}`),
  )

test('each report arrives once, whatever the network does, and its marker says so', async () => {
  const first = await start()
  const { service, app, userData, env } = first
  service.hints = [{ id: 'slow', label: '느려요', draft: '느려요.', scope: 'element', platforms: ['web'] }]
  let free = () => {}
  service.answers.push(
    // On its way, while the next ones are written.
    (_, accept) => {
      free = accept
    },
    response => response.writeHead(503).end(),
    response => response.end('<html>nonsense'),
    response => response.destroy(),
  )
  service.otherwise = response => response.writeHead(503).end()
  const { page } = first
  await (await page.waitForSelector(BUTTON))!.click()
  await report(page, row('Release'), 'first')
  await app.until(() => service.comments.length === 1, 'the first report')
  await report(page, row('Checkout'), 'second')
  await report(page, row('Prices'), 'third')
  await report(page, row('Notes'), 'fourth')
  await app.until(async () => (await markers(page)).length === 4, 'four markers')
  free()
  await app.until(
    async () => (await markers(page)).join() === 'first done,second pending,third pending,fourth pending',
    'what became of them',
  )

  // The application ends at once, and the next one goes on.
  await app.kill()
  service.otherwise = (_, accept) => accept()
  const next = await TestApplication.start({ userData, env })
  onTestFinished(() => next.quit())
  const nextPage = await next.page()
  // Pointing ended with the application: presses reach the page again.
  await (await nextPage.waitForSelector(BUTTON))!.click()
  await next.until(
    async () => (await markers(nextPage)).join() === 'first done,second done,third done,fourth done',
    'all of them to arrive',
  )
  expect(service.accepted).toEqual(['first', 'second', 'third', 'fourth'])
  const keys = new Set(service.received.map(({ key, body }) => `${key} ${body.report.comment}`))
  expect(keys.size).toBe(4)
  expect(service.received[0]!.body.report).toMatchObject({
    element: { text: 'Release' },
    screenshotContentType: 'image/jpeg',
    context: { extra: { terminal: { sessionId: idOf('Release'), source: 'picked' } } },
  })
})

test('pointing at something opens the popup and does nothing else', async () => {
  const { service, app, page } = await start()
  await page.click(row('Prices'))
  const terminal = `[data-session-id="${idOf('Prices')}"] .xterm-screen`
  await page.waitForSelector(terminal, { visible: true })
  await page.keyboard.type(`printf '\\e[?1003h\\e[?1006h'; echo key ${SECRET}; cat -v\n`)
  const shown = () => page.evaluate(id => api.feedbackTerminalContext(id), idOf('Prices'))
  await app.until(
    async () => (await shown()).terminal!.recentLines.some(line => /^key/.test(line)),
    'the program',
  )
  // A menu and a dialog that are open stay as they are.
  await page.click(row('Notes'), { button: 'right' })
  await page.waitForSelector('[role="menu"]')
  const before = (await shown()).terminal!.recentLines

  await (await page.waitForSelector(BUTTON))!.click()
  await report(page, '[role="menu"] [role="menuitem"]:nth-of-type(2)', 'a menu')
  expect(await page.$('[role="menu"]')).not.toBeNull()
  expect(await page.$('[aria-modal="true"]')).toBeNull()
  await report(page, terminal, 'a terminal')
  await report(page, '[role="tab"]', 'a tab')
  await app.until(() => service.comments.length === 3, 'the reports')
  // What is pressed in a frame, only the frame would hear.
  await page.evaluate(() => {
    const frame = document.createElement('iframe')
    frame.style.cssText = 'position: fixed; inset: 200px; z-index: 1000000'
    document.body.append(frame)
  })
  service.answers.push(response => response.writeHead(404).end())
  await report(page, 'body > iframe', 'a frame')
  await page.$eval('body > iframe', frame => frame.remove())
  // A report that was refused is still there, to be sent again.
  await (await page.waitForSelector('.twk-marker[data-status="failed"]'))!.click()
  await page.waitForFunction(selector => document.activeElement?.matches(selector), {}, POPUP)
  await page.keyboard.press('Enter')
  await app.until(() => service.accepted.length === 4, 'the frame’s report')
  expect(service.accepted.at(-1)).toBe('a frame')
  expect(await markers(page)).toHaveLength(4)
  expect((await shown()).terminal!.recentLines).toEqual(before)

  // While it is paused, the page has its pointer back.
  await page.click('[data-twk-pick-pause]')
  await page.keyboard.press('Escape')
  await page.click('[aria-label="Settings"], [title^="Settings"]')
  await page.waitForSelector('[role="dialog"][aria-modal="true"]')
  await page.setViewport({ width: 900, height: 640 })
  const [left, top] = await middleOf(page, '[role="dialog"] ::-p-text(Save)')
  expect(await page.evaluate((x, y) => document.elementFromPoint(x, y)?.textContent, left, top)).toBe('Save')
  await page.click('[data-twk-pick-pause]')
  await report(page, '[role="dialog"] h3', 'a dialog')
  await app.until(() => service.accepted.length === 5, 'the last report')
  expect(await page.$('[role="dialog"][aria-modal="true"]')).not.toBeNull()

  const said = JSON.stringify(service.received.map(({ body }) => ({ ...body.report, screenshotBase64: '' })))
  expect(said).toContain('a terminal')
  expect(said).not.toContain(SECRET.slice(0, 20))
  expect(await page.evaluate(() => JSON.stringify(api.feedback))).not.toContain(service.build.token)
  expect(app.output).not.toContain(service.build.token)
})

test('a whole report has a priority and a picture of one’s own, and asks before it is lost', async () => {
  const { service, app, page } = await start()
  service.answers.push(response => response.writeHead(503).end())
  await page.click(row('Prices'))
  const typesInTerminal = () =>
    page.waitForFunction(() => document.activeElement?.matches('.xterm-helper-textarea'))
  await typesInTerminal()
  await (await page.waitForSelector(BUTTON))!.click()
  await page.click('[data-twk-pick-whole]')
  // A press beside the fields doesn't end the writing.
  await (await page.waitForSelector('.twk-preview img'))!.click()
  await page.keyboard.type('everything')
  await page.select('#tellwick-priority', 'high')
  await page.keyboard.press('Escape')
  await page.waitForSelector('[role="alertdialog"]')
  await page.keyboard.press('Escape')
  expect(await page.$eval('#tellwick-comment', field => (field as HTMLTextAreaElement).value)).toBe(
    'everything',
  )
  // What is no picture changes nothing, and a picture that is still being read goes along.
  await page.waitForSelector('.twk-report [type="submit"]:enabled')
  await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(3, 2)
    canvas.getContext('2d')!.fillRect(0, 0, 3, 2)
    const image = await canvas.convertToBlob()
    for (const content of [image, image.slice(0, 40)]) {
      const clipboardData = new DataTransfer()
      clipboardData.items.add(new File([content], 'own.png', { type: 'image/png' }))
      document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
    }
    document.querySelector<HTMLButtonElement>('.twk-report [type="submit"]')!.click()
  })
  await page.waitForSelector('.twk-state[data-status="pending"]')
  // It waits, and the form is there for the next one.
  const comment = () => page.$eval('#tellwick-comment', field => (field as HTMLTextAreaElement).value)
  expect(await comment()).toBe('')
  await pressShortcut(page, 'openBoard')
  expect(await page.$('[data-board-page]')).toBeNull()
  await page.click('.twk-state button')
  await app.until(() => service.comments.length === 2, 'the second attempt')
  await page.waitForSelector('::-p-text(보냈습니다)')
  await typesInTerminal()
  expect(service.received[0]!.key).toBe(service.received[1]!.key)
  expect(service.received[1]!.body).toMatchObject({
    priority: 'high',
    report: { comment: 'everything', element: null, screenshotContentType: 'image/png' },
  })
  await page.click('[data-twk-pick-whole]')
  await page.waitForSelector('#tellwick-comment')
  expect(await comment()).toBe('')
})

test('in a build for others, a password shows the button, and nothing of it is loaded before', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-locked-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const service = await FeedbackService.start()
  onTestFinished(service.stop)
  cpSync(join(project, 'dist'), join(folder, 'dist'), { recursive: true })
  symlinkSync(join(project, 'node_modules'), join(folder, 'node_modules'))
  const facts = JSON.parse(readFileSync(join(project, 'package.json'), 'utf8'))
  const build = { ...facts, packaged: true, feedback: service.build }
  writeFileSync(join(folder, 'package.json'), JSON.stringify(build))
  const program = join(folder, 'orvane')
  writeFileSync(program, `#!/bin/sh\nexec "${process.execPath}" "${folder}/dist/main/index.js"\n`, {
    mode: 0o755,
  })

  const { page } = await start({ program })
  const isLoaded = () =>
    page.evaluate(() =>
      performance.getEntriesByType('resource').some(({ name }) => name.includes('feedback-widget')),
    )
  const openSettings = () => page.click('[aria-label="Settings"], [title^="Settings"]')
  await openSettings()
  const press = async (name: string) =>
    (await page.waitForSelector(`::-p-aria([name="${name}"][role="button"])`))!.click()
  await press('Turn On…')
  await page.type('[type="password"]', 'wrong')
  await press('Unlock')
  await page.waitForSelector('::-p-text(Wrong password.)')
  expect(await isLoaded()).toBe(false)
  await page.type('[type="password"]', ` ${PASSWORD} `)
  await page.keyboard.press('Enter')
  await page.waitForSelector(BUTTON)
  expect(await isLoaded()).toBe(true)
  await press('Turn Off')
  await page.waitForSelector(BUTTON, { hidden: true })
})

test('a phone that may do more than watch reports what it shows', async () => {
  const home = mkdtempSync(join(tmpdir(), 'orvane-home-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true }))
  const userData = storeReleaseSessions(home)
  const file = join(userData, 'config.json')
  const records = JSON.parse(readFileSync(file, 'utf8'))
  const port = await freePort()
  records.settings.phone = { enabled: true, port }
  writeFileSync(file, JSON.stringify(records))
  const { service, app, page } = await start({ userData, env: { ORVANE_PHONE_TAILSCALE_STATUS: 'none' } })
  await page.waitForSelector(BUTTON)

  const args = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  const browser = await puppeteer.launch({ executablePath: findBrowser()!, args })
  onTestFinished(() => browser.close())
  const phone = await browser.newPage()
  await phone.setViewport({ width: 390, height: 844, hasTouch: true, isMobile: true })
  await phone.goto(`http://127.0.0.1:${port}/`)
  const { pairing } = await page.evaluate(() => api.startPhonePairing('drive'))
  const tap = async (name: string) => (await phone.waitForSelector(`::-p-aria([name="${name}"])`))!.tap()
  await tap('Code')
  await phone.keyboard.type(pairing!.code)
  await tap('Pair')
  await phone.waitForSelector(row('Prices'))
  await tap('Feedback')
  await phone.waitForSelector('[data-twk-pick-menu]')

  await phone.touchscreen.tap(...(await middleOf(phone, row('Prices'))))
  await phone.waitForFunction(selector => document.activeElement?.matches(selector), {}, POPUP)
  await phone.keyboard.type('on the phone')
  await phone.keyboard.press('Enter')
  await app.until(() => service.accepted.length === 1, 'the report')
  expect(phone.url()).not.toContain('session=')
  const { body } = service.received[0]!
  expect(body.url).toBe(`${FEEDBACK_RELAY_ORIGIN}/phone?screen=list`)
  expect(body.report).toMatchObject({
    element: { reactComponents: expect.stringContaining('Session') },
    screenshotContentType: 'image/jpeg',
    context: { extra: { surface: 'phone', phoneVia: 'device', phoneSessionId: null, phoneView: null } },
  })

  // The button lies over none of the keys.
  await phone.tap('[data-twk-pick-menu]')
  await phone.tap('[data-twk-pick-off]')
  await phone.goto(`http://127.0.0.1:${port}/?session=${idOf('Prices')}&view=terminal`)
  await phone.waitForSelector(BUTTON)
  await tap('Type')
  const [x, y] = await middleOf(phone, '[aria-label="Control C"]')
  expect(
    await phone.evaluate((x, y) => document.elementFromPoint(x, y)?.closest('[data-tellwick]'), x, y),
  ).toBe(null)
})
