/*
 * Plays a person on a phone whose connection breaks at chosen moments, and counts what arrives at
 * the other end. Three pages in one browser, one on a chat and two on terminals, reach the
 * application through `line`. What came through is read from files in `home`: the agents' script
 * appends to `heard` and `answered`, typed shell lines to `lines`. The tests share these pages and
 * run in order, so one that changes the line, a field or the open session has to put it back.
 * `app` is replaced whenever a plan kills it.
 */
import { randomBytes } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import puppeteer, { type Browser, type HTTPRequest, type Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findBrowser } from '../src/platform/browser-location'
import { freePort, type TestApplication } from './application'
import { homeForPhones, onScreen, startAgents } from './phone-way'
import { idOf, type Name } from './release-sessions'
import { ShakyLine } from './shaky-line'
import { removeHome } from './test-home'

/**
 * A phone on a line that breaks. Whatever was sent arrives once or stands where it was written, and no key answers a question
 * that the phone didn't show.
 */

/** Writes down what it hears. After "Watch" it asks whatever the test wants it to, also when it was started anew. */
const SCRIPT = `import { appendFileSync, existsSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
const question = async () => {
  for (;; await sleep(20)) {
    const name = readdirSync('.').find(name => name.startsWith('question-'))
    if (name) return name
  }
}
export default async agent => {
  const isWatching = 'watches-' + agent.files.conversationId()
  while (!existsSync(isWatching)) {
    const text = await agent.message()
    appendFileSync('heard', text + '\\n')
    if (text === 'Watch') writeFileSync(isWatching, '')
    else if (!text.startsWith('Slowly') || (await agent.work(1500))) agent.answer('You said: ' + text)
  }
  for (;;) {
    const next = question()
    await agent.work(next)
    const name = await next
    const choice = await agent.choose('permission', { command: 'danger ' + name.slice(9) + ';' })
    appendFileSync('answered', name + ' ' + choice + '\\n')
    rmSync(name)
  }
}`

/** What happens to the line, and when the person acts, in milliseconds from the beginning. */
interface Plan {
  /**
   * These are names of methods of `ShakyLine`; `play` calls the one that is given here.
   */
  breaks: 'mute' | 'hold' | 'cut'
  at: number
  /**
   * Has to lie after `at`, since `play` sleeps for the difference.
   */
  restoredAt: number
  actsAt: number
  asksAt: number
  /** Orvane is killed then, and started anew. */
  killedAt?: number
}

/**
 * In the first plan the question is asked at 300 and Enter pressed at 600, while the line has been
 * held since 0 and comes back at 1500. The key is thus under way to a question that the phone
 * can't have shown.
 */
const PLANS: Plan[] = [
  { breaks: 'hold', at: 0, restoredAt: 1500, actsAt: 600, asksAt: 300 },
  { breaks: 'hold', at: 0, restoredAt: 4500, actsAt: 600, asksAt: 300 },
  { breaks: 'cut', at: 100, restoredAt: 1500, actsAt: 80, asksAt: 600 },
  // The message is with the agent by then, and the phone doesn't know.
  { breaks: 'mute', at: 0, restoredAt: 4500, actsAt: 200, asksAt: 900, killedAt: 4000 },
  { breaks: 'cut', at: 300, restoredAt: 1000, actsAt: 0, asksAt: 300, killedAt: 500 },
]

/** So many random ones take the place of these, for whoever changes how phones send. */
const RANDOM_ROUNDS = Number(process.env['ORVANE_TEST_LINE_ROUNDS'] ?? 0)

/**
 * Kills the application in the rounds with index 5, 15, 25 and so on; in the others `false` is
 * spread, which adds nothing. The line is back 100 milliseconds after the break at the earliest.
 */
function randomPlan(_: unknown, index: number): Plan {
  // Rounds, so both ends can come up: `upTo(2)` gives 0, 1 or 2, and 1 as often as the other two
  // together.
  const upTo = (most: number) => Math.round(Math.random() * most)
  const at = upTo(1000)
  return {
    breaks: (['mute', 'hold', 'cut'] as const)[upTo(2)]!,
    at,
    restoredAt: at + 100 + upTo(Math.random() < 0.3 ? 8000 : 2500),
    actsAt: upTo(2500),
    asksAt: upTo(2500),
    ...(index % 10 === 5 && { killedAt: at + upTo(3000) }),
  }
}

