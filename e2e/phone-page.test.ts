/*
 * Drives an emulated phone page against a running test application and checks what a person can
 * see and do there, while a second page on the computer's side tells what really reached the
 * sessions. The browser, both pages and the home folder are shared, so sessions keep what earlier
 * tests typed, renamed or ended, and the order of the tests matters. A test starts at the session
 * list and acts through small helpers that wait for what they need instead of assuming that it is
 * there. Lost connections are played by intercepting requests, by offline mode or by a bare
 * "online" event. Where a test leaves behind interception or listeners that a new visit would not
 * clear, it closes the phone page and opens another.
 */
import { truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import puppeteer, {
  type Browser,
  type ElementHandle,
  type HTTPRequest,
  type Page,
  type WebWorker,
} from 'puppeteer-core'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { findBrowser } from '../src/platform/browser-location'
import { eventually } from '../test/eventually'
import type { TestApplication } from './application'
import { hindrances } from './hindrances'
import { answerAndFindBack, MIGRATING, type Phone, pair, startForPhones, UNREAD_MS } from './phone-way'
import { idOf, type Name } from './release-sessions'
import { removeHome } from './test-home'

/**
 * Both are declared with var, since in a global block just var adds a property to globalThis, and
 * the worker code below reads one of them through self.
 */
declare global {
  /** What a page offers with ORVANE_TERM_DEBUG set. */
  var __termDebug: { text(id: string): string }
  /** In the phone's service worker. */
  var alertShown: Promise<void>
}

/**
 * The DOM typings take self for a window, which has no registration. Code that runs in the worker
 * casts self to this, which names the two members it needs.
 */
interface AlertScope {
  registration: ServiceWorkerRegistration
  NotificationEvent: typeof Event
}

/** What the agent does with a message depends on its first word. */
const SCRIPT = `export default async agent => {
  for (;;) {
    const text = await agent.message()
    ${MIGRATING} else if (await agent.work(text.startsWith('Slowly') ? 2500 : 50)) agent.answer('You said: ' + text)
  }
}`

/** A document that carries itself packed, and keeps the page around it busy once it is pressed. */
const FLOOD = `<!doctype html><title>Packed</title><script>
  const flood = () => setInterval(() => { for (let count = 0; count < 200; count++) parent.postMessage({}, '*') })
  onload = () => {
    document.open()
    document.write('<title>Water</title><a href="//docs.example/">Docs</a><button onclick="flood()">Flood</button>')
    document.close()
  }
</script>`

let home: string
let app: TestApplication
let page: Page
let browser: Browser
/**
 * Some tests close this page and assign a new one, so helpers read the variable at the moment of
 * use. A page kept in a constant would be a closed one later on.
 */
let phone: Page
let address: string
let onScreen: (name: Name, text: string) => Promise<void>

// Pairing comes last because it acts through `person`, whose methods use `phone`, and that has no
// value until openPhone has returned.
beforeAll(async () => {
  ;({ home, app, page, onScreen, address } = await startForPhones(SCRIPT))
  writeFileSync(join(home, 'flood.html'), FLOOD)
  // Chromium refuses to start as root with its sandbox on. Windows has no getuid, hence the
  // optional call, which then gives undefined and leaves the sandbox on.
  const args = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  browser = await puppeteer.launch({ executablePath: findBrowser()!, args })
  // Granted before any page opens, since nobody is there to answer a prompt and a service worker
  // can't show a notification without the permission.
  await browser.defaultBrowserContext().overridePermissions(address, ['notifications'])
  phone = await openPhone()
  await pair(page, person)
}, 120_000)

// Taken down from the outside in: the browser stops asking first, then the application ends, and
// the folder goes once neither is running on it.
afterAll(async () => {
  await browser.close()
  await app.dispose()
  removeHome(home)
})

// The new visit drops what the last test left in the page's memory, but not its viewport, request
// interception or stored data. The list is filled after the page has loaded, so its first button
// is the sign that a test can begin.
beforeEach(async () => {
  await phone.goto(address)
  await phone.waitForSelector('[data-session-list] button')
})
// splice(0) empties the list as it hands it over, so a call that failed in one test is not held
// against the next one as well.
afterEach(() => expect(missing.splice(0)).toEqual([]))

/** What the page called that its browser lacks. */
const missing: string[] = []

/**
 * Other sizes are spread over this one so that touch and mobile emulation stay on: puppeteer
 * reloads a page when either of them changes, which would lose what the test has open.
 */
const UPRIGHT = { width: 390, height: 844, hasTouch: true, isMobile: true }

/**
 * The new page belongs to the same browser context as the one before it, so cookies and stored
 * data carry over and no second pairing is needed. The script and the listener are set before the
 * first visit, or the first load would escape them.
 */
async function openPhone(path = ''): Promise<Page> {
  const opened = await browser.newPage()
  await opened.setViewport(UPRIGHT)
  // As with iOS 16.4, the oldest that shows alerts.
  await opened.evaluateOnNewDocument(() => {
    for (const [owner, name] of [
      [Element.prototype, 'checkVisibility'],
      [CSS, 'highlights'],
      [URL, 'canParse'],
      [Promise, 'withResolvers'],
      [Object, 'groupBy'],
    ] as const) {
      // Runs ahead of the page's own scripts in each new document, so the page finds these missing
      // from its first line on. Unlike the delete operator in strict mode, Reflect.deleteProperty
      // answers false instead of throwing.
      Reflect.deleteProperty(owner, name)
    }
  })
  opened.on('pageerror', error => {
    // Calling a method that was deleted above fails with this wording. Other page errors are let
    // through, as these tests cut connections on purpose.
    if (String(error).includes('is not a function')) missing.push(String(error))
  })
  await opened.goto(address + path)
  return opened
}

/**
 * Reads the terminal on the computer's page, not on the phone, so it tells what the session
 * received and not what the phone merely drew.
 */
const screenOf = (name: Name) => page.evaluate(id => __termDebug.text(id), idOf(name))
/**
 * Splitting gives one piece more than there are matches: a text that occurs twice leaves three
 * pieces, and 3 - 1 is 2. A text that is absent gives 0.
 */
const countOnScreen = async (name: Name, text: string) => (await screenOf(name)).split(text).length - 1

/**
 * The touch goes to a point in the middle of the element, and whatever lies on top there receives
 * it. A control that is covered therefore makes the test fail later, as it would for a finger.
 */
const tapOn = async (element: ElementHandle | null) => {
  await element!.scrollIntoView()
  await element!.tap()
}
/**
 * The accessible name has to match as a whole: "Memo" does not find a button that is called "Memo,
 * 1 page".
 */
const tap = async (name: string) => tapOn(await phone.waitForSelector(`::-p-aria([name="${name}"])`))
/**
 * Part of the text is enough here, and the innermost element that contains it is taken, so the
 * words need to be distinctive on the screen at hand.
 */
const tapWords = async (text: string) => tapOn(await phone.waitForSelector(`::-p-text(${text})`))
/**
 * textContent also holds what is scrolled away or hidden, so this proves that a text has arrived,
 * not that it can be seen. Tests that care about sight measure positions or wait with `visible`.
 */
const shows = (text: string) =>
  phone.waitForFunction(text => document.body.textContent.includes(text), {}, text)
/**
 * Keys go to whatever has the focus, which the tap gives to the field. What the field already
 * holds stays, and the text is added to it.
 */
const type = async (field: string, text: string) => {
  await tap(field)
  await phone.keyboard.type(text)
}
const openSession = async (name: Name, view: 'Chat' | 'Terminal') => {
  await phone.goto(`${address}?session=${idOf(name)}&view=${view.toLowerCase()}`)
  await shows(name)
  // Its name comes before all the rest.
  await phone.waitForSelector('[title="Related sessions"]')
}
/**
 * While there is no box, the optional chain gives undefined, which is not an empty string, so a
 * chat that is still loading does not count as emptied.
 */
const boxIsEmpty = () =>
  phone.waitForFunction(
    () => document.querySelector<HTMLTextAreaElement>('.chat-view textarea')?.value === '',
  )

/**
 * The steps in phone-way know the phone just through this object, which lets pairing and the first
 * test run on this browser. Each method looks up `phone` when it is called.
 */
const person: Phone = {
  tap,
  // With no `inside`, the selector begins with a space and searches the whole page. With one, it
  // searches below that element.
  tapWords: async (text, inside = '') => tapOn(await phone.waitForSelector(`${inside} ::-p-text(${text})`)),
  type,
  shows: async text => void (await shows(text)),
  hides: async text => {
    await phone.waitForFunction(text => !document.body.textContent.includes(text), {}, text)
  },
  // `hidden` is met when the element is gone as well as when it is there but can't be seen.
  // Otherwise, being in the document is enough.
  has: async (selector, isThere = true) => {
    await phone.waitForSelector(selector, { hidden: !isThere })
  },
  swipe: async (from, to) => {
    await phone.touchscreen.touchStart(...from)
    await phone.touchscreen.touchMove(...to)
    await phone.touchscreen.touchEnd()
  },
  back: async () => void (await phone.goBack()),
}

test('a person answers an agent, reads a file it names, and finds the way back', () =>
  answerAndFindBack(person))

test('a document that the line lost comes again, tells its title, has its links opened, and is stopped when it tells too much', async () => {
  await tapWords('Prices')
  await type('Message Claude', 'Read `flood.html`')
  await tap('Send')
  await shows('You said')
  await phone.setRequestInterception(true)
  let isLost = false
  const loseOnce = (request: HTTPRequest) => {
    // The phone's page itself stays where it is, so the first navigation seen here is that of the
    // frame with the document. It is aborted once, and all else must be continued, since an
    // intercepted request hangs until somebody decides on it.
    const loses = !isLost && request.isNavigationRequest()
    isLost ||= loses
    void (loses ? request.abort('connectionreset') : request.continue())
  }
  phone.on('request', loseOnce)
  await tapOn(await phone.waitForSelector('.chat-view code ::-p-text(flood.html)'))
  // The file calls itself "Packed" until it has rewritten itself on load. Waiting for "Water"
  // shows that the title after the rewriting is the one that gets told.
  await shows('Water')
  expect(isLost).toBe(true)
  // The listener goes before the interception does, as continue() throws for a request when
  // interception is off.
  phone.off('request', loseOnce)
  await phone.setRequestInterception(false)
  const frame = (await (await phone.waitForSelector('iframe'))!.contentFrame())!
  // Clicked from inside the frame. The address of the link then appears in the page around it,
  // which asks first, and Cancel keeps the phone where it is.
  await frame.$eval('a', link => link.click())
  await shows('docs.example')
  await tap('Cancel')
  // Starts an interval that posts 200 messages to the surrounding page at each tick and has no end
  // of its own, so just the page can stop it.
  await frame.$eval('button', button => button.click())
  await shows('This page was stopped')
  await tap('Show It Again')
  await phone.waitForSelector('iframe')
})

test('no screen keeps anybody out', async () => {
  // Problems are kept under the name of their screen, so that a failure tells where they are. The
  // list needs no tap, since each test starts on it.
  const found: Record<string, string[]> = { List: await hindrances(phone) }
  for (const name of ['Phone settings', 'Alerts', 'Board', 'Usage', 'More for Prices']) {
    // Back to the list each time, or the sheet or menu of the round before could lie over the next
    // button.
    await phone.goto(address)
    await tap(name)
    found[name] = await hindrances(phone)
  }
  for (const view of ['Chat', 'Terminal'] as const) {
    await openSession('Refunds', view)
    found[view] = await hindrances(phone)
  }
  // Screens without problems are left out, so the comparison with an empty list prints just those
  // that have some.
  expect(Object.entries(found).filter(([, problems]) => problems.length > 0)).toEqual([])
})

test('nothing lies beyond the edge of a small phone, or of one that is held sideways', async () => {
  // One pixel is allowed for fractional layout: in a window 360 wide, a right edge at 361 passes
  // and one at 361.5 does not. What sticks out is given by its label or text, so the failure names
  // it.
  const beyond = () =>
    phone.$$eval('button, a', all =>
      all
        .filter(one => one.getBoundingClientRect().right > innerWidth + 1)
        .map(one => one.ariaLabel ?? one.textContent),
    )
  const found: string[] = []
  for (const size of [
    { width: 360, height: 640 },
    { width: 844, height: 300 },
  ]) {
    await phone.setViewport({ ...UPRIGHT, ...size })
    await phone.goto(address)
    await tap('Board')
    await phone.waitForSelector('section[aria-label="Board"] ::-p-text(Refunds)')
    found.push(...(await beyond()))
    await openSession('Refunds', 'Terminal')
    await tap('Type')
    found.push(...(await beyond()))
  }
  await phone.setViewport(UPRIGHT)
  expect(found).toEqual([])
})

test('the prompt is in sight, however little the keyboard leaves of the terminal', async () => {
  await openSession('Server', 'Terminal')
  await tap('Type')
  // Letters that nobody could read are folded from the start.
  await phone.waitForSelector('.phone-fold-cursor')
  // Folding is on at this point, so this tap turns it off and the terminal's own cursor is
  // checked. The next tap on the same button turns it on again for the folded one.
  await tap('Wrap to screen')
  // The shell works out the 42, so the text that is awaited can't be found in the command itself,
  // which the terminal echoes while it is typed. Other commands here use the same trick.
  await type('Line for the terminal', 'clear; seq 90; echo "$((40 + 2)) is the last"')
  await tap('Send')
  await onScreen('Server', '42 is the last')
  // The lower window plays the keyboard that has come up. The cursor's row then has to end up
  // above the row of keys.
  await phone.setViewport({ ...UPRIGHT, height: 420 })
  await phone.waitForFunction(() => {
    const placeOf = (selector: string) => document.querySelector(selector)!.getBoundingClientRect()
    return placeOf('.xterm-cursor').top < placeOf('[aria-label="Keys"]').top
  })

  await tap('Wrap to screen')
  // Asks the browser what lies on top just inside the cursor's corner. A cursor that is covered or
  // scrolled out of the window fails this, though its element is still in the document.
  const cursorIsInSight = () =>
    phone.waitForFunction(() => {
      const cursor = document.querySelector('.phone-fold-cursor')!
      const { top, left } = cursor.getBoundingClientRect()
      return cursor.contains(document.elementFromPoint(left + 1, top + 5))
    })
  await cursorIsInSight()
  // Moves the folded text to its very top by script, so that "Scroll to the end" has a way to go
  // and the second check can't pass by standing still.
  await phone.$eval('div:has(> div > .phone-fold-cursor)', screen => screen.scrollTo(0, 0))
  await tap('Scroll to the end')
  await cursorIsInSight()
  // After 20 lines the cursor jumps up to row 3, column 1 and a question is written there, so the
  // prompt is not at the end of the text and following the last line would miss it. String.raw
  // leaves the backslash for printf to read.
  await type('Line for the terminal', String.raw`clear; seq 20; printf '\e[3;1HName %s: ' 42; read name`)
  await tap('Send')
  await shows('Name 42: ')
  await cursorIsInSight()
  // Answers the `read` that is still waiting. Without it, the next test's command would be taken
  // as the name.
  await tap('Enter')
  await tap('Wrap to screen')
  await phone.setViewport(UPRIGHT)
})

test('what somebody reads in a terminal stays there while more is printed, and when the line comes back', async () => {
  await openSession('Server', 'Terminal')
  await tap('Type')
  await phone.setViewport({ ...UPRIGHT, height: 420 })
  // Gives the first row whose top is not above that of the terminal's frame. A row cut off by the
  // upper edge is passed over, so the same answer twice means that the text has not moved by a
  // row.
  const firstInSight = (rows: string) =>
    phone.$$eval(rows, all => {
      const { top } = document.querySelector('.xterm')!.closest('[class*="frame"]')!.getBoundingClientRect()
      return all.find(row => row.getBoundingClientRect().top >= top)!.textContent!.trim()
    })
  const reads = async (rows: string, word: string) => {
    // Prints the word with 1 to 99, then rests a second, in which the test pages up. The nine
    // lines and the closing one after that are the output which must not move the reader.
    const command = `clear; seq -f '${word} %g' 99; sleep 1; seq 9; echo "$((40 + 2)) ${word}"`
    await type('Line for the terminal', command)
    await tap('Send')
    await shows(`${word} 99`)
    await tap('Page up')
    const read = await firstInSight(rows)
    expect(read).toContain(word)
    // Waits on the computer's page for the last line, so the phone is left untouched while the
    // output arrives.
    await onScreen('Server', `42 ${word}`)
    expect(await firstInSight(rows)).toBe(read)
    await phone.evaluate(async () => {
      const keys = document.querySelector('[aria-label="Keys"]')!
      await new Promise<void>(resolve => {
        // Plays a line that has come back: the event makes the page connect again, and the keys
        // tell by aria-disabled when it is live. The observer has to be in place before the event,
        // or a quick change could go by unseen.
        const noteLive = () => keys.getAttribute('aria-disabled') === 'false' && resolve()
        new MutationObserver(noteLive).observe(keys, { attributes: true })
        dispatchEvent(new Event('online'))
      })
      // A jump may come with a later drawing, so ten frames are let through before the row is read
      // again.
      for (let frame = 0; frame < 10; frame++) await new Promise(requestAnimationFrame)
    })
    expect(await firstInSight(rows)).toBe(read)
    await tap('Scroll to the end')
    await shows(`42 ${word}`)
  }
  await tap('Zoom in')
  await tap('Zoom in')
  await tap('Zoom in')
  await reads('.xterm-rows > div', 'large')
  // Undoes the zooming before folding is turned on, so the second round reads rows that are
  // wrapped instead of enlarged.
  await tap('Fit width')
  await tap('Wrap to screen')
  await reads('[class*="fold"] > div', 'wrapped')
  await tap('Wrap to screen')
  await phone.setViewport(UPRIGHT)
})

test('a terminal larger than the phone shows its question, not where its cursor is hidden', async () => {
  await openSession('Server', 'Terminal')
  await tap('Type')
  await tap('Zoom in')
  await tap('Zoom in')
  // Hides the cursor, asks at the upper left and then puts the cursor in row 1, column 70. A view
  // that followed the cursor would be pushed to the right, and the question would lie off the left
  // edge. Once answered, the command shows the cursor again.
  const ask = String.raw`clear; sleep 0.3; printf '\e[?25lAllow %s?\e[1;70H' it; read; printf '\e[?25h'`
  await type('Line for the terminal', ask)
  await tap('Send')
  await shows('Allow it?')
  const left = await phone.evaluate(async () => {
    for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
    return document.querySelector('.xterm-screen')!.getBoundingClientRect().left
  })
  // A negative left edge would mean that the view has moved sideways, away from the start of the
  // question.
  expect(left).toBeGreaterThanOrEqual(0)
  await tap('Enter')
  await tap('Fit width')
})

test('a message goes with a picture, and a file that can not go says why', async () => {
  const picture = join(home, 'receipt.png')
  const pixel =
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
  writeFileSync(picture, Buffer.from(pixel, 'base64'))
  await openSession('Refunds', 'Chat')
  await phone.waitForSelector('.chat-view textarea')
  const film = join(home, 'film.mov')
  writeFileSync(film, '')
  // Stretches the empty file to 33 * 1024 * 1024 = 34,603,008 bytes without writing them one by
  // one. That is above the 32 MB which the phone names as its limit.
  truncateSync(film, 33 * 1024 * 1024)
  for (const file of [film, picture]) {
    // The wait has to begin before the tap, as the chooser opens during it. Awaiting it at once
    // would block for good, because the tap would never come.
    const chooser = phone.waitForFileChooser()
    await tap('Attach files')
    await (await chooser).accept([file])
  }
  await shows('Files are limited to 32 MB.')
  await tap('Remove film.mov')
  await type('Message Claude', 'What is this?')
  // A tap on a disabled button does nothing, and typing alone need not enable it while a file is
  // still being prepared.
  await phone.waitForSelector('button[aria-label="Send"]:enabled')
  await tap('Send')
  await shows('You said:')
  // The s flag lets the dot match line breaks too, since a long path may be wrapped over several
  // rows of the terminal.
  expect(await screenOf('Refunds')).toMatch(/orvane-chat.+\.png/s)
  await phone.waitForSelector('.chat-view [title="Open image"] img')
  // The next page doesn't have it, and the line loses it on its way.
  let isLost = false
  await phone.setRequestInterception(true)
  phone.on('request', request => {
    const isFirst = !isLost && /\/(attachment|image)\?/.test(request.url())
    if (isFirst) isLost = true
    void (isFirst ? request.abort('connectionreset') : request.continue())
  })
  await phone.reload()
  await phone.waitForSelector('.chat-view [title="Open image"] img')
  expect(isLost).toBe(true)
  // Interception and its listener belong to this page and would go on in the next test. A new page
  // starts without them.
  await phone.close()
  phone = await openPhone()
})

/** The Mac gets each of these requests, and its first answer is lost. */
async function loseAnswers(part: string): Promise<() => number> {
  let lost = 0
  await phone.setRequestInterception(true)
  // Bodies that have been seen. The first request with a given body is delivered and then broken
  // off; a repeat with the same body goes through, so the server really gets it twice and has to
  // notice that.
  const known = new Set<string>()
  const hear = async (request: HTTPRequest) => {
    const body = request.postData() ?? ''
    if (!request.url().includes(part) || request.method() !== 'POST' || known.has(body)) {
      return request.continue()
    }
    known.add(body)
    // The request below is made by the test process, which has none of the browser's cookies. They
    // are copied over so that the server takes it for the paired phone.
    const cookies = await browser.cookies()
    const cookie = cookies.map(({ name, value }) => `${name}=${value}`).join('; ')
    await fetch(request.url(), { method: 'POST', body, headers: { cookie } })
    // Counted once the server has answered, so by then the message has been handled and just its
    // answer is lost to the phone.
    lost++
    await request.abort('connectionreset')
  }
  phone.on('request', hear)
  // A function and not a number, as the counting goes on after this has returned.
  return () => lost
}

test('whatever is lost on its way, a message is typed once', async () => {
  await openSession('Refunds', 'Chat')
  await phone.waitForSelector('.chat-view textarea')
  const lost = await loseAnswers('/send')
  await type('Message Claude', 'Only once')
  await tap('Send')
  await shows('You said: Only once')
  await boxIsEmpty()
  await app.until(() => lost() === 1, 'an answer that got lost')
  // Had the repeat been typed as well, the agent would have answered twice and this would be 2.
  expect(await countOnScreen('Refunds', 'You said: Only once')).toBe(1)
  await phone.close()
  phone = await openPhone()
  await openSession('Refunds', 'Chat')

  // The phone ends the page while the message is on its way.
  await phone.setOfflineMode(true)
  await type('Message Claude', 'From a tunnel')
  await tap('Send')
  await boxIsEmpty()
  await phone.close()
  // This page opens at the list and nobody goes to the chat, yet the message has to arrive: the
  // emptied box meant that the phone had kept it.
  phone = await openPhone()
  await onScreen('Refunds', 'You said: From a tunnel')
  expect(await countOnScreen('Refunds', 'You said: From a tunnel')).toBe(1)
})

test('a part of the page that the line kept comes once the line is back', async () => {
  await phone.setRequestInterception(true)
  let isKept = false
  phone.on('request', request => {
    // The first request for this part is neither continued nor aborted, so it hangs as on a dead
    // line and the page gets no error to act on. A later one for the same part goes through.
    const keeps = !isKept && request.url().includes('/phone-terminal-')
    if (keeps) isKept = true
    // What was under way before is heard of twice.
    else if (!request.isInterceptResolutionHandled()) void request.continue()
  })
  await tapWords('Server')
  await app.until(() => isKept, 'the request for the terminal')
  // No connection has changed, so this event is the sole sign the page gets that it should ask
  // again. "Type" can be tapped once the part has come.
  await phone.evaluate(() => dispatchEvent(new Event('online')))
  await tap('Type')
  await phone.close()
  phone = await openPhone()
})

test('a terminal takes keys, lines and passwords, also when the line breaks', async () => {
  await openSession('Server', 'Terminal')
  await tap('Type')
  await shows('at-prompt>')
  await type('Line for the terminal', 'echo sum $((40 + 2))')
  await tap('Send')
  await onScreen('Server', 'sum 42')
  await tap('Up')
  await onScreen('Server', 'at-prompt> echo sum $((40 + 2))')
  // Clears the line that Up brought back, so that the next command starts at an empty prompt.
  await tap('Control C')

  // `read -s` turns off the echo, upon which the phone swaps its field for one for passwords and
  // focuses it. The test then types without a tap. The brackets show that the words arrived whole,
  // space included.
  await type('Line for the terminal', 'read -sp "Passwort: " word; echo "[$word]"')
  await tap('Send')
  await phone.waitForSelector('[aria-label="Password or PIN"]:focus')
  await phone.keyboard.type('tidal wave')
  await tap('Send')
  await onScreen('Server', '[tidal wave]')
  // Lines that are being typed outlast a reload, as the steps below check. A password must not be
  // kept that way, so all of localStorage is searched for it.
  const kept = await phone.evaluate(() => JSON.stringify(Object.entries(localStorage)))
  expect(kept).not.toContain('tidal')

  await phone.waitForSelector('[aria-label="Line for the terminal"]')
  await phone.setOfflineMode(true)
  await type('Line for the terminal', 'echo still $((1 + 1))')
  // Without a line the reload may fail, and that is part of the play. What counts is that the page
  // is gone before the command was sent.
  await phone.reload().catch(() => {})
  await phone.setOfflineMode(false)
  await openSession('Server', 'Terminal')
  await tap('Type')
  await phone.waitForFunction(
    () =>
      document.querySelector<HTMLInputElement>('[aria-label="Line for the terminal"]')?.value ===
      'echo still $((1 + 1))',
  )
  await tap('Send')
  await onScreen('Server', 'still 2')
})

test('a memo is written on both sides', async () => {
  // Read through the computer's page, so it tells what has been saved there, not what the phone
  // shows.
  const memo = () =>
    page.evaluate(
      async id =>
        (await api.getWorkspaces()).flatMap(({ sessions }) => sessions).find(one => one.id === id)?.memo,
      idOf('Notes'),
    )
  await openSession('Notes', 'Terminal')
  await tap('Memo')
  await type('Memo page 1', 'Call Mina')
  await app.until(async () => (await memo()) === 'Call Mina', 'the memo on the computer')
  await phone.setOfflineMode(true)
  // The field still has the focus, so this goes on where the text ended. The sheet is closed
  // before the line returns, so what was written offline has to be sent without it.
  await phone.keyboard.type(' and Jisoo')
  await tap('Close memo')
  await phone.waitForSelector('[aria-label="Memo — Notes"]', { hidden: true })
  await phone.setOfflineMode(false)
  await app.until(async () => (await memo()) === 'Call Mina and Jisoo', 'what was written offline')

  await tap('Memo, 1 page')
  await phone.waitForSelector('[aria-label="Memo — Notes"]')
  // Going back closes just the memo. If it left the session instead, the address checked below
  // would no longer hold its id.
  await phone.evaluate(() => history.back())
  await phone.waitForSelector('[aria-label="Memo — Notes"]', { hidden: true })
  await shows('Notes')
  expect(phone.url()).toContain(idOf('Notes'))
})

test('whatever the keyboard leaves of the window, what is typed and what it is about stay in sight', async () => {
  const open = async (size: { width: number; height: number }, left: number) => {
    await phone.setViewport({ ...UPRIGHT, ...size })
    // As on an iPhone, whose window keeps its size.
    await phone.evaluate(left => {
      // The window's size stays while the visible part shrinks to `left`, as when a keyboard lies
      // over the page. The getter hides the built-in one for this document alone, so it is set
      // anew after each visit, and `configurable` allows a second call within the same one.
      Object.defineProperty(visualViewport, 'height', { configurable: true, get: () => left })
      visualViewport!.dispatchEvent(new Event('resize'))
    }, left)
  }
  // Both edges must lie within the upper `left` pixels, the part that the keyboard leaves free,
  // with one pixel allowed for rounding.
  const isInSight = (selector: string, left: number) =>
    phone.waitForFunction(
      (selector, left) => {
        const { top, bottom } = document.querySelector(selector)!.getBoundingClientRect()
        return top >= 0 && bottom <= left + 1
      },
      {},
      selector,
      left,
    )
  const rows = await phone.$$eval('[data-session-list] [title^="More for"]', all =>
    all.map(one => (one as HTMLElement).title),
  )
  // The last row is the lowest one, and so the likeliest to end up under the keyboard when its
  // name is edited.
  await tap(rows.at(-1)!)
  await tapWords('Rename')
  await phone.waitForSelector('[aria-label="Session name"]:focus')
  await open({ width: 390, height: 600 }, 330)
  await isInSight('[aria-label="Session name"]', 330)

  await openSession('Refunds', 'Chat')
  await tap('Memo')
  await tap('New page')
  const memo = '[aria-label^="Memo page"]'
  await phone.waitForSelector(`${memo}:focus`)
  await open({ width: 390, height: 844 }, 508)
  // Puts in 40 lines at once, without key presses, which is more than fits in what is left after
  // the phone is turned.
  await phone.keyboard.sendCharacter('One more line.\n'.repeat(40))
  await open({ width: 844, height: 390 }, 182)
  await phone.waitForFunction(
    memo => {
      // The field has to be lower than the 182 pixels that are free, and scrolled to within 5
      // pixels of its end, where the writing goes on.
      const { scrollTop, clientHeight, scrollHeight } = document.querySelector(memo)!
      return clientHeight < 182 && scrollTop + clientHeight > scrollHeight - 5
    },
    {},
    memo,
  )

  await openSession('Server', 'Terminal')
  await tap('Type')
  await tap('Line for the terminal')
  await open({ width: 844, height: 390 }, 182)
  await isInSight('[aria-label="Line for the terminal"]', 182)
  await isInSight('.xterm-cursor', 182)
  await phone.setOfflineMode(true)
  await phone.waitForSelector('main p[role="status"]::-p-text(Reconnecting…)', { visible: true })
  await phone.setOfflineMode(false)

  await phone.evaluate(() => (document.activeElement as HTMLElement).blur())
  await tap('More for Server')
  await tapWords('Rename')
  await phone.waitForSelector('[data-tight] [aria-label="Session name"]:focus')
  // There, buttons take no focus, and the field loses it before the press is over.
  await phone.evaluate(() =>
    addEventListener('mousedown', event => {
      // Keeps the browser from moving the focus to the button. The name must be saved all the
      // same, so losing the focus may not close the field ahead of the click.
      event.preventDefault()
      ;(document.activeElement as HTMLElement).blur()
    }),
  )
  await tap('Save name')
  await phone.waitForSelector('[aria-label="Session name"]', { hidden: true })
  await phone.close()
  phone = await openPhone()
})

test('a word from another session waits while the keyboard leaves no room for it, and leads there', async () => {
  await openSession('Server', 'Terminal')
  await tap('Type')
  await tap('Line for the terminal')
  await phone.setViewport({ ...UPRIGHT, width: 667, height: 182 })
  await phone.waitForSelector('[data-tight]')
  // Typed from the computer into a session that is not open on the phone. The first word makes
  // that agent ask a question, which is the word that has to wait.
  await page.evaluate(id => api.writeTerminal(id, 'Migrate the prices\r'), idOf('Prices'))
  await phone.waitForSelector('[aria-label="1 waiting"]')
  // With so little room just the count may show. The droplet is looked for after the count has
  // come, so its absence is not a matter of being early.
  expect(await phone.$('[data-droplet]')).toBeNull()
  await phone.evaluate(() => (document.activeElement as HTMLElement).blur())
  await phone.setViewport({ ...UPRIGHT, width: 667, height: 375 })
  await tapWords('needs you')
  await phone.waitForSelector('[aria-label="The agent\'s question"]')
  await sleep(UNREAD_MS)
  await tapWords('Yes')
  await shows('Migrated, see')
  await phone.setViewport(UPRIGHT)
})

test('sessions are renamed, pinned and ended', async () => {
  const names = () =>
    page.evaluate(async () =>
      (await api.getWorkspaces()).flatMap(({ sessions }) =>
        sessions.map(({ name, isPinned }) => (isPinned ? `${name}, pinned` : name)),
      ),
    )
  await tap('More for Checkout')
  await tapWords('Rename')
  await phone.waitForSelector('[aria-label="Session name"]:focus')
  // Nothing is erased first, and the row is then looked up as exactly "More for Basket", so the
  // old name has to be selected when the field opens.
  await phone.keyboard.type('Basket')
  await tap('Save name')
  await tap('More for Basket')
  await tapWords('Pin to Top')
  await app.until(async () => (await names()).includes('Basket, pinned'), 'the new name')
  await tap('More for Basket')
  await tapWords('End session')
  await shows('End Basket?')
  await tap('End')
  await app.until(async () => !(await names()).some(name => name.startsWith('Basket')), 'the end')
  await phone.waitForFunction(() => !document.body.textContent.includes('Basket'))

  // A session opened from the board is ended from the list. Going back then has to lead to the
  // board and not to the session that no longer exists.
  await tapWords('Board')
  await tapOn(await phone.waitForSelector('section[aria-label="Board"] ::-p-text(Notes)'))
  await tap('Sessions')
  await tap('More for Notes')
  await tapWords('End session')
  await tap('End')
  await phone.waitForFunction(() => !document.body.textContent.includes('Notes'))
  await phone.goBack()
  await phone.waitForSelector('section[aria-label="Board"]')
})

/** As the push service would. Answers what shows the alert, once it has done so. */
async function deliverAlert(payload: object): Promise<WebWorker> {
  const client = await phone.createCDPSession()
  const registered = new Promise<string>(resolve => {
    // Set up before ServiceWorker.enable, as enabling is what makes the browser report the
    // registrations it already has. The id is needed to deliver the push.
    client.on('ServiceWorker.workerRegistrationUpdated', ({ registrations }) => {
      if (registrations[0]) resolve(registrations[0].registrationId)
    })
  })
  await client.send('ServiceWorker.enable')
  const registrationId = await registered
  await client.send('ServiceWorker.startWorker', { scopeURL: address })
  const target = await browser.waitForTarget(one => one.type() === 'service_worker')
  const worker = (await target.worker())!
  // Whoever asks the browser for an alert that is only just being shown makes it forget that one.
  await worker.evaluate(() => {
    const { registration } = self as unknown as AlertScope
    const show = registration.showNotification.bind(registration)
    // Wraps showNotification so that a promise settles once the alert is really up. It must be in
    // place before the push is delivered, and the original is bound because it fails when called
    // without its registration.
    self.alertShown = new Promise(resolve => {
      registration.showNotification = async (...alert) => resolve(await show(...alert))
    })
  })
  const origin = new URL(address).origin
  await client.send('ServiceWorker.deliverPushMessage', {
    origin,
    registrationId,
    data: JSON.stringify(payload),
  })
  await worker.evaluate(() => self.alertShown)
  return worker
}

test('the phone’s own Back closes a menu or a search and stays where that was opened', async () => {
  await openSession('Server', 'Terminal')
  await phone.evaluate(() => {
    const Watcher = CloseWatcher
    // A script can't press the phone's own Back, so each watcher made from now on also listens for
    // an event that stands in for it. It replaces the class after the visit, which would undo it,
    // and before a menu opens and makes its watcher.
    globalThis.CloseWatcher = class extends Watcher {
      constructor() {
        super()
        addEventListener('phone-back', () => this.requestClose(), { once: true })
      }
    }
  })
  await tap('Sessions')
  await tap('More for Server')
  await phone.waitForSelector('[role="menu"]')
  const back = () => phone.evaluate(() => dispatchEvent(new Event('phone-back')))
  await back()
  await phone.waitForSelector('[role="menu"]', { hidden: true })
  await tap('Search sessions')
  await phone.waitForSelector('input[aria-label="Search sessions"]')
  await back()
  await phone.waitForSelector('input[aria-label="Search sessions"]', { hidden: true })
  await phone.waitForSelector('[data-session-list]')
})

test('a double tap opens a sheet, and only a tap of its own beside it closes it', async () => {
  await openSession('Prices', 'Terminal')
  const related = await phone.waitForSelector('::-p-aria([name="Related sessions"])')
  const { x, y, width } = (await related!.boundingBox())!
  // Touches fixed coordinates instead of an element. Once the sheet is open, the same spot lies
  // beside it, which makes the second tap of a double one a tap outside.
  const tapThere = () => phone.touchscreen.tap(x + width / 2, y + 5)
  // Once it has been read, it comes before the second tap.
  await tapThere()
  await tap('Close related sessions')
  await tapThere()
  await tapThere()
  await phone.waitForSelector('::-p-aria([name="Close related sessions"])')
  // Half a second sets the next tap apart from the double one, so this time it counts as its own
  // and closes the sheet.
  await new Promise(resolve => setTimeout(resolve, 500))
  await tapThere()
  await phone.waitForFunction(() => !document.querySelector('dialog[open]'))
})

test('an alert leads into its session, or says that this has ended', async () => {
  await shows('All sessions')
  const open = async (sessionId: string) => {
    const url = `/?session=${sessionId}&view=chat`
    const payload = { title: 'Prices needs you', body: 'Run it?', url }
    const worker = await deliverAlert({ ...payload, tag: 'orvane-test' })
    return worker.evaluate(async () => {
      const { registration, NotificationEvent } = self as unknown as AlertScope
      // Both alerts carry the same tag, and a newer one replaces an older one with its tag, so the
      // first in the list is the one just delivered.
      const [notification] = await registration.getNotifications()
      // A test has no system alert to press, so the worker gets the click event by hand, with the
      // alert attached as the browser would do it.
      self.dispatchEvent(new NotificationEvent('notificationclick', { notification } as EventInit))
      return notification?.title
    })
  }
  expect(await open(idOf('Prices'))).toBe('Prices needs you')
  await phone.waitForFunction(id => location.search.includes(id), {}, idOf('Prices'))
  await phone.waitForSelector('.chat-view')
  // No session has this id, as if it had ended between the alert and the tap.
  await open('closed-meanwhile')
  await shows('This session has ended.')
})

test('who comes back to a chat finds the line that was read and what was open, also in a long answer and in a tunnel', async () => {
  const answers = '[data-turn-group] [data-turn-role="assistant"]'
  // Measures the latest answer that holds the long text. Its top lies above the window, and is
  // negative, once somebody has read into it.
  const top = () =>
    phone.$$eval(answers, all => {
      const long = all.findLast(({ textContent }) => textContent.includes('One more line.'))
      return Math.round(long!.getBoundingClientRect().top)
    })
  await openSession('Refunds', 'Chat')
  await tap('Message Claude')
  await phone.keyboard.sendCharacter('One more line.\n\n'.repeat(60))
  await tap('Send')
  await shows('You said: One more line.')
  // Opens a part that was folded. "Show less" is looked for after coming back, which tells that it
  // is still open.
  await tapWords('… +')
  await tap('Jump to the latest message')
  // The first round leaves the long answer as the last one. The second puts five short ones after
  // it, so the place has to be found again further up as well.
  for (const isLast of [true, false]) {
    for (const text of isLast ? [] : ['One', 'Two', 'Three', 'Four', 'Five']) {
      await type('Message Claude', text)
      await tap('Send')
      await shows(`You said: ${text}`)
    }
    await eventually(async () => {
      // While the answer is still drawn, its end is followed.
      await phone.$eval('[data-turn-group]', group => group.parentElement!.parentElement!.scrollBy(0, -1000))
      await phone.waitForSelector('[aria-label="Jump to the latest message"]', { timeout: 1000 })
      expect(await top()).toBeLessThan(0)
    })
    const read = await top()
    await tap('Sessions')
    await tapWords('Prices')
    await phone.waitForFunction(id => location.search.includes(id), {}, idOf('Prices'))
    await phone.waitForSelector('[aria-label="Message Claude"]')
    // Offline before going back, so the chat, the place and what was open have to come from what
    // the phone has kept.
    await phone.setOfflineMode(true)
    await phone.goBack()
    await phone.waitForSelector(answers)
    // Up to 3 pixels of difference are allowed, and the check is repeated, as the chat is still
    // being laid out when its first answer appears.
    await eventually(async () => expect(Math.abs((await top()) - read)).toBeLessThan(3))
    await shows('Show less')
    await phone.setOfflineMode(false)
  }
})

test('a question waits below what somebody looks for, and opens at a tap', async () => {
  await openSession('Refunds', 'Chat')
  await tap('Find in this chat')
  await phone.waitForSelector('search input:focus')
  await type('Message Claude', 'Migrate once more')
  await tap('Send')
  const answer = '[aria-label="The agent\'s question"] ::-p-text(Yes)'
  await phone.waitForSelector('[aria-label="Show the question"]')
  // While somebody searches, the question is held behind a button, and its answers are not in the
  // document at all.
  expect(await phone.$(answer)).toBeNull()
  await sleep(UNREAD_MS)
  await tap('Show the question')
  await phone.waitForSelector(answer)
  // Searching again puts the open question away once more, and closing the search brings it back
  // without another tap on its button.
  await tap('Find in this chat')
  await phone.waitForSelector('[aria-label="Show the question"]')
  await tap('Close find')
  await (await phone.waitForSelector(answer))!.tap()
  await shows('Migrated, see')
})

test('an option that was chosen by its number says what it is before it is confirmed', async () => {
  await openSession('Refunds', 'Chat')
  await type('Message Claude', 'Migrate once more')
  await tap('Send')
  // The one before it named the same command.
  await phone.waitForSelector('[aria-label="The agent\'s question"] ::-p-text(Yes)')
  await sleep(UNREAD_MS)
  // While a question is open, a bare number picks an option instead of going out as a message, and
  // nothing runs until Confirm is tapped.
  await type('Message Claude', '1')
  await tap('Send')
  await shows('Option 1 picked')
  // `visible` matters here: the words of the option have to be seen beside its number, not merely
  // be in the document.
  await phone.waitForSelector('[aria-label="The agent\'s question"] [role="status"] span::-p-text(— Yes)', {
    visible: true,
  })
  await tap('Confirm')
  await shows('Migrated, see')
})
