/*
 * Checks that the screens have no hindrances, and that a long piece of work can be done with the
 * keyboard, steered by what the accessibility tree says of the focused element. Both tests share
 * one application, page and home folder, started once with a scripted agent, so the second begins
 * in the state the first leaves. There, heard describes the focus, go presses a key until the
 * wanted words are heard, and goToRow uses both to reach a row of the sidebar. The desktop's
 * folder question is answered through app.tell, as it lies outside the page.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ElementHandle, KeyInput, Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { TestApplication } from './application'
import { hindrances } from './hindrances'
import { PRIMARY } from './keys'
import { idOf, storeReleaseSessions } from './release-sessions'
import { newHome, removeHome } from './test-home'

/**
 * The agent answers a message just when the first choice, index 0, is taken. After another choice
 * it goes back to waiting for a message without a word.
 */
const SCRIPT = `export default async agent => {
  for (;;) {
    const text = await agent.message()
    if ((await agent.choose('permission', { command: 'npm run migrate' })) === 0) agent.answer('Did: ' + text)
  }
}`

let app: TestApplication
let page: Page
let home: string

beforeAll(async () => {
  home = newHome()
  mkdirSync(join(home, 'shop'))
  // A desktop on which a screen reader runs.
  mkdirSync(join(home, 'bin'))
  // These two scripts stand in for the system's commands of the same name, because the bin folder
  // comes first in PATH below. They have to be executable, hence the mode.
  for (const [name, answer] of Object.entries({ gsettings: 'true', defaults: '1' })) {
    writeFileSync(join(home, 'bin', name), `#!/bin/sh\necho ${answer}\n`, { mode: 0o755 })
  }
  writeFileSync(join(home, 'script.mjs'), SCRIPT)
  app = await TestApplication.start({
    userData: storeReleaseSessions(home),
    env: {
      HOME: home,
      PATH: `${join(home, 'bin')}:${process.env['PATH']}`,
      SHELL: '/bin/bash',
      CLAUDE_CONFIG_DIR: '',
      ORVANE_CLAUDE_SYNC_MS: '100',
      ORVANE_AGENT_SCRIPT: join(home, 'script.mjs'),
    },
  })
  page = await app.page()
  await page.setViewport({ width: 1440, height: 900 })
})
afterAll(async () => {
  await app.dispose()
  removeHome(home)
})

const wait = (selector: string) => page.waitForSelector(selector) as Promise<ElementHandle<HTMLElement>>
const press = async (selector: string) => (await wait(selector)).click()
const row = `[data-session-item="${idOf('Checkout')}"]`

/**
 * The modifiers are held while the key is pressed and let go afterwards. One that stayed down
 * would change every later key press in the shared page.
 */
async function chord(key: KeyInput, ...modifiers: KeyInput[]): Promise<void> {
  const held = [PRIMARY, ...modifiers] as const
  for (const modifier of held) await page.keyboard.down(modifier)
  await page.keyboard.press(key)
  for (const modifier of held) await page.keyboard.up(modifier)
}

/** Everything that the elements open, one after the other. New ones among them are looked at without being named here. */
async function lookBehind(
  selector: string,
  leaveOut: RegExp,
  found: Record<string, string[]>,
): Promise<void> {
  // The names are collected before anything is clicked, as clicking can change the page. The
  // elements are therefore queried again for each index, which needs the selector to match the
  // same elements in the same order each time.
  const names = await page.$$eval(selector, buttons => buttons.map(one => one.ariaLabel ?? one.textContent))
  for (const [index, name] of names.entries()) {
    // The index still counts the names left out, so it keeps fitting the fresh query. The pattern
    // /^$/ leaves out just the elements without a name.
    if (leaveOut.test(name)) continue
    await (await page.$$(selector))[index]!.click()
    // The selector's own text decides this: one that mentions aria-modal is about buttons inside
    // the dialog, and then the dialog alone is examined.
    const isInDialog = selector.includes('aria-modal')
    found[name] = await hindrances(page, isInDialog ? '[aria-modal]' : undefined)
    // The dialog stays open for its next button. Outside it, what was opened is closed and the
    // session's row is clicked again, so that each button starts from the same screen.
    if (isInDialog) continue
    await leave()
    await press(row)
  }
}

