/*
 * Runs a WindowLayer on a real headless browser and checks how its windows pass messages, confine
 * pages and frames, report keys and presses, and come back after crashes. Most tests share one
 * layer, and after each test its windows are closed. `open` puts its text into `page`, from which
 * the layer's `pages` handler answers, and gathers in `heard` what the page sends with `say`.
 * `run` evaluates an expression inside a page, and `until` polls for effects that come later. Each
 * browser start replaces `browser`, so a restart can be told by comparing objects.
 */
import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import type { AppWindow } from '../src/platform/app-window'
import { Browser } from '../src/platform/browser'
import { findBrowser } from '../src/platform/browser-location'
import type { PageAnswer, PageRequest } from '../src/platform/page-files'
import { WindowLayer } from '../src/platform/windows'

/**
 * These scripts come from `dist`, while the layer itself is imported from `src`: a build must come
 * first, and changes to the scripts count only after another.
 */
const builtScript = (name: string) =>
  readFileSync(fileURLToPath(new URL(`../dist/platform/${name}.js`, import.meta.url)), 'utf8')

const html = (text: string): PageAnswer => ({
  status: 200,
  headers: { 'content-type': 'text/html' },
  body: new TextEncoder().encode(text),
})

/** The last of its frames covers the page. */
const FRAMES = `${'<iframe hidden></iframe>'.repeat(60)}
<iframe style="position: fixed; inset: 0; width: 100%; height: 100%"></iframe>`

let folder: string
let browser: Browser
let layer: WindowLayer
let page = ''
/** Gives the page what it has asked for as "/late". */
let answerLate: (() => void) | null = null

const startLayer = async (profileFolder: string, isMac: boolean) => {
  const start = async (withWindow: boolean) => {
    // The layer can call this again when it needs another browser, and the helpers that read
    // `browser` then follow to the new one.
    browser = await Browser.start({ program: findBrowser()!, profileFolder, withWindow, headless: true })
    return browser
  }
  // Hides the outer `layer` on purpose of scope: the caller decides where the result is kept,
  // which lets the macOS test swap it in for a while.
  const layer = new WindowLayer(start, {
    pages: async ({ address }) => {
      if (address.endsWith('/late')) {
        // Holds this one request open until a test calls `answerLate`.
        await new Promise<void>(resolve => {
          answerLate = resolve
        })
      }
      // `page` is read at the time of the request, so a reload gets whatever was put there since.
      return html(page)
    },
    takenKeys: [{ keys: ['w'], primary: true, inFrameOf: 'orvane-doc' }],
    isMac,
    facts: { answer: 42 },
    channelScript: builtScript('channel'),
    pageLimitsScript: builtScript('page-limits'),
    frameGuardScript: builtScript('frame-guard'),
  })
  await layer.start()
  return layer
}

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-layer-'))
  layer = await startLayer(folder, false)
  // Three answers: a script that reports to the parent, a page full of frames, and for every other
  // address a page that loads that script and has a field for the keyboard.
  layer.registerScheme('orvane-doc', ({ address }: PageRequest) => {
    if (address.endsWith('/frame.js')) {
      return {
        ...html(`parent.postMessage('script ran', '*')`),
        headers: { 'content-type': 'text/javascript' },
      }
    }
    if (address.endsWith('/frames.html')) return html(FRAMES)
    return html('<script src="frame.js"></script><input autofocus>')
  })
})
afterEach(async () => {
  for (const window of layer.all()) {
    // Listens before closing, so the event cannot slip by.
    const closed = new Promise(resolve => window.once('closed', resolve as () => void))
    window.close()
    await closed
  }
})
afterAll(async () => {
  // The browser has to be stopped before its profile folder is removed.
  await layer.stop()
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
})

