/*
 * Changes sessions through the application's HTTP control API while mouse and keyboard are already
 * aimed at something in its page, and checks that a press or key meant for the old layout does not
 * hit the new one. Before each test the application starts over and `ask` is bound to the address
 * and token it reports. `open`, `close` and `show` go through `ask` and then wait for the page to
 * follow, so the next press meets a known layout. The pauses are measured against MEMORY_MS:
 * presses right after a change must be ignored, and the same presses a full pause later must
 * count.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { TestApplication } from './application'
import { pressShortcut } from './keys'
import { newHome, removeHome } from './test-home'

/** Asks for each message whether it may run it. */
const SCRIPT = `export default async agent => {
  for (;;) {
    const command = await agent.message()
    const answer = (await agent.choose('permission', { command })) === 0 ? 'ran ' : 'left '
    agent.answer(answer + command)
  }
}`

/** So long, a press counts for what stood there before. */
const MEMORY_MS = 1000

let app: TestApplication
let page: Page
let home: string
let ask: (method: string, path: string, body?: object) => Promise<Record<string, never>>

beforeAll(async () => {
  home = newHome()
  writeFileSync(join(home, 'script.mjs'), SCRIPT)
  app = await TestApplication.start({
    env: {
      HOME: home,
      ORVANE_HOME: join(home, 'orvane'),
      CLAUDE_CONFIG_DIR: '',
      ORVANE_CLAUDE_SYNC_MS: '100',
      ORVANE_AGENT_SCRIPT: join(home, 'script.mjs'),
    },
  })
})
beforeEach(async () => {
  page = await app.startOver()
  // The answer names the address to call and the file from which the token is read below.
  const { url, discoveryPath } = await page.evaluate(() =>
    api.setControlApi({ enabled: true, port: 0, aiFolderName: 'AI' }),
  )
  const { token } = JSON.parse(readFileSync(discoveryPath!, 'utf8'))
  ask = async (method, path, body) => {
    const headers = { Authorization: `Bearer ${token}` }
    // JSON.stringify(undefined) is undefined, so calls without a body, such as DELETE, send none.
    const response = await fetch(`${url}/v1/${path}`, { method, headers, body: JSON.stringify(body) })
    expect(response).toMatchObject({ ok: true })
    return response.json()
  }
})
afterAll(async () => {
  await app.dispose()
  removeHome(home)
})

/**
 * `more` is spread last, so it can add a command or prompt and also replace `path` or `name`. The
 * row is in the page when this returns.
 */
async function open(name: string, more: object = {}): Promise<string> {
  const { session } = await ask('POST', 'sessions', { path: home, name, ...more })
  await page.waitForSelector(rowOf(session!['id']))
  return session!['id']
}
const rowOf = (id: string) => `[data-session-item="${id}"]`
const close = async (id: string) => {
  await ask('DELETE', `sessions/${id}`)
  await page.waitForSelector(rowOf(id), { hidden: true })
}
/** Where the pointer rests already. */
async function press(): Promise<void> {
  // No move comes first, since that would be a new aim.
  await page.mouse.down()
  await page.mouse.up()
}
const sessionIds = () =>
  page.evaluate(async () =>
    (await api.getWorkspaces()).flatMap(({ sessions }) => sessions.map(({ id }) => id)),
  )

test('a press does nothing to what has moved under the pointer', async () => {
  for (const name of 'abcdefgh') await open(name)
  // In the order of the page, so ids[2] is the row after ids[1] and slides under the pointer when
  // that one goes.
  const ids = await page.$$eval('[data-session-item]', rows =>
    rows.map(row => row.getAttribute('data-session-item')!),
  )
  const bin = (id: string) => page.waitForSelector(`${rowOf(id)} [aria-label="Delete session"]`)
  // Each row has its bin once the pointer was there.
  for (const id of ids.toReversed()) {
    await page.hover(rowOf(id))
    await bin(id)
  }
  await (await bin(ids[1]!))!.hover()
  await setTimeout(MEMORY_MS / 2)
  await close(ids[1]!)
  await press()
  // Gives a wrong deletion time to show before the check.
  await setTimeout(MEMORY_MS)
  expect(await sessionIds()).toContain(ids[2])

  // What moves up after the person's own press is theirs.
  for (const id of ids.slice(2, 6)) {
    await press()
    await page.waitForSelector(rowOf(id), { hidden: true })
    // No hand is quicker.
    await setTimeout(250)
  }
  // Five rows are gone, ids[1] through the API and ids[2] to ids[5] by hand. Four left means nine
  // at the start: the eight opened here and one that was there before.
  expect(await sessionIds()).toHaveLength(4)

  // Rows lie behind a menu, which goes with its session.
  await page.locator(rowOf(ids[6]!)).click({ button: 'right' })
  await page.waitForSelector('[role="menu"]')
  // The point belongs to the row, but the pointer goes there while the menu covers it. The wait
  // for `:hover` makes sure that the menu is what it rests on.
  const behind = await (await page.waitForSelector(rowOf(ids[7]!)))!.clickablePoint()
  await page.mouse.move(behind.x + 40, behind.y)
  await page.waitForSelector('[role="menu"]:hover')
  await setTimeout(MEMORY_MS / 2)
  // Not awaited yet, because the press has to follow as soon as the menu is gone.
  const closing = close(ids[6]!)
  await page.waitForSelector('[role="menu"]', { hidden: true })
  await press()
  await closing
  await setTimeout(MEMORY_MS)
  expect(await page.$('[data-session-id][data-visible="true"]')).toBeNull()
  // The same press at the same point now opens a session, so the earlier one failed for its timing
  // and not for its place.
  await press()
  await page.waitForSelector('[data-session-id][data-visible="true"]')
})