let home: string
/**
 * Kept for `play`, which starts the application anew after a kill.
 */
let start: () => Promise<TestApplication>
/**
 * Read this where it is needed and don't keep it across a round, as a kill puts another one in its
 * place.
 */
let app: TestApplication
let browser: Browser
let line: ShakyLine
let phones: Record<'chat' | 'keys' | 'lines', Page>

beforeAll(async () => {
  const made = await homeForPhones(SCRIPT)
  ;({ home, start } = made)
  app = await start()
  await startAgents(app)
  // `line` leads to this one port for the whole run, so an application that is started anew has to
  // listen there again.
  line = await ShakyLine.open(await freePort(), made.port, 20)
  // Chrome doesn't start as root with its sandbox on. On Windows there is no `getuid`, hence the
  // optional call.
  const args = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  browser = await puppeteer.launch({ executablePath: findBrowser()!, args })
  // One pairing is enough: pages of one browser share cookies and storage. It has to come first
  // for that reason.
  phones = { chat: await pairedPhone(), keys: await openPhone(), lines: await openPhone() }
  await show('chat', 'Prices')
  await show('keys', 'Refunds')
  await show('lines', 'Server')
}, 120_000)

afterAll(async () => {
  line.end()
  await browser.close()
  await app.dispose()
  removeHome(home)
})

async function openPhone(): Promise<Page> {
  const phone = await browser.newPage()
  await phone.setViewport({ width: 390, height: 844, hasTouch: true, isMobile: true })
  // Each is in front on a phone of its own.
  await (await phone.createCDPSession()).send('Emulation.setFocusEmulationEnabled', { enabled: true })
  return phone
}

/**
 * A function, because `line` has no value before `beforeAll` has run.
 */
const address = () => `http://127.0.0.1:${line.port}/`

async function pairedPhone(): Promise<Page> {
  const phone = await openPhone()
  await phone.goto(address())
  // The code is asked for in the application's own window, as it would be read off the Mac, and
  // typed into the phone.
  const { pairing } = await (await app.page()).evaluate(() => api.startPhonePairing('drive'))
  await (await phone.waitForSelector('::-p-aria([name="Code"])'))!.type(pairing!.code)
  await (await phone.waitForSelector('::-p-aria([name="Pair"])'))!.click()
  await phone.waitForSelector('::-p-text(All sessions)')
  return phone
}

const LINE = '[aria-label="Line for the terminal"]'
const MESSAGE = '.chat-view textarea'

async function show(view: keyof typeof phones, name: Name): Promise<void> {
  const phone = phones[view]
  // Loads the page anew, so whatever it held in memory alone is gone afterwards.
  await phone.goto(`${address()}?session=${idOf(name)}&view=${view === 'chat' ? 'chat' : 'terminal'}`)
  if (view === 'chat') await phone.waitForSelector(MESSAGE)
  else {
    await (await phone.waitForSelector('::-p-aria([name="Type"])'))!.click()
    // The button beside the field is enabled once the terminal takes lines, so the caller can type
    // at once.
    await phone.waitForSelector(`${LINE} + button:enabled`)
  }
}

/** Writes into a field and sends that, as far as the page lets the person. */
async function send(phone: Page, field: string, text: string, button: string): Promise<void> {
  await phone.focus(field)
  await phone.keyboard.type(text)
  // A click from within the page does nothing on a disabled button. The text then stays in its
  // field, which `play` counts as back.
  await phone.$eval(button, element => (element as HTMLButtonElement).click())
}

const textIn = (phone: Page, field: string) =>
  phone.$eval(field, element => (element as HTMLInputElement).value)

async function empty(phone: Page, field: string): Promise<void> {
  await phone.focus(field)
  // Selecting and deleting with a real key fires the input events that the page listens for;
  // setting the value from here would not.
  await phone.$eval(field, element => (element as HTMLInputElement).select())
  await phone.keyboard.press('Backspace')
}