/** Opens a window on a page whose script reaches the main process as `say`. */
async function open(body: string): Promise<{ window: AppWindow; heard: unknown[][] }> {
  page = `<body>${body}<script>const say = (...message) => orvanePlatform.send(message)</script>`
  const window = await layer.open('/index.html', { width: 600, height: 400 })
  const heard: unknown[][] = []
  // Attached before the wait for 'loaded', so messages sent during the rest of the loading are
  // kept too.
  window.on('message', message => heard.push(message))
  await new Promise(resolve => window.once('loaded', resolve as () => void))
  return { window, heard }
}

/**
 * Waits for a promise that the expression yields and hands back its value as plain data, not as a
 * handle to an object in the page.
 */
const run = (window: AppWindow, expression: string) =>
  window
    .send('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true })
    .then(answer => answer.result.value)

async function pageAddresses(): Promise<string[]> {
  const { targetInfos } = await browser.devtools.send('Target.getTargets')
  return targetInfos.filter(({ type }) => type === 'page').map(({ url }) => url)
}

const rest = (ms: number) => new Promise<void>(resolve => setTimeout(resolve, ms))

/** Asks again also when there is no answer: the browser may lose an input event to a frame that it replaces. */
const until = async (condition: () => unknown) => {
  const end = Date.now() + 60_000
  // A condition that takes over two seconds is asked again without being cancelled, so two calls
  // can overlap. Conditions must bear being run more than once.
  while (!(await Promise.race([condition(), rest(2000)]))) {
    if (Date.now() > end) throw new Error(`Waited in vain for ${condition}`)
    await rest(10)
  }
}

test('the window that the browser comes up with is the first one, and has shown nothing before its page', async () => {
  const { window } = await open('')
  expect(await pageAddresses()).toEqual(['https://app.orvane.internal/index.html'])
  // A single entry means that no blank page came before this one in the window.
  const { entries } = await window.send('Page.getNavigationHistory')
  expect(entries.map(({ url }) => url)).toEqual(['https://app.orvane.internal/index.html'])
})

test('32 MiB of bytes arrive whole, there and back, in order with what follows', async () => {
  const { window, heard } = await open('')
  await run(
    window,
    `orvanePlatform.onMessage(message => {
      if (message[0] === 'bytes') say('back', message[1], message[1].length, undefined, 'end')
      else say('next', ...message)
    })`,
  )
  // Takes the top byte of the product's low 32 bits: index 1 gives 158 and index 2 gives 60. Such
  // uneven values make a swapped or shifted piece show.
  const bytes = new Uint8Array(32 * 1024 * 1024).map((_, index) => (index * 2654435761) >>> 24)
  window.post(['bytes', bytes])
  // Posted without waiting for the bytes, so a small message that overtook the large one would
  // come first in `heard`.
  window.post(['small', undefined, null, undefined])
  await until(() => heard.length === 2)
  const [back, next] = heard
  expect(back?.slice(2)).toEqual([bytes.length, undefined, 'end'])
  expect(Buffer.compare(back?.[1] as Uint8Array, bytes)).toBe(0)
  // An undefined before another value keeps its place, but the one at the end is dropped on the
  // way.
  expect(next).toEqual(['next', 'small', undefined, null])
})

test('a long text arrives whole, whatever stands where it is cut', async () => {
  const { window, heard } = await open('')
  // The emoji takes two UTF-16 units, so a cut can fall in its middle. '+' and '=' have meanings
  // of their own in encodings such as Base64 and URLs.
  const texts = ['+', '=', 'a😀'].map(sign => sign.repeat(20_000))
  for (const text of texts) await run(window, `say(${JSON.stringify(text)})`)
  await run(window, "say('last')")
  await until(() => heard.at(-1)?.[0] === 'last')
  expect(heard.flat()).toEqual([...texts, 'last'])
})

test('a listener that fails on one message hears the next ones', async () => {
  const { window, heard } = await open('')
  await run(
    window,
    `orvanePlatform.onMessage(([name]) => {
      if (name === 'bad') throw new Error('broken')
      say(name)
    })`,
  )
  const long = 'x'.repeat(300_000)
  for (const name of ['first', 'bad', 'next']) window.post([name, long])
  // Two of the three, since 'bad' throws before it can say its name.
  await until(() => heard.length === 2)
  window.post(['last'])
  await until(() => heard.length === 3)
  expect(heard).toEqual([['first'], ['next'], ['last']])
})

test('what a page asked for before it was loaded anew is no failure', async () => {
  const { window } = await open('')
  const failures = vi.spyOn(console, 'error')
  // `void` makes the expression yield undefined. Otherwise `run` would wait for the very request
  // that is being held back.
  await run(window, "void fetch('/late').catch(() => {})")
  await until(() => answerLate)
  window.reload()
  await new Promise(resolve => window.once('loaded', resolve as () => void))
  // The page that asked is gone by now, so this answer has nobody to go to.
  answerLate!()
  // Lets the held handler go on and send its answer before the next command is sent.
  await rest(0)
  // Answered after the one before.
  await browser.devtools.send('Target.getTargets')
  expect(failures).not.toHaveBeenCalled()
  failures.mockRestore()
})

test('a page reads plain facts while it loads', async () => {
  const { window } = await open('<script>document.title = orvanePlatform.facts.answer</script>')
  // The fact is the number 42, and the title turns it into text.
  expect(await run(window, 'document.title')).toBe('42')
})

test('a frame is neither heard nor able to leave its scheme, but its keys reach the main process', async () => {
  const { window, heard } = await open(`
    <script>addEventListener('message', event => orvanePlatform.send(['frame says', event.data]))</script>
    <iframe srcdoc="<script>
      const forged = ['key', { type: 'keyDown', key: 'forged' }]
      window.__orvaneGuard?.(JSON.stringify(forged))
      parent.postMessage(typeof orvanePlatform, '*')
    </script>" sandbox="allow-scripts"></iframe>
    <iframe id="doc" src="https://token1.orvane-doc.internal/a.html" sandbox="allow-scripts"></iframe>`)
  const keys: unknown[] = []
  window.on('key', input => keys.push([input.type, input.key]))
  await until(() => heard.length === 2)
  // One frame sends the result of `typeof`, so 'undefined' is a text here and means that frames
  // have no `orvanePlatform`. Sorted, because the two frames may load in either order.
  expect(heard.map(([, text]) => text).sort()).toEqual(['script ran', 'undefined'])

  const press = async () => {
    for (const type of ['rawKeyDown', 'keyUp'] as const) {
      // Modifier 2 is Ctrl in the DevTools protocol, which is the primary key on a layer started
      // with `isMac` false.
      await window.send('Input.dispatchKeyEvent', {
        type,
        key: 'w',
        code: 'KeyW',
        modifiers: 2,
        windowsVirtualKeyCode: 87,
      })
    }
  }
  await press()
  // `doc` is the frame with that id. The 20 pixels bring the point from its corner to its inside.
  const { result } = await window.send('Runtime.evaluate', {
    expression: '(() => { const box = doc.getBoundingClientRect(); return [box.x + 20, box.y + 20] })()',
    returnByValue: true,
  })
  const click = async () => {
    for (const type of ['mousePressed', 'mouseReleased'] as const) {
      const [x, y] = result.value
      await window.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount: 1 })
    }
  }
  // Until the browser has drawn the frame, a click on it reaches the page around it, and may leave the keyboard there.
  await until(async () => {
    await click()
    await rest(50)
    await press()
    return keys.length >= 2
  })
  expect(window.focusedFrame).toEqual({ address: 'orvane-doc://token1/a.html', isMain: false })
  expect(Date.now() - window.lastUsedAt).toBeLessThan(60_000)
  // Only the first two, since repeated tries may have added further presses.
  expect(keys.slice(0, 2)).toEqual([
    ['keyDown', 'w'],
    ['keyUp', 'w'],
  ])

  // The promise keeps `run` waiting for 200 ms, time in which the frame could have left if it were
  // able to.
  await run(window, `doc.src = 'https://example.invalid/'; new Promise(resolve => setTimeout(resolve, 200))`)
  const { targetInfos } = await browser.devtools.send('Target.getTargets')
  const frames = targetInfos.filter((target: { type: string }) => target.type === 'iframe')
  expect(frames.map((target: { url: string }) => target.url)).toContain(
    'https://token1.orvane-doc.internal/a.html',
  )
})