/** Out of a field, of the dialog, and of the page. */
async function leave(): Promise<void> {
  for (let time = 0; time < 3; time++) await page.keyboard.press('Escape')
}

test('no screen keeps anybody out', async () => {
  const found: Record<string, string[]> = {}
  await press(row)
  found['Terminal'] = await hindrances(page)
  await lookBehind(
    'main > header button:enabled, aside > header button:enabled',
    /^(Add|Close|Back|Forward)/,
    found,
  )

  // The keys are strings of digits, but the names are not, so the entries keep this order and
  // Folders comes last. The steps after the loop run in that view.
  for (const [name, key] of Object.entries({ Tree: '3', List: '2', Board: '4', Folders: '1' } as const)) {
    await chord(key)
    found[name] = await hindrances(page)
  }
  await (await wait(row)).click({ button: 'right' })
  await wait('[role="menu"]')
  found['Menu'] = await hindrances(page)
  await page.keyboard.press('Escape')

  await press('main > header [title^="Settings"]')
  await wait('[aria-modal]')
  await lookBehind('[aria-modal] nav button', /^$/, found)
  await leave()

  const wrong = Object.entries(found).filter(([, problems]) => problems.length > 0)
  expect(wrong).toEqual([])
  // Without this the test would also pass if the selectors matched next to nothing. Names are
  // keys, so two elements with the same name count once.
  expect(Object.keys(found).length).toBeGreaterThan(25)
})

/** What a screen reader says of the element that has the keyboard. */
async function heard(): Promise<string> {
  const cdp = await page.createCDPSession()
  // Evaluating gives a remote handle instead of a value, and its objectId lets the next call ask
  // for this one element's accessibility node.
  const { result } = await cdp.send('Runtime.evaluate', { expression: 'document.activeElement' })
  const { nodes } = await cdp.send('Accessibility.getPartialAXTree', {
    objectId: result.objectId!,
    fetchRelatives: false,
  })
  await cdp.detach()
  // Role and name are joined by a space, as in "button Save". The words the tests wait for are
  // written in this form.
  return `${nodes[0]!.role?.value} ${nodes[0]!.name?.value}`
}

async function readable(role: string) {
  const cdp = await page.createCDPSession()
  const { nodes } = await cdp.send('Accessibility.getFullAXTree')
  await cdp.detach()
  // Ignored nodes are in the full tree too, but are not exposed to a screen reader, so they don't
  // count as readable.
  return nodes.filter(node => !node.ignored && node.role?.value === role)
}

/** What it says when the desktop layer asks something. */
async function heardQuestion(): Promise<string | undefined> {
  const [dialog] = await readable('alertdialog')
  return dialog && `${dialog.name?.value}: ${dialog.description?.value}`
}

/**
 * The beginning is enough, so that a longer name such as "textbox Terminal input, …" can be
 * matched by its fixed part.
 */
const hears = (words: string) => app.until(async () => (await heard()).startsWith(words), `"${words}"`)
const isTold = (words: string) =>
  page.waitForFunction(
    words => document.querySelector('[role="log"]')?.textContent.includes(words),
    {},
    words,
  )

/** Presses a key until the words are heard. */
async function go(words: string, key: KeyInput = 'Tab'): Promise<void> {
  const passed: string[] = []
  // The focus is checked before each press, so nothing is pressed if it is there already. The
  // limit of 70 ends the search when the keys go round in a circle, and the error then lists every
  // stop passed.
  for (let time = 0; time < 70; time++) {
    const now = await heard()
    if (now.startsWith(words)) return
    passed.push(now)
    await page.keyboard.press(key)
  }
  throw new Error(`"${words}" was not heard, but ${passed.join(', ')}`)
}

/** From the top of the sidebar's list to one of its rows. */
async function goToRow(name: string): Promise<void> {
  // The search field is a fixed starting point, wherever the focus was before. From there one step
  // down enters the list, and the steps up bring the focus back to its top before the search
  // downwards begins.
  await chord('s', 'Shift')
  await hears('textbox Search projects and sessions')
  await page.keyboard.press('ArrowDown')
  await hears('button')
  for (let row = 0; row < 12; row++) await page.keyboard.press('ArrowUp')
  await go(`button ${name}`, 'ArrowDown')
}