/** Presses a key in the terminal. Answers whether the phone showed the question. */
const press = (key: 'Enter' | 'Down', question: string) =>
  phones.keys.evaluate(
    async (key, question) => {
      const isShown = () => document.querySelector('.xterm-rows')!.textContent.includes(question)
      const wasShown = isShown()
      document.querySelector<HTMLElement>(`[aria-label="Keys"] [aria-label="${key}"]`)!.click()
      // What the emulator has is drawn with the next frame.
      await new Promise(resolve => requestAnimationFrame(() => requestAnimationFrame(resolve)))
      // Counts as seen when the question stood there before the key or was drawn right after it,
      // since it may arrive between the two looks.
      return wasShown || isShown()
    },
    key,
    question,
  )

const linesIn = (file: string) => {
  const path = join(home, file)
  // As long as nothing was written there is no file, which means no lines. The empty string after
  // the last line break does no harm, because callers look for whole words.
  return existsSync(path) ? readFileSync(path, 'utf8').split('\n') : []
}
/**
 * Compares whole lines, so `message 1` isn't found in `message 10`. `answerTo` has a space after
 * the number for the same reason.
 */
const count = (file: string, text: string) => linesIn(file).filter(line => line === text).length
/** What was chosen; undefined as long as nothing was. */
const answerTo = (number: number) =>
  linesIn('answered')
    .find(line => line.startsWith(`question-${number} `))
    ?.split(' ')[1]

/** Neither the chat nor the terminal has something on its way. */
async function settled(): Promise<void> {
  // Looks into the phone's own storage, where an entry in the outbox or a value marked as sending
  // means that an answer is still due.
  const isCalm = () =>
    phones.chat.evaluate(
      () =>
        !Object.entries(localStorage).some(
          ([key, value]) => key.startsWith('phone-outbox:') || value.includes('"sending"'),
        ),
    )
  await app.until(isCalm, 'the answers for the phone')
}

async function unsent(): Promise<string[]> {
  const page = await app.page()
  return page.evaluate(async id => {
    const { unsent } = (await api.getConversation(id))!
    // Discards what it reports, so asking a second time finds nothing, and a message of this round
    // isn't taken for one of the next.
    for (const { id: message } of unsent) await api.discardQueuedChat(id, message)
    return unsent.map(({ text }) => text)
  }, idOf('Prices'))
}

/**
 * Runs three timelines from one beginning: the line breaks and comes back, the question is asked,
 * the person acts. Then it waits until nothing is under way and checks that message and shell line
 * arrived once or stand where they can be sent again. Last it answers the question itself, so that
 * the agent is free for the next round. `number` must be new in each round, because the files in
 * `home` are kept.
 */
