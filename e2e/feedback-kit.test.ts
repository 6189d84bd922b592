/*
 * Builds the example pages once with Vite, serves the result and drives it in a browser, while the
 * test itself answers what the pages send. `open` gives a test its page, with the kit's button
 * already pressed, and the list `received`, in which the bodies of the POST requests gather. Tests
 * compare that list and the markers on the page with what was picked and written. One test needs
 * no browser: it packs the kit, installs it in an empty project and builds there.
 */
import { execFileSync } from 'node:child_process'
import {
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import './steady-press'
import puppeteer, { type Browser, type Page } from 'puppeteer-core'
import { build, type PreviewServer, preview } from 'vite'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findBrowser } from '../src/platform/browser-location'
import { eventually } from '../test/eventually'

/** The feedback kit's own examples: pages that know it from its README alone. */

const root = fileURLToPath(new URL('../tellwick/examples', import.meta.url))
/**
 * Outside the project, so that a build leaves nothing in the examples.
 */
const outDir = mkdtempSync(join(tmpdir(), 'tellwick-examples-'))
const BUTTON = '#tellwick-floating-button'
let server: PreviewServer
let browser: Browser

beforeAll(async () => {
  // The test runner has set it to "test", and React would check everything.
  process.env['NODE_ENV'] = 'production'
  const input = ['shop', 'form', 'plain'].map(name => join(root, `${name}.html`))
  const options = { root, logLevel: 'error' } as const
  // Must be finished before `preview`, which serves this same folder. Port 0 takes a free port,
  // and `open` reads the address from `resolvedUrls`.
  await build({ ...options, build: { outDir, rolldownOptions: { input } } })
  server = await preview({ ...options, build: { outDir }, preview: { port: 0 } })
  // Chromium refuses to start as root with its sandbox on. `getuid` doesn't exist on Windows,
  // hence the optional call.
  const args = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  browser = await puppeteer.launch({ executablePath: findBrowser()!, args })
})

afterAll(async () => {
  // If `beforeAll` failed halfway, either may be undefined, and the folder must go all the same.
  await browser?.close()
  await server?.close()
  rmSync(outDir, { recursive: true, force: true })
})

/** Opens an example, in place of whose service the test answers. */
async function open(name: string) {
  const page = await browser.newPage()
  await page.setViewport({ width: 1200, height: 800 })
  const received: string[] = []
  // Set before the page loads. From here on a request hangs until it is continued or answered, so
  // the listener does one or the other. The body is read asynchronously and may reach `received`
  // after the page has its answer.
  await page.setRequestInterception(true)
  page.on('request', request => {
    if (request.method() !== 'POST') return void request.continue()
    void request.fetchPostData().then(body => received.push(body!))
    void request.respond({ body: '{"ok":true,"id":"1"}' })
  })
  await page.goto(`${server.resolvedUrls!.local[0]}${name}.html`)
  await (await page.waitForSelector(BUTTON))!.click()
  return { page, received }
}

test('whoever installs the packed kit can build with it, and Node.js imports it', () => {
  const folder = mkdtempSync(join(tmpdir(), 'tellwick-host-'))
  const packages = join(folder, 'node_modules')
  mkdirSync(join(packages, 'tellwick'), { recursive: true })
  // A command that fails makes `execFileSync` throw, so the type check and the build below need no
  // expectation. `NODE_ENV` is overridden because the test runner's value would otherwise be
  // passed on.
  const run = (cwd: string, ...command: string[]) =>
    execFileSync(command[0]!, command.slice(1), {
      cwd,
      encoding: 'utf8',
      env: { ...process.env, NODE_ENV: '' },
    })
  // npm prints the name of the archive last; scripts of the package may have written lines before
  // it.
  const archive = run(join(root, '..'), 'npm', 'pack', '--silent', '--pack-destination', folder)
    .trim()
    .split('\n')
    .at(-1)!
  // An npm archive holds everything in one top folder, which is stripped so that the files lie
  // directly in `node_modules/tellwick`.
  run(folder, 'tar', 'xzf', archive, '--strip-components=1', '-C', 'node_modules/tellwick')
  const here = fileURLToPath(new URL('../node_modules', import.meta.url))
  for (const name of readdirSync(here))
    if (!name.startsWith('.')) symlinkSync(join(here, name), join(packages, name))

  // As Vite begins a project with React.
  const compilerOptions = {
    ...{ target: 'es2023', lib: ['ES2023', 'DOM'], module: 'esnext', types: ['vite/client'] },
    ...{ skipLibCheck: true, moduleResolution: 'bundler', allowImportingTsExtensions: true },
    ...{ verbatimModuleSyntax: true, moduleDetection: 'force', noEmit: true, jsx: 'react-jsx' },
    ...{ noUnusedLocals: true, noUnusedParameters: true, erasableSyntaxOnly: true },
  }
  writeFileSync(join(folder, 'package.json'), '{ "type": "module" }')
  writeFileSync(join(folder, 'tsconfig.json'), JSON.stringify({ compilerOptions, include: ['*.tsx'] }))
  // Renamed because Vite builds `index.html` when it is given no other entry.
  copyFileSync(join(root, 'shop.html'), join(folder, 'index.html'))
  copyFileSync(join(root, 'shop.tsx'), join(folder, 'shop.tsx'))
  run(folder, process.execPath, join(here, 'typescript/bin/tsc'), '-p', '.')
  run(folder, process.execPath, join(here, 'vite/bin/vite.js'), 'build')
  // Run by Node.js without a bundler. Both entries must load as they are and export
  // `FeedbackQueue`, and a class has the type "function".
  const entries =
    "Promise.all(['tellwick', 'tellwick/native'].map(name => import(name))).then(all => console.log(all.map(({ FeedbackQueue }) => typeof FeedbackQueue).join()))"
  expect(run(folder, process.execPath, '-e', entries)).toBe('function,function\n')
  rmSync(folder, { recursive: true })
})