test('a press is heard in whichever frame a page has made for itself', async () => {
  const { window } = await open(
    '<iframe src="https://token2.orvane-doc.internal/frames.html" sandbox="allow-scripts"></iframe>',
  )
  const pressed: string[] = []
  window.on('frame-use', (address, isPress) => isPress && pressed.push(address))
  await until(async () => {
    for (const type of ['mousePressed', 'mouseReleased'] as const)
      await window.send('Input.dispatchMouseEvent', { type, x: 100, y: 80, button: 'left', clickCount: 1 })
    await rest(50)
    return pressed.length > 0
  })
  // The frame on top has no `src` and so no address of its own. The press is reported under the
  // page that made it.
  expect(pressed[0]).toBe('orvane-doc://token2/frames.html')
})

test('a page opens no window and does not leave the application', async () => {
  const { window } = await open('<a id="link" href="https://example.invalid/page" target="_blank">out</a>')
  const wanted: string[] = []
  window.on('open-request', address => wanted.push(address))
  // Three ways out at once: a link for a new window, a script's new window, and a change of the
  // page's own address. Each must become an 'open-request' instead.
  await run(
    window,
    `link.click(); window.open('mailto:a@example.invalid'); location.href = 'https://example.invalid/away'`,
  )
  await until(() => wanted.length === 3)
  expect(wanted.sort()).toEqual([
    'https://example.invalid/away',
    'https://example.invalid/page',
    'mailto:a@example.invalid',
  ])

  // The browser would show a file or a link that it is given in a window of its own.
  const link = { mimeType: 'text/uri-list', data: 'https://example.invalid/', title: '', baseURL: '' }
  for (const dropped of [{ items: [], files: [folder] }, { items: [link] }]) {
    const data = { ...dropped, dragOperationsMask: 1 }
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await window.send('Input.dispatchDragEvent', { type, data, x: 300, y: 300 })
  }
  // With this one there are two application windows, so a page opened by a drop would be a third
  // in the list.
  await open('')
  expect(await pageAddresses()).toEqual(Array(2).fill('https://app.orvane.internal/index.html'))
  const { entries } = await window.send('Page.getNavigationHistory')
  expect(entries.map((entry: { url: string }) => entry.url)).toEqual([
    'https://app.orvane.internal/index.html',
  ])
})