async function play(plan: Plan, number: number): Promise<string> {
  const [message, word, question] = [`message ${number}`, `line-${number}`, `danger ${number};`]
  let isSeen = false
  const act = async () => {
    // Begun before the sends and awaited after them, so key, message and line set out together
    // into the same state of the connection.
    const keys = press('Enter', question)
    await Promise.all([
      send(phones.chat, MESSAGE, message, '.chat-view [aria-label="Send"]'),
      send(phones.lines, LINE, `echo ${word} >>lines`, `${LINE} + button`),
    ])
    isSeen = await keys
  }
  const disturb = async () => {
    await sleep(plan.at)
    line[plan.breaks]()
    if (plan.killedAt !== undefined) {
      await sleep(plan.killedAt - plan.at)
      // The line goes first, so the phone doesn't learn of the end from the application. It stays
      // cut until `restore`, also while the new one is starting.
      line.cut()
      await app.kill()
      app = await start()
    }
    // For a kill at 500 and a return at 1000 this waits another 500, counted from when the
    // application runs again. If the kill comes after the planned return, the difference is
    // negative and the timer fires at once.
    await sleep(plan.restoredAt - (plan.killedAt ?? plan.at))
    line.restore()
  }
  const ask = async () => {
    await sleep(plan.asksAt)
    writeFileSync(join(home, `question-${number}`), '')
  }
  // Each branch sleeps from the same moment, which is what makes the numbers of a plan comparable.
  await Promise.all([disturb(), ask(), sleep(plan.actsAt).then(act)])
  await settled()

  const what = `${JSON.stringify(plan)}, round ${number}`
  const [chat, typed] = [await textIn(phones.chat, MESSAGE), await textIn(phones.lines, LINE)]
  // The queue is asked, and emptied, only if the message doesn't stand in the field already.
  const isBack = chat.includes(message) || (await unsent()).includes(message)
  const [heard, run] = [count('heard', message), count('lines', word)]
  expect(heard, `message: ${what}`).toBeLessThanOrEqual(1)
  // Neither there nor back would be a loss. Having arrived and standing in the field as well is
  // let through, and shows in the outcome as `message 1 back`.
  expect(heard === 1 || isBack, `message, once or back: ${what}`).toBe(true)
  expect(run, `line: ${what}`).toBeLessThanOrEqual(1)
  expect(run === 1 || typed.includes(word), `line, once or back: ${what}`).toBe(true)
  await empty(phones.chat, MESSAGE)
  await empty(phones.lines, LINE)

  // Whoever has seen the question can answer. An Enter from before would choose the first answer.
  const isOver = () => answerTo(number) !== undefined
  const shows = (text: string) =>
    phones.keys.$eval('.xterm-rows', (rows, text) => rows.textContent.includes(text), text)
  // The question may be over already, if the Enter from `act` reached it.
  await app.until(async () => isOver() || (await shows(question)), `the question: ${what}`)
  const pressUntil = (key: 'Enter' | 'Down', isDone: () => Promise<boolean> | boolean) =>
    app.until(async () => {
      // Asked before each press, so no further key is sent once the aim is reached. Such a key
      // could hit whatever comes next.
      if (isOver() || (await isDone())) return true
      // One that comes while the phone is still connecting goes nowhere.
      await press(key, question)
      // Gives the key time to take effect; without it a slow screen would get a second one.
      await sleep(200)
      return false
    }, `what "${key}" does: ${what}`)
  // Moves the mark off the first answer before Enter is pressed. From here on the answer can't
  // become `0`; that would have to come from the Enter in `act`.
  await pressUntil('Down', async () => !(await shows('❯ 1.')))
  await pressUntil('Enter', isOver)
  const answer = answerTo(number)
  // If that Enter chose `0` while `isSeen` is false, it answered a question that the phone hadn't
  // shown. A `0` after the question was seen is the person's own choice.
  expect(answer !== '0' || isSeen, `answered unseen: ${what}`).toBe(true)
  return `message ${heard}${isBack ? ' back' : ''}, line ${run}${typed ? ' back' : ''}, answer ${answer}`
}

/** How often the chat shows a message, from now on, each time that this changes. */
async function countsOf(message: string): Promise<() => Promise<number[]>> {
  await phones.chat.evaluate(message => {
    const counts: number[] = []
    const look = () => {
      let shown = 0
      // Starts at the document while no chat is drawn, so switching sessions gives a count of 0
      // and not an error.
      const texts = document.createTreeWalker(
        document.querySelector('.chat-view') ?? document,
        NodeFilter.SHOW_TEXT,
      )
      for (let text = texts.nextNode(); text; text = texts.nextNode()) {
        // Only a text that is the message as a whole counts. The draft in the field, hidden copies
        // and a reply that quotes it are left out.
        if (text.textContent?.trim() === message && !text.parentElement!.closest('textarea, [aria-hidden]'))
          shown++
      }
      // Notes changes alone: a message that flickers or stands there twice for a moment leaves its
      // trace, as in 0, 1, 2, 1.
      if (counts.at(-1) !== shown) counts.push(shown)
    }
    look()
    // Observes the document and not the chat, since the chat's element may be replaced. The counts
    // live in `window` and end with a page load.
    new MutationObserver(look).observe(document, { subtree: true, childList: true, characterData: true })
    Object.assign(window, { counts })
  }, message)
  return () => phones.chat.evaluate(() => (window as unknown as { counts: number[] }).counts)
}