const hasAgent = () =>
  page.evaluate(async () => {
    const sessions = (await api.getWorkspaces()).flatMap(({ sessions }) => sessions)
    const { id } = sessions.find(({ name }) => name === 'Claude Code')!
    return (await api.getTerminalPreview(id, 20)).join().includes('? for shortcuts')
  })
const names = () =>
  page.evaluate(async () =>
    (await api.getWorkspaces()).flatMap(({ name, sessions }) => [name, ...sessions.map(({ name }) => name)]),
  )

test('a working day goes by keyboard alone, and by what is heard', async () => {
  await goToRow('Checkout')
  await page.keyboard.press('Enter')
  await page.waitForSelector('[aria-label="Checkout"] textarea:focus')
  const hasPrompt = async () =>
    (await readable('StaticText')).some(({ name }) => String(name?.value).includes('at-prompt'))
  await app.until(hasPrompt, "the terminal's rows")
  await goToRow('work')
  // With Shift held, the Tab that go presses moves backwards, from the row to the button before
  // it.
  await page.keyboard.down('Shift')
  await go('button Add Workspace')
  await page.keyboard.up('Shift')
  await page.keyboard.press('Enter')
  // Asked again until it succeeds, because the question may not be open yet when the first answer
  // is sent.
  await app.until(
    async () => (await app.tell({ do: 'answer', path: join(home, 'shop') })).ok,
    'the question for a folder',
  )
  await app.until(async () => (await names()).includes('shop'), 'the project')

  await goToRow('shop')
  await go('button New terminal and more')
  await page.keyboard.press('Enter')
  await go('menuitem Claude Code', 'ArrowDown')
  await page.keyboard.press('Enter')
  await page.waitForSelector('[aria-label="Claude Code"] textarea:focus')
  await hears('textbox Terminal input, ')
  await app.until(hasAgent, 'the agent')
  await chord('m', 'Shift')
  await hears('textbox Message Claude')
  await page.keyboard.type('Mend the refunds\n')
  await isTold('Claude asks: Do you want to proceed?')
  await isTold('npm run migrate')
  expect(await hindrances(page)).toEqual([])
  // What is heard at the agent's question is kept, to prove further down that coming back from the
  // board leads to the same place.
  const asking = await heard()
  await chord('4')
  await page.waitForSelector('[data-state="waiting"]')
  expect(await hindrances(page)).toEqual([])
  await goToRow('Claude Code')
  await page.keyboard.press('Enter')
  await hears(asking)
  await page.keyboard.type('1\n')
  await page.waitForSelector('.chat-view ::-p-text(picked)')
  await page.keyboard.press('Enter')
  await isTold('Claude has answered')

  await chord('4')
  await hears('region Board')
  await goToRow('Claude Code')
  await page.keyboard.press('Enter')
  await hears('textbox Message Claude')

  await chord(',')
  await hears('textbox Search settings')
  await page.keyboard.type('show session count\n')
  await hears('switch Show Session Count')
  await page.keyboard.press('Space')
  await go('button Save')
  await page.keyboard.press('Enter')
  // The stored settings are read back, since a switch that has merely moved on screen proves
  // nothing. The dialog must be gone as well before the sidebar is used again.
  const isStored = () => page.evaluate(async () => (await api.getSettings()).showSessionCount === true)
  await app.until(isStored, 'the setting')
  await page.waitForSelector('[aria-modal]', { hidden: true })

  await goToRow('Claude Code')
  await go('button Delete session')
  await page.keyboard.press('Enter')
  const isAsked = async () =>
    (await heardQuestion()) ===
    'Terminate Session: Do you want to terminate running processes in “Claude Code”?'
  await app.until(isAsked, 'the question')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await app.until(async () => !(await names()).includes('Claude Code'), 'the session to end')
  // After a deletion the focus has to land on a row of the sidebar. If it were lost with the
  // deleted row, someone without a mouse would have to start over.
  const inList = 'aside [data-row-button]:focus'
  await page.waitForSelector(inList)

  await goToRow('shop')
  await go('button Delete workspace')
  await page.keyboard.press('Enter')
  // This has to come before the search for Delete: "button Delete workspace", which had the focus
  // until now, begins with the same words and would end that search at once.
  await hears('button Cancel')
  await go('button Delete')
  await page.keyboard.press('Enter')
  await app.until(async () => !(await names()).includes('shop'), 'the project to go')
  await page.waitForSelector(inList)
})