/**
 * Joins label and status: the label "주석 1: start" with the status "done" reads "주석 1: start done".
 */
const markers = (page: Page) =>
  page.$$eval('.twk-marker', all => all.map(one => `${one.ariaLabel} ${one.getAttribute('data-status')}`))

/**
 * Waits until the field has the keyboard, or the first letters would go elsewhere.
 */
async function write(page: Page, field: string, comment: string): Promise<void> {
  await page.waitForFunction(selector => document.activeElement?.matches(selector), {}, field)
  await page.keyboard.type(comment)
}

test('each path has markers of its own, also on the way back', async () => {
  const { page, received } = await open('shop')
  const shows = (...expected: string[]) =>
    eventually(async () => expect(await markers(page)).toEqual(expected.map(marker => `주석 ${marker}`)))
  const report = async (comment: string) => {
    await page.click('h1')
    await write(page, '#tellwick-annotation', comment)
    await page.keyboard.press('Enter')
  }
  // Another version of the kit may have stored what this one doesn't know.
  const old = JSON.stringify([{ id: 'old', x: 0.5, y: 0.5, comment: 'old', status: 'toString' }])
  // "toString" is a name that plain JavaScript objects inherit, so looking it up in a table of
  // statuses would find a function. The marker has to appear as pending. It is stored for
  // `/orders` before the page goes there.
  await page.evaluate(old => localStorage.setItem('tellwick:markers:/orders', old), old)
  await report('start')
  await shows('1: start done')
  // To go on, the page needs its pointer back.
  await page.click('[data-twk-pick-pause]')
  await page.click('#root button')
  await shows('1: old pending')
  await report('orders')
  await shows('1: old pending', '2: orders done')
  await page.evaluate(() => history.back())
  await shows('1: start done')
  const bodies = received.map(body => JSON.parse(body).report)
  // In the order of sending. The second report carries two routes, the start and `/orders`, and
  // the address with its query.
  expect(bodies).toMatchObject([
    { element: { tag: 'h1' }, screenshotContentType: 'image/jpeg' },
    {
      web: { url: expect.stringMatching(/\/orders\?page=2$/) },
      context: { routes: [{}, { to: '/orders' }] },
    },
  ])
})

test('what is picked opens the form, whose keyboard and pictures stay in it', async () => {
  const { page, received } = await open('form')
  await page.click('h1')
  await write(page, '#tellwick-comment', 'Too high')
  // The picture goes, and with it the button that has the keyboard. One that is pasted now comes in its place.
  await page.waitForSelector('.twk-preview img')
  await page.focus('[data-twk-focus-id="remove-screenshot"]')
  await page.keyboard.press('Enter')
  // The focused button has vanished with the picture, and the keyboard must land on another
  // control of the form, not on the page behind it.
  await page.waitForFunction(() => document.activeElement?.matches('.twk-report [data-twk-focus-id]'))
  // Pastes a picture of 3 by 2 pixels. `getContext` is called only because `convertToBlob` fails
  // on a canvas without a context. The `File` is given no type, just a name with its ending in
  // capitals, and still has to arrive as `image/png`.
  await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(3, 2)
    canvas.getContext('2d')
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File([await canvas.convertToBlob()], 'own.PNG'))
    document.body.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  })
  await page.waitForSelector('.twk-preview img[src^="data:image/png"]')
  await page.click('[data-twk-focus-id="send"]')
  await eventually(async () => expect(await markers(page)).toEqual(['주석 1: Too high done']))
  expect(JSON.parse(received[0]!).report).toMatchObject({
    element: { tag: 'h1', text: 'Prices' },
    pin: { x: expect.any(Number) },
    screenshotContentType: 'image/png',
    context: { kind: 'annotation', user: { id: 'u1', name: 'Kim', isGuest: false } },
  })
})

test('an empty place of a small page is described without the kit’s own buttons', async () => {
  const { page, received } = await open('form')
  // Inside the window of 1200 by 800 but beside the content, so the element found is `html`. Its
  // text must be "Prices" alone, without the words of the kit's buttons.
  await page.mouse.click(1100, 600)
  await write(page, '#tellwick-comment', 'Empty')
  await page.waitForSelector('.twk-preview img')
  await page.click('[data-twk-focus-id="send"]')
  // The body may come in a moment after the click, so the count is awaited before it is parsed.
  await eventually(() => expect(received).toHaveLength(1))
  expect(JSON.parse(received[0]!).report).toMatchObject({ element: { tag: 'html', text: 'Prices' } })
})

test('a page with neither pictures nor suggestions sends words', async () => {
  const { page, received } = await open('plain')
  await write(page, '#tellwick-comment', 'Words only')
  expect(await page.$('.twk-preview img')).toBeNull()
  await page.click('[data-twk-focus-id="send"]')
  await page.waitForSelector('::-p-text(보냈습니다)')
  // Here the body is the bare comment and not JSON, so it is compared unparsed.
  expect(received).toEqual(['Words only'])
})