/**
 * A load brings a new `window` without the mark, which is how `isSamePage` tells whether a page
 * was loaded anew.
 */
const markPage = (phone: Page) => phone.evaluate(() => Object.assign(window, { isMarked: true }).isMarked)
const isSamePage = (phone: Page) => phone.evaluate(() => 'isMarked' in window)
const choose = (phone: Page, view: string) =>
  phone.$eval(`::-p-aria([name="${view}"])`, button => (button as HTMLElement).click())

test('a page whose code or style was cut off says so, and opens once they come', async () => {
  for (const lost of ['.js', '.css']) {
    const phone = await openPhone()
    let isCut = true
    await phone.setRequestInterception(true)
    phone.on('request', request =>
      isCut && request.url().endsWith(lost) ? request.abort() : request.continue(),
    )
    await phone.goto(address())
    await phone.waitForSelector('::-p-text(Opening Orvane…)', { visible: true })
    // Marked while the notice stands there, to show below that the page fetched the missing file
    // itself and wasn't loaded again.
    await markPage(phone)
    isCut = false
    await phone.waitForSelector('::-p-text(Opening Orvane…)', { hidden: true })
    await phone.waitForSelector('::-p-text(All sessions)', { visible: true })
    expect(await isSamePage(phone)).toBe(true)
    await phone.close()
  }
})

test('a line that is sent in the moment in which the connection is gone is typed once that is back', async () => {
  const { lines } = phones
  // The shell works out the sum, so `back 42` can come from its output alone and not from the
  // typed line being echoed.
  await lines.type(LINE, 'echo back $((40 + 2))')
  line.cut()
  // Sent only after the page has noticed the loss, but with the field still filled.
  await lines.waitForSelector('[aria-label="Keys"][aria-disabled="true"]')
  await lines.$eval('[aria-label="Send"]', button => (button as HTMLElement).click())
  line.restore()
  const rows = () => lines.$eval('.xterm-rows', ({ textContent }) => textContent)
  await app.until(async () => (await rows()).includes('back 42'), 'what the line prints')
})

test('a key that was on its way as the line broke arrives soon, or the person hears that it didn’t', async () => {
  const { lines } = phones
  const rows = () => lines.$eval('.xterm-rows', ({ textContent }) => textContent)
  const loseKey = async () => {
    // Held first, so the key leaves the page and gets stuck; the cut then takes it away without an
    // answer.
    line.hold()
    await lines.$eval('[aria-label="Control C"]', key => (key as HTMLElement).click())
    line.cut()
  }
  // Without this, a `^C` from earlier would let the wait below succeed with no key having arrived.
  expect(await rows()).not.toContain('^C')
  await loseKey()
  line.restore()
  await app.until(async () => (await rows()).includes('^C'), 'the key')
  await loseKey()
  // The same loss as before, but with 3 seconds until the line is back. That is too late for a
  // key, and the person is told instead.
  await sleep(3000)
  line.restore()
  await lines.waitForSelector('::-p-text(^C: Not typed.)')

  line.hold()
  await lines.$eval('[aria-label="Control C"]', key => (key as HTMLElement).click())
  // The key has waited 2 seconds when the line is sent behind it, and more than 3 when the
  // connection returns. The line then has to come back into its field and not run.
  await sleep(2000)
  await lines.type(LINE, 'echo behind $((40 + 2))')
  await lines.$eval('[aria-label="Send"]', button => (button as HTMLElement).click())
  await sleep(1200)
  line.restore()
  const isBack = async () => (await textIn(lines, LINE)).includes('echo behind')
  await app.until(isBack, 'the line to come back')
  expect(await rows()).not.toContain('behind 42')
  await lines.$eval(LINE, field => (field as HTMLInputElement).select())
  await lines.keyboard.press('Backspace')
})

const NO_WORDS = '::-p-text(No conversation yet)'

