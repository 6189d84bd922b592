/*
 * Takes two pictures, window.webp and phone.webp, of the application while scripted agents work in
 * its sessions. drawPictures writes the agents' script into a new home, stores the sessions in a
 * new user-data folder and starts the application on both. Then giveTasks types each task into its
 * terminal, and the script recognises a task by its first words. The phone is drawn first, from a
 * second browser that pairs with the application, and only then is the window arranged and drawn.
 * The id that idOf gives a session ties the stored records, the terminals and the page's selectors
 * together.
 */
import { execFileSync } from 'node:child_process'
import { appendFileSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import puppeteer, { type Page } from 'puppeteer-core'
import { findBrowser } from '../src/platform/browser-location'
import { AGENTS, type AgentKind } from '../src/shared/agents'
import { DEFAULT_SETTINGS } from '../src/shared/records/settings'
import { freePort, TestApplication } from './application'
import { newHome, removeHome } from './test-home'

/** Nobody's real work: the agents are stand-ins, and what they say stands here. */
const SESSIONS = [
  ['Refund webhooks', 'webshop', 'claude', 'Refunds are paid twice when a webhook comes again. Mend that.'],
  ['Price rounding', 'webshop', 'codex', 'The cart shows 0.30000000000000004. Count in cents everywhere.'],
  ['Flaky checkout test', 'webshop', 'claude', 'Why does the checkout test fail on Mondays?'],
  ['Invoice numbers', 'billing', 'claude', 'No two invoices may have the same number.'],
  ['Translations', 'billing', 'opencode', 'Translate the new mails into French.'],
] as const satisfies readonly (readonly [name: string, project: string, agent: AgentKind, task: string])[]
/**
 * Only the names in SESSIONS compile here, so the search in idOf can't miss and answer -1.
 */
type Name = (typeof SESSIONS)[number][0]

/**
 * In CSS pixels. At a scale factor of 2 the picture of the window becomes 2720 pixels wide.
 */
const WINDOW = { width: 1360, height: 746 }

/**
 * The first words of a task choose the branch, so a task reworded in SESSIONS needs the same
 * change here. `ever` never resolves, and its interval keeps the process alive, so the agent that
 * awaits it stays at work while the pictures are taken. Two differ: "The cart" stops at its
 * permission question, and "Why" answers and waits for another message. The doubled backslash
 * leaves a plain \n in the file that is written.
 */
const SCRIPT = `export default async agent => {
  const task = await agent.message()
  const ever = new Promise(() => setInterval(() => {}, 1e6))
  if (task.startsWith('Refunds')) {
    agent.files.run("grep -rn 'gateway.refund' src", 'src/payments/refund.ts:42:  return gateway.refund(order)')
    agent.files.edit('src/payments/refund.ts', 'return gateway.refund(order)', 'return once(order.id, () => gateway.refund(order))')
    agent.files.run('npm test -- payments', '49 passed')
    agent.answer([
      'The handler didn’t remember what it had refunded. Now the **order’s id** is the key of its refund:',
      '',
      '- a second webhook gets the first one’s answer,',
      '- two at the same moment wait for each other.',
      '',
      'A test in \`refund.test.ts\` sends each webhook twice. Next I’ll look for other places that pay.',
    ].join('\\n'))
    await agent.work(ever, { doing: 'Looking for other payments' })
  }
  if (task.startsWith('The cart')) {
    agent.answer('Three places add prices as fractions: total.ts, discount.ts and lines.ts. They count in cents now, and all 112 tests pass. Carts that people filled before today still hold fractions.')
    await agent.choose('permission', { command: 'npm run migrate -- cart-cents --env staging' })
  }
  if (task.startsWith('Why')) agent.answer('It counts working days, and its clock stands on a Sunday. I gave the test a date of its own.')
  else await agent.work(ever)
  await agent.message()
}`

/**
 * The place in SESSIONS becomes the first digit: 'Price rounding' stands at 1 and gets
 * 10000000-0000-4000-8000-000000000000. An eleventh session would get nine digits in the first
 * group, which is no longer a UUID.
 */
const idOf = (name: Name) =>
  `${SESSIONS.findIndex(([one]) => one === name)}0000000-0000-4000-8000-000000000000`

/** Draws the window and the phone into the folder. */
export default async function drawPictures(folder: string): Promise<void> {
  const home = newHome()
  // giveTasks waits for this '$' before it types.
  appendFileSync(join(home, '.bash_profile'), "PS1='$ '\n")
  writeFileSync(join(home, 'script.mjs'), SCRIPT)
  // Chosen before the start, because the port goes into the stored settings and into the address
  // that the phone opens.
  const port = await freePort()
  const app = await TestApplication.start({
    userData: storeSessions(home, port),
    env: {
      HOME: home,
      CLAUDE_CONFIG_DIR: '',
      ORVANE_AGENT_SCRIPT: join(home, 'script.mjs'),
      ORVANE_PHONE_TAILSCALE_STATUS: 'none',
      ORVANE_TERM_DEBUG: '1',
    },
  })
  try {
    const page = await app.page()
    await page.setViewport({ ...WINDOW, deviceScaleFactor: 2 })
    await giveTasks(app, page)
    const { pairing } = await page.evaluate(() => api.startPhonePairing('drive'))
    // The tasks have been given by now, so the phone finds the sessions at work.
    await drawPhone(`http://127.0.0.1:${port}/`, pairing!.code, join(folder, 'phone.webp'))
    await arrange(page)
    // The ports of this machine stand below.
    const { y } = (await (await page.waitForSelector(
      'footer:has([aria-label="Refresh ports"])',
    ))!.boundingBox())!
    // y is the upper edge of the footer, so the picture ends just above it.
    const clip = { x: 0, y: 0, width: WINDOW.width, height: y }
    await page.screenshot({
      path: join(folder, 'window.webp'),
      quality: 85,
      clip,
      captureBeyondViewport: false,
    })
  } finally {
    // Runs after a failed step, too. The application goes first, as its terminals work inside this
    // home.
    await app.dispose()
    removeHome(home)
  }
}

function storeSessions(home: string, port: number): string {
  // A Set keeps the order of first appearance: webshop comes first with three sessions and
  // createdAt 1, then billing with two and createdAt 2.
  const projects = [...new Set(SESSIONS.map(([, project]) => project))]
  const workspaces = projects.map((name, place) => {
    const path = join(home, name)
    mkdirSync(path)
    // Naming the branch makes it the same whatever git's settings on this machine say.
    execFileSync('git', ['init', '-q', '-b', 'main', path])
    // The filter compares with the project's name. Inside the map, `name` is the session's.
    const sessions = SESSIONS.filter(([, project]) => project === name).map(([name, , agent]) => ({
      id: idOf(name),
      name,
      cwd: path,
      type: 'regular',
      templateId: AGENTS[agent].templateId,
    }))
    return { id: name, name, path, createdAt: place + 1, sessions }
  })
  // The defaults are spread first, so that the values below win over them.
  const settings = {
    ...DEFAULT_SETTINGS,
    defaultShell: '/bin/bash',
    hasCompletedOnboarding: true,
    showHomeWorkspace: false,
    showSessionStatus: true,
    portMonitorEnabled: false,
    phone: { enabled: true, port },
  }
  const userData = mkdtempSync(join(tmpdir(), 'orvane-e2e-'))
  writeFileSync(join(userData, 'config.json'), JSON.stringify({ workspaces, settings }))
  return userData
}

async function giveTasks(app: TestApplication, page: Page): Promise<void> {
  // __termDebug may not be there yet. Then the optional calls give undefined, which counts as not
  // shown, and the question is asked again.
  const shows = (id: string, text: string) =>
    app.until(
      () => page.evaluate((id, text) => globalThis.__termDebug?.text(id)?.includes(text), id, text),
      `"${text}" in the terminal`,
    )
  // Writes to the terminal by its id, so it doesn't matter where the keyboard's focus is.
  const type = (id: string, keys: string) =>
    page.evaluate((id, keys) => api.writeTerminal(id, keys), id, keys)
  // One session after the other, with three seconds of fixed pauses each: the five take at least
  // 15 seconds.
  for (const [name, , agent, task] of SESSIONS) {
    const id = idOf(name)
    await page.locator(`::-p-text(${name})`).click()
    await shows(id, '$')
    await type(id, `clear; ${agent}\r`)
    // No text is awaited here, since three different agents are started; the time must be enough
    // for each of them to take input.
    await new Promise(resolve => setTimeout(resolve, 2500))
    await type(id, task)
    await new Promise(resolve => setTimeout(resolve, 500))
    await type(id, '\r')
  }
}

/** A chat, and beside it an agent that asks in its terminal. */
async function arrange(page: Page): Promise<void> {
  // Finds a session's entry by id, because its name may stand elsewhere on the page as well.
  const row = (name: Name) => `[data-session-item="${idOf(name)}"]`
  const middle = async (selector: string) => {
    const { x, y, width, height } = (await (await page.waitForSelector(selector))!.boundingBox())!
    return [x + width / 2, y + height / 2] as const
  }
  await page.click(row('Refund webhooks'))
  await page.locator('[title^="Chat"]').click()
  await page.waitForSelector('.chat-view')
  // Both points are measured before the button goes down, while nothing is being dragged yet.
  const [from, to] = [
    await middle(row('Price rounding')),
    await middle('[data-session-id][data-visible="true"]'),
  ]
  await page.mouse.move(...from)
  await page.mouse.down()
  // A drag needs movement while the button is held: first five pixels away from the start, then on
  // to the middle of the visible terminal.
  await page.mouse.move(from[0] + 5, from[1] + 5, { steps: 3 })
  await page.mouse.move(...to, { steps: 5 })
  await page.mouse.up()
  // It would be cut in two.
  await page.$eval('[title="Settings › Phone"]', badge => badge.parentElement!.remove())
  // Takes the pointer off the place of the drop, so that nothing there is drawn as hovered.
  await page.mouse.move(WINDOW.width / 2, 5)
  await settled()
}

/** Until all that moves has come to rest. */
const settled = () => new Promise(resolve => setTimeout(resolve, 3000))

async function drawPhone(address: string, code: string, path: string): Promise<void> {
  // Chromium refuses to start as root with its sandbox on. Windows has no getuid, hence the
  // optional call.
  const args = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  const browser = await puppeteer.launch({ executablePath: findBrowser()!, args })
  try {
    const phone = await browser.newPage()
    // The picture is 780 by 1560 pixels. tap() below sends touch events.
    await phone.setViewport({ width: 390, height: 780, deviceScaleFactor: 2, hasTouch: true, isMobile: true })
    await phone.goto(address)
    await phone.locator('::-p-aria([name="Code"])').fill(code)
    await phone.locator('::-p-aria([name="Pair"])').click()
    await phone.waitForSelector('::-p-text(All sessions)')
    // Opens the session whose script stops at a permission question.
    await (await phone.waitForSelector('::-p-text(Price rounding)'))!.tap()
    await settled()
    await phone.screenshot({ path, type: 'webp', quality: 85 })
  } finally {
    await browser.close()
  }
}