/** Shows an agent that asks whether it may run something. */
async function openAgent(command: string): Promise<string> {
  const id = await open(command, { command: 'claude', prompt: command, focus: true })
  await app.until(async () => (await screen(id)).includes('Do you want'), 'the question')
  return id
}
const screen = async (id: string) =>
  (await page.evaluate(id => api.getTerminalPreview(id, 40), id)).join('\n')
/**
 * SCRIPT begins its answers with 'ran ' or 'left ', so this holds whichever way the question was
 * answered. The commands must contain neither word: 'npm run first' is fine, but 'transform' would
 * match by itself.
 */
const isAnswered = async (id: string) => /ran|left/.test(await screen(id))
const show = async (id: string) => {
  await ask('POST', `sessions/${id}/focus`)
  await page.waitForSelector(`[data-session-id="${id}"][data-visible="true"]`)
}

test('an answer is for the chat that was there when the hand aimed', async () => {
  const [first, second] = [await openAgent('npm run first'), await openAgent('npm run second')]
  const inChat = (id: string, part: string) => `[data-session-id="${id}"] .chat-view ${part}`
  // The second goes first, so the loop ends with the first chat on view and the pointer over its
  // text field.
  for (const id of [second, first]) {
    await show(id)
    await (await page.waitForSelector('[aria-label="Session view"] [aria-label="Chat"]'))!.click()
    await page.locator(inChat(id, 'textarea')).click()
  }
  await setTimeout(MEMORY_MS)
  await show(second)
  await press()
  expect(await page.$(inChat(second, 'textarea:focus'))).toBeNull()

  await show(first)
  await page.locator(inChat(first, '::-p-xpath(.//button[contains(., "Yes")])')).hover()
  await setTimeout(MEMORY_MS)
  await show(second)
  await press()
  await setTimeout(MEMORY_MS)
  expect(await isAnswered(second)).toBe(false)
  // The pointer has not moved since it aimed at the first chat's "Yes", so only the time passed
  // makes this press count for the second chat.
  await press()
  await app.until(() => isAnswered(second), 'the answer')
})

/** As long as anything may still hand the keyboard on. */
async function pressEnterOften(): Promise<void> {
  // Ten presses 50 ms apart cover about half a second.
  for (let presses = 0; presses < 10; presses++) {
    await page.keyboard.press('Enter')
    await setTimeout(50)
  }
}

test('keys that were meant for what an agent took away reach nothing else', async () => {
  const first = await openAgent('npm run first')
  const turnTo = (id: string) => page.locator(`[data-session-id="${id}"] .xterm-screen`).click()
  const onRow = async (id: string) => page.focus(`${rowOf(id)} [data-row-button]`)
  const inMenu = async (id: string) => {
    await onRow(id)
    await page.keyboard.press('ContextMenu')
    await page.waitForSelector('[role="menuitem"]:focus')
  }
  for (const goThere of [onRow, inMenu]) {
    const other = await open('other')
    // The terminal with the open question has the keyboard before the row gets it, so an Enter
    // that fell back there would answer and be noticed.
    await turnTo(first)
    await goThere(other)
    await setTimeout(MEMORY_MS / 2)
    await close(other)
    await pressEnterOften()
    expect(await isAnswered(first), goThere.name).toBe(false)
  }
  // The arrow keys go on from where the row was.
  const [above, gone] = [await open('above'), await open('gone')]
  await onRow(gone)
  await close(gone)
  await page.keyboard.press('ArrowUp')
  await page.waitForSelector(`${rowOf(above)} [data-row-button]:focus`)

  const second = await open('second', { focus: true })
  await page.waitForSelector(`[data-session-id="${second}"][data-visible="true"]`)
  // Pressed right after the view changed, the shortcut must close nothing. A second later the same
  // shortcut closes the session.
  await pressShortcut(page, 'closeSession')
  await setTimeout(MEMORY_MS)
  expect(await sessionIds()).toContain(second)
  await pressShortcut(page, 'closeSession')
  await page.waitForSelector(rowOf(second), { hidden: true })

  // The question is answered elsewhere while the keyboard is on one of its answers.
  await show(first)
  await (await page.waitForSelector('[aria-label="Session view"] [aria-label="Chat"]'))!.click()
  await page.locator('.chat-view textarea').fill('half a message')
  const no = '.chat-view ::-p-xpath(.//button[contains(., "No")])'
  await (await page.waitForSelector(no))!.focus()
  await setTimeout(MEMORY_MS / 2)
  // The answer comes through the API, so the focused button vanishes without a key pressed in the
  // page.
  await ask('POST', `sessions/${first}/input`, { keys: ['enter'] })
  await page.waitForSelector(no, { hidden: true })
  await pressEnterOften()
  // An Enter that reached the text field would have sent the draft and emptied it.
  expect(await page.$eval('.chat-view textarea', box => (box as HTMLTextAreaElement).value)).toBe(
    'half a message',
  )
  await pressShortcut(page, 'focusChatInput')
  await page.keyboard.press('Enter')
  await app.until(async () => (await screen(first)).includes('half a message'), 'the message')
})