test.each(['asks again', 'never does'])(
  'a part of the page that the line loses comes once that holds, also in a browser that %s',
  async habit => {
    const phone = await openPhone()
    const isOld = habit === 'never does'
    // `isAway` is whether the part can't be fetched at all, `pages` counts page loads, and `asked`
    // counts requests for the script on the first page.
    let [isAway, pages, asked] = [true, 0, 0]
    await phone.setRequestInterception(true)
    phone.on('request', request => {
      if (request.isNavigationRequest()) pages++
      const isPart = request.url().includes('/phone-terminal-')
      // A browser that keeps nothing asks again for what the page has fetched.
      const isCode = isPart && request.resourceType() === 'script'
      // `asked` goes up only for the script on the first page. There the first two requests fail,
      // or all of them for the old kind of browser. That one can get the terminal only from a
      // second load, which is why the mark must be gone in its case.
      const isLostCode = isCode && pages === 1 && (asked++ < 2 || isOld)
      void (isLostCode || (isPart && isAway) ? request.abort() : request.continue())
    })
    await phone.goto(`${address()}?session=${idOf('Prices')}&view=chat`)
    await phone.waitForSelector(MESSAGE)
    await markPage(phone)
    await choose(phone, 'Terminal')
    await phone.waitForSelector('::-p-text(Loading…)')
    // The sessions still come through while the part doesn't, so the page has a connection and yet
    // lacks its code.
    await phone.waitForResponse(response => response.url().endsWith('/api/phone/sessions'))
    isAway = false
    await phone.waitForSelector('.xterm-rows')
    // The browser of these tests may itself be one that asks once.
    expect(await isSamePage(phone)).toBe(!isOld && asked > 1)
    await phone.close()
  },
)

test('a page from before an update is loaded anew only for who waits for a part of it, and shows its chats again', async () => {
  const phone = await openPhone()
  const held: HTTPRequest[] = []
  let [isUpdated, isHeld, isAway] = [true, false, false]
  await phone.setRequestInterception(true)
  phone.on('request', request => {
    // A part that answers 404 is what a page from before an update finds when the application no
    // longer has its files. The question whether the Mac answers can be held back apart from that.
    if (isUpdated && request.url().includes('/phone-terminal-')) void request.respond({ status: 404 })
    else if (isHeld && request.url().endsWith('/api/phone/me')) held.push(request)
    else void (isAway ? request.abort() : request.continue())
  })
  await phone.goto(`${address()}?session=${idOf('Prices')}&view=chat`)
  await phone.waitForSelector(MESSAGE)
  await phone.waitForSelector(NO_WORDS)
  await markPage(phone)
  isHeld = true
  await choose(phone, 'Terminal')
  await phone.waitForSelector('::-p-text(Loading…)')
  await app.until(() => held.length > 0, 'the question whether the Mac answers')
  // The person goes back to the chat while that question is open. When its answer comes, nobody
  // waits for the terminal any more, so the page must not be loaded anew.
  await choose(phone, 'Chat')
  await phone.waitForSelector(MESSAGE)
  isHeld = false
  await held[0]!.continue()
  // Time in which a wrong reload would show; its absence can't be waited for.
  await sleep(300)
  expect(await isSamePage(phone)).toBe(true)
  isUpdated = false
  await choose(phone, 'Terminal')
  await phone.waitForSelector('.xterm-rows')
  expect(await isSamePage(phone)).toBe(false)
  // From here on no request gets through, so the chat has to come from what the phone has kept.
  isAway = true
  await choose(phone, 'Chat')
  await phone.waitForSelector(NO_WORDS)
  isAway = false
  await phone.close()
})

const shows = (text: string) => phones.chat.waitForSelector(`::-p-text(${text})`)

async function open(name: Name): Promise<void> {
  // Both may be drawn anew at any moment.
  await phones.chat.waitForFunction(() => {
    // Finds and clicks within one step in the page, so the button can't be replaced in between.
    // `waitForFunction` repeats this until there is one.
    const button = document.querySelector<HTMLElement>('[title="Sessions"]')
    button?.click()
    return button !== null
  })
  await phones.chat.waitForFunction(
    name => {
      const rows = [...document.querySelectorAll<HTMLElement>('[data-session-list] button')]
      const row = rows.find(({ textContent }) => textContent.includes(name))
      row?.click()
      return row !== undefined
    },
    {},
    name,
  )
}