test('a crashed page is reported, lets go of what it was sent, and comes back; a closed one ends cleanly', async () => {
  const { window } = await open('')
  const gone = new Promise<unknown[]>(resolve => window.once('gone', (...report) => resolve(report)))
  // This listener never finishes, so the message below stays unanswered. The callback given to
  // `post` can then run only because the crash makes the layer let go of it.
  await run(window, 'orvanePlatform.onMessage(() => new Promise(() => {}))')
  const taken = new Promise<void>(resolve => window.post(['never answered'], resolve))
  // Not awaited, as a crashing page may never answer. The catch keeps a rejection from failing the
  // test.
  window.send('Page.crash').catch(() => {})
  const [reason, exitCode] = await gone
  expect(reason).not.toBe('clean-exit')
  expect(exitCode).toEqual(expect.any(Number))
  await taken

  const loaded = new Promise<void>(resolve => window.once('loaded', resolve))
  window.reload()
  await loaded
  expect(await run(window, '1 + 1')).toBe(2)

  const end = new Promise<unknown[]>(resolve => window.once('gone', (...report) => resolve(report)))
  window.close()
  // An ordinary close is reported as 'gone' too, told from a crash by its reason and the exit code
  // 0.
  expect(await end).toEqual(['clean-exit', 0])
  await until(() => layer.all().length === 0)
})

test('pages that crash one after another before they stand come back in another browser', async () => {
  page = '<script>for (;;);</script>'
  // Not through `open`, which waits for 'loaded': the endless script never lets this page get that
  // far.
  const window = await layer.open('/index.html', { width: 600, height: 400 })
  const first = browser
  const crash = async (next: string) => {
    await once(window, 'navigated')
    // Set before the kill, so the next load finds it.
    page = next
    let isGone = false
    window.once('gone', () => {
      isGone = true
    })
    // The page may get another process a moment later.
    await until(async () => {
      // The processes are listed again in every round, since a page may have moved to one with
      // another id.
      const { processInfo } = await first.devtools.send('SystemInfo.getProcessInfo')
      const pages = processInfo.filter(({ type }) => type === 'renderer')
      spawnSync('kill', ['-9', ...pages.map(({ id }) => String(id))])
      await rest(50)
      return isGone
    })
  }
  // Passing `page` keeps the endless script, so the reloaded page also crashes while loading. The
  // second crash puts a plain body in its place.
  await crash(page)
  window.reload()
  await crash('<body>')
  // No reload is called this time: the layer brings the page back by itself.
  await once(window, 'loaded')
  expect(browser).not.toBe(first)
  expect(await run(window, '1 + 1')).toBe(2)
})

test('on macOS, the browser keeps neither its own keys nor what the system brings to it, and closes all windows when it is quit', async () => {
  // The macOS layer takes the place of the shared one, so `open` works on it. The `finally` block
  // puts the shared one back for the hooks and later tests.
  const other = layer
  const profile = mkdtempSync(join(tmpdir(), 'orvane-layer-'))
  layer = await startLayer(profile, true)
  try {
    const strays: string[] = []
    layer.on('stray-page', address => strays.push(address))
    const { window } = await open('')
    const browserKeys = [
      { key: 'ˆ', code: 'KeyI', altKey: true },
      { key: 'Backspace', shiftKey: true },
      { key: ',' },
      { key: 'q' },
      { key: '_', shiftKey: true },
    ]
    const systemKeys = [
      { key: 'h' },
      { key: '˙', code: 'KeyH', altKey: true },
      { key: 'q', ctrlKey: true },
      { key: 'q', shiftKey: true },
      { key: 'm' },
      { key: 'c' },
    ]
    // dispatchEvent returns false once a listener has called preventDefault, so the filter keeps
    // the keys that nobody took. Each is sent with the Command key added.
    const leftAlone = await run(
      window,
      `${JSON.stringify([...browserKeys, ...systemKeys])}.filter(key =>
        dispatchEvent(new KeyboardEvent('keydown', { ...key, metaKey: true, cancelable: true })))`,
    )
    expect(leftAlone).toEqual(systemKeys)

    const { devtools } = browser
    const addresses = ['https://login.invalid/once', 'chrome://newtab/']
    // The layer did not ask for these pages. Each is announced as 'stray-page', and the wait below
    // shows that they are closed while the window stays.
    for (const url of addresses) await devtools.send('Target.createTarget', { url, newWindow: true })
    expect(strays).toEqual(addresses)
    const pages = async () => (await devtools.send('Target.getTargets')).targetInfos.filter(isPage)
    await until(async () => (await pages()).length === 1)
    expect(window.isDestroyed).toBe(false)

    const quit = new Promise(resolve => layer.once('quit', resolve as () => void))
    // Not awaited, as the connection may end together with the browser before an answer comes.
    devtools.send('Browser.close').catch(() => {})
    await quit
    expect(window.isDestroyed).toBe(true)
    // The layer remains usable after a quit and opens a window again.
    await open('')
  } finally {
    await layer.stop()
    rmSync(profile, { recursive: true, force: true, maxRetries: 10 })
    layer = other
  }
})

/**
 * Defined below its use, which works because the tests run only after the whole module has been
 * evaluated.
 */
const isPage = ({ type }: { type: string }) => type === 'page'