/** From then on, the agent asks what the test wants it to. */
async function letItWatch(): Promise<void> {
  // `heard` outlives a restart, and so does the file by which the script knows that it watches.
  // One "Watch" is therefore enough for all tests.
  if (count('heard', 'Watch') > 0) return
  const page = await app.page()
  // Sent through the application and not over the line, so it doesn't depend on the state of the
  // connection.
  await page.evaluate(id => api.sendChatMessage(id, 'Watch'), idOf('Refunds'))
  await onScreen(app, 'Refunds', 'esc to interrupt')
}

const toChat = (text: string) => send(phones.chat, MESSAGE, text, '.chat-view [aria-label="Send"]')

test('who looked for a command without a line finds it once that is back', async () => {
  const { chat } = phones
  line.cut()
  await chat.focus(MESSAGE)
  await chat.keyboard.type('/')
  // Long enough for the list of commands to be asked for and to fail while there is no connection.
  await sleep(1000)
  line.restore()
  await chat.waitForSelector('.chat-view [role="option"]')
  await chat.keyboard.press('Backspace')
  // The cut hit the other phones too. The next tests need them connected again.
  await phones.keys.waitForSelector(`${LINE} + [aria-disabled="false"]`)
})

test('a message that waits for the agent stays in sight, and stands there once for who comes back later', async () => {
  // The script works 1.5 seconds on a message that starts with "Slowly", which leaves time to
  // queue another one behind it.
  await toChat('Slowly')
  await shows('Claude is working')
  const counts = await countsOf('After that')
  await toChat('After that')
  await shows('Sends when Claude finishes')
  expect(await counts()).toEqual([0, 1])

  await open('Server')
  // The message is handed over while another session is open, so the phone has to put it in its
  // place on return without having watched.
  await app.until(() => count('heard', 'After that') === 1, 'the message')
  await sleep(500)
  await open('Prices')
  await shows('You said: After that')
  await sleep(500)
  // There once, gone with the other session, there once again. A 2 would mean that the queued and
  // the delivered one were shown together.
  expect(await counts()).toEqual([0, 1, 0, 1])
})

test('a file arrives also when the line never lasts for the whole of it', async () => {
  const { chat } = phones
  const photo = join(home, 'photo.jpg')
  writeFileSync(photo, randomBytes(3_000_000))
  // In bytes per second.
  await chat.emulateNetworkConditions({ upload: 1_500_000, download: -1, latency: 0 })
  const input = await chat.$('input[type="file"]')
  await input!.uploadFile(photo)
  const isAttaching = () => chat.$('.chat-view [aria-label="Attaching"]')
  await app.until(async () => {
    line.restore()
    await sleep(1000)
    line.cut()
    return !(await isAttaching())
  }, 'the file')
  line.restore()
  await chat.emulateNetworkConditions(null)
  // The title of the chip is the path of the copy on this machine, which is compared with the
  // photo byte by byte.
  const path = await chat.$eval('[aria-label="Attached files"] [title]', chip => (chip as HTMLElement).title)
  expect(readFileSync(path).equals(readFileSync(photo))).toBe(true)
  await chat.click('[aria-label="Remove photo.jpg"]')
})

test('a message that is being taken back is not lost with its page', async () => {
  const { chat } = phones
  await toChat('Slowly')
  await shows('Claude is working')
  await toChat('Or rather')
  await shows('Sends when Claude finishes')
  // Nobody reads in less what is about to be pressed.
  await sleep(500)
  // From now on the request still gets to the application, but its answer doesn't get back: the
  // queue is empty and the phone doesn't know.
  line.mute()
  await chat.$eval('[aria-label="Edit queued message"]', button => (button as HTMLElement).click())
  const page = await app.page()
  const queued = () => page.evaluate(async id => (await api.getConversation(id, 1))?.queued, idOf('Prices'))
  await app.until(async () => (await queued())?.length === 0, 'the message taken back')
  const address = chat.url()
  // Ends the page before the answer came. What the field shows after the return can't come from
  // the page's memory.
  await chat.goto('about:blank')
  line.restore()
  await chat.goto(address)
  await chat.waitForFunction(
    box => document.querySelector<HTMLTextAreaElement>(box)?.value === 'Or rather',
    {},
    MESSAGE,
  )
  await chat.$eval(MESSAGE, box => (box as HTMLTextAreaElement).select())
  await chat.keyboard.press('Backspace')
})

test('who opens a terminal without a line finds what it showed before, or a word', async () => {
  const { keys, chat } = phones
  // Without white space, so a screen that is laid out a little differently still counts as the
  // same.
  const screen = () =>
    keys.evaluate(() => document.querySelector('.xterm-rows')?.textContent.replace(/\s/g, '') ?? '')
  await app.until(async () => (await screen()) !== '', 'the screen')
  const before = await screen()
  await choose(keys, 'Chat')
  await keys.waitForSelector(MESSAGE)
  line.cut()
  await choose(keys, 'Terminal')
  await app.until(async () => (await screen()) === before, 'the screen from before')
  // This phone has no connection and has been on its chat, so here a word in place of the screen
  // is what is asked for.
  await choose(chat, 'Terminal')
  await chat.waitForSelector('[data-twk-private="Terminal"] [role="status"]', { visible: true })
  line.restore()
  await choose(chat, 'Chat')
  await show('keys', 'Refunds')
})

test('who leaves a terminal hears of a key or a line that was lost on the way', async () => {
  const { keys } = phones
  // Once with a key and once with a whole line; both have to be reported in the chat, after their
  // terminal was left.
  for (const type of [() => press('Down', ''), () => send(keys, LINE, 'Hello', `${LINE} + button`)]) {
    line.hold()
    await type()
    // Makes sure that it is on its way before the terminal is closed, and not still in the field.
    await keys.waitForSelector('::-p-text(Sending…)')
    await keys.$eval('::-p-aria([name="Chat"])', button => (button as HTMLElement).click())
    await sleep(3000)
    line.restore()
    await keys.waitForSelector('[data-notice]::-p-text(typed)')
    await show('keys', 'Refunds')
  }
})

test('an answer stays on its way for as long as its question waits, also when its page ends meanwhile', async () => {
  await letItWatch()
  // `play` counts from 1, so 0 is free for this question.
  writeFileSync(join(home, 'question-0'), '')
  await open('Refunds')
  const answer = async () => {
    const option = await phones.chat.waitForSelector('button:enabled::-p-text(Yes)')
    // Nobody reads in less what is about to be pressed.
    await sleep(500)
    await option!.click()
  }
  await shows('danger 0;')
  line.cut()
  await answer()
  await shows('Sending “Yes”')
  await open('Prices')
  await phones.chat.waitForSelector('.chat-view ::-p-text(danger 0;)', { hidden: true })
  await open('Refunds')
  await shows('Sending “Yes”')
  await open('Prices')
  // Far longer than the 3 seconds after which a key is given up. An answer is kept, because its
  // question still waits.
  await sleep(10_000)
  await open('Refunds')
  await shows('Sending “Yes”')
  const address = phones.chat.url()
  // Ends the page with the answer unsent. The next one has to find it in the phone's storage and
  // send it without another press.
  await phones.chat.goto('about:blank')
  line.restore()
  await phones.chat.goto(address)
  // The very question still waits.
  await app.until(() => answerTo(0) !== undefined, 'the answer')
  // `play` sends its messages to this session and looks for unsent ones there.
  await open('Prices')
})

test('what is sent while the line breaks or Orvane ends arrives once or stays, and answers nothing unseen', async () => {
  await letItWatch()
  const plans = RANDOM_ROUNDS > 0 ? Array.from({ length: RANDOM_ROUNDS }, randomPlan) : PLANS
  for (const [index, plan] of plans.entries()) {
    // One round after the other, as they share the pages, the line and the agent.
    const outcome = await play(plan, index + 1)
    if (RANDOM_ROUNDS > 0) console.log(index + 1, JSON.stringify(plan), outcome)
  }
}, 3_600_000)
