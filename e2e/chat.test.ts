/*
 * Plays a person who works with the agent through the chat of one running application, from the
 * first message to threads and tabs side by side. A small script decides by the first word of a
 * message whether the agent asks, waits, works slowly or echoes. The tests share the application
 * and its page, and they build on one another: the first leaves a half-written message in the
 * chat's box that later ones compare with, and the third begins the thread that the fourth goes on
 * with. So their order counts.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { TestApplication } from './application'
import { edit, PRIMARY, pressShortcut, pressTogether } from './keys'
import { newHome, removeHome } from './test-home'

/** What the agent does with a message depends on its first word. */
const SCRIPT = `export default async agent => {
  for (;;) {
    const text = await agent.message()
    const [word] = text.split(' ')
    if (word === 'Mend') {
      if ((await agent.choose('permission', { command: 'npm run migrate' })) !== 0) continue
      agent.files.run('npm run migrate', 'done')
      const options = [{ label: 'All of them' }, { label: 'Those of this year' }]
      const chosen = await agent.choose('question', { question: 'Which refunds?', options })
      agent.files.edit('refund.ts', 'pay()', 'payOnce()')
      if (await agent.work(600)) {
        agent.answer('Mended: **' + options[chosen].label + '** in \`notes.md\`, see https://example.com/refunds for more.')
      }
    } else if (word === 'Wait') {
      if (!(await agent.work(60_000))) agent.putBack(text)
    } else if (await agent.work(word === 'Slowly' ? 4000 : 100)) agent.answer('You said: ' + text)
  }
}`

let home: string
let app: TestApplication
let page: Page

beforeAll(async () => {
  home = newHome()
  writeFileSync(join(home, 'script.mjs'), SCRIPT)
  writeFileSync(join(home, 'notes.md'), '# Notes')
  mkdirSync(join(home, 'tmp'))
  app = await TestApplication.start({
    env: {
      HOME: home,
      TMPDIR: join(home, 'tmp'),
      ORVANE_HOME: join(home, 'orvane'),
      CLAUDE_CONFIG_DIR: '',
      ORVANE_CLAUDE_SYNC_MS: '100',
      ORVANE_AGENT_SCRIPT: join(home, 'script.mjs'),
    },
  })
  page = await app.page()
  await page.evaluate(async () =>
    api.saveSettings({ ...(await api.getSettings())!, showSessionStatus: true }),
  )
})

afterAll(async () => {
  await app.dispose()
  removeHome(home)
})

/**
 * Reads the text of the first chat in the document without its markup, so words count as
 * neighbours even when some are bold. While no chat is there, the condition is undefined and the
 * wait goes on. Words that stand there already end the wait at once.
 */
const shows = (text: string) =>
  page.waitForFunction(text => document.querySelector('.chat-view')?.textContent.includes(text), {}, text)
const press = async (selector: string) => (await page.waitForSelector(selector))!.click()
/** In the chat: the terminal behind it may show the same words. */
const pressWords = (text: string) =>
  press(`::-p-xpath(//*[contains(@class, "chat-view")]//*[text()="${text}"])`)
/**
 * With a thread open there are two such boxes. This takes the first in the document, which is the
 * chat's own; the thread's is reached through aside.
 */
const boxText = () => page.$eval('[data-testid="chat-composer"]', box => (box as HTMLTextAreaElement).value)
const write = async (text: string) => {
  await page.focus('[data-testid="chat-composer"]')
  await page.keyboard.type(text)
  await page.keyboard.press('Enter')
}

test('a person does a whole task without the terminal', async () => {
  await press('::-p-text(Open Terminal)')
  await page.waitForSelector('.xterm-helper-textarea')
  const preview = (id: string) => page.evaluate(id => api.getTerminalPreview(id, 20), id)
  const sessions = () => page.evaluate(async () => (await api.getWorkspaces()).flatMap(w => w.sessions))
  await app.until(async () => (await sessions()).length === 1, 'a session')
  const { id } = (await sessions())[0]!
  const screenShows = (text: string) =>
    app.until(async () => (await preview(id)).join('\n').includes(text), `"${text}" in the terminal`)
  // Keys sent before the shell shows its prompt could get lost, so each program is awaited by
  // words of its own. The \r is what the Enter key sends to a terminal.
  await screenShows('at-prompt>')
  await page.evaluate(id => api.writeTerminal(id, 'claude\r'), id)
  await screenShows('? for shortcuts')

  await press('[aria-label="Session view"] [aria-label="Chat"]')
  await shows('write your first message below')
  await write('Mend the refunds.')
  // The script goes on only if the choice has index 0, which is this button. Another answer would
  // skip the command and the question awaited next.
  await pressWords('Yes')
  await shows('Which refunds?')
  // The number of an option, typed into the message box, and confirmed.
  await write('2')
  // The Enter inside write() only picks the option. The one below confirms it, and has to wait
  // until the pick shows.
  await shows('picked')
  await page.keyboard.press('Enter')
  // Option 2 is index 1 in the script, hence the second label. The agent writes it between
  // asterisks, so this matches only once they have been turned into bold text.
  await shows('Mended: Those of this year')

  await press('::-p-xpath(//button[contains(., "Worked for")])')
  await press('::-p-xpath(//button[contains(., "refund.ts")])')
  await shows('payOnce()')

  await pressWords('notes.md')
  const file = '[role="dialog"][aria-label="File Preview"]'
  await page.waitForSelector(`${file} ::-p-text(Notes)`)
  // Whoever has read it goes on writing.
  await press(`${file} [aria-label^="Close"]`)
  await page.waitForSelector(file, { hidden: true })
  await page.keyboard.type('I see')
  expect(await boxText()).toBe('I see')
  await edit(page, 'SelectAll')
  await page.keyboard.press('Backspace')
  await pressWords('https://example.com/refunds')
  await app.until(async () => {
    const { opened } = await app.tell({ do: 'recorded' })
    return opened.includes('https://example.com/refunds')
  }, 'the link')

  await write('Slowly count them.')
  // A message written while the agent works is queued. Without this wait, One could be sent before
  // the work has begun.
  await shows('is working')
  await write('One')
  await write('Two')
  await shows('They send when Claude')
  // Nobody reads in less what is about to be pressed.
  await setTimeout(500)
  await press('[aria-label="Edit queued message"]')
  await app.until(async () => (await boxText()) === 'One', 'the message in the box')
  await edit(page, 'SelectAll')
  await page.keyboard.press('Backspace')
  await shows('You said: Two')
  // Until the chat has noticed that, Escape would stop nothing.
  await page.waitForFunction(() => !document.querySelector('.chat-view')?.textContent.includes('is working'))

  // This work would last a minute. Escape cuts it short, work() then yields false, and the script
  // hands the message back with putBack().
  await write('Wait for me')
  await shows('is working')
  await pressShortcut(page, 'openBoard')
  await page.waitForSelector(`[data-session-item="${id}"] [data-state="working"]`)
  // It leads back from there.
  await press('[aria-label="Session view"] [aria-label="Chat"]')
  await page.waitForSelector('[data-testid="chat-composer"]:focus')
  await page.keyboard.press('Escape')
  await app.until(async () => (await boxText()) === 'Wait for me', 'the stopped message in the box')
  await page.reload()
  // The checks below read the page once and don't wait, so the conversation must be back first.
  // That the last turn is Two shows that the stopped message has left the conversation.
  await shows('You said: Two')
  expect(await boxText()).toBe('Wait for me')
  expect(await page.$$eval('[data-turn-role="user"]', turns => turns.at(-1)!.textContent)).toBe('Two')
  await page.focus('.chat-view textarea')
  await page.keyboard.type(' no longer')
  expect(await boxText()).toBe('Wait for me no longer')

  await press('[aria-label="Session view"] [aria-label="Terminal"]')
  // The words in the chat's box are kept as a draft under this key. Changing to the terminal takes
  // them along, and the draft is gone once that is done. Typing sooner could tear the sentence
  // apart.
  const draft = () => page.evaluate(async id => (await api.getDrafts())[`chat:${id}`], id)
  await app.until(async () => (await draft()) === undefined, 'the words in the terminal')
  await page.keyboard.type(' than needed')
  await press('[aria-label="Session view"] [aria-label="Chat"]')
  await app.until(
    async () => (await boxText()) === 'Wait for me no longer than needed',
    'all words in the chat',
  )
})

test('the keys that enlarge terminals enlarge the text of chats', async () => {
  const textSize = () => page.$eval('[data-testid="chat-composer"]', box => getComputedStyle(box).fontSize)
  await page.focus('[data-testid="chat-composer"]')
  // From 14px, two steps up and one down give 15, 16 and 15; the key 0 goes back to 14. Each size
  // is awaited before the next key, so no step can hide another.
  for (const [key, size] of [
    ['=', '15px'],
    ['=', '16px'],
    ['-', '15px'],
    ['0', '14px'],
  ] as const) {
    await pressTogether(page, PRIMARY, key)
    await app.until(async () => (await textSize()) === size, `text of ${size}`)
  }
})

test('a thread has a memo of its own', async () => {
  await page.waitForSelector('[aria-label="Reply in thread"]')
  await page.$$eval('[aria-label="Reply in thread"]', all => (all.at(-1) as HTMLElement).click())
  // Whoever begins one writes in it next.
  await page.waitForSelector('aside [placeholder="Reply in thread…"]:focus')
  await pressShortcut(page, 'toggleMemo')
  await page.waitForSelector('aside textarea[aria-label="Memo"]:focus')
  await page.keyboard.type('Ask support')
  // Yields one entry for each session, empty where there is no memo. ",Ask support" therefore
  // means two sessions: the chat without a memo, then its thread with one.
  const memos = () =>
    page.evaluate(async () => (await api.getWorkspaces()).flatMap(w => w.sessions).map(s => s.memo ?? ''))
  await app.until(async () => (await memos()).join() === ',Ask support', "the thread's memo")
  // Back to where the thread is written.
  await page.keyboard.press('Escape')
  await page.waitForSelector('aside [data-testid="chat-composer"]:focus')
})

test('a thread goes on beside its chat, which stays as it is', async () => {
  await page.focus('aside [data-testid="chat-composer"]')
  await page.keyboard.type('And the mails?')
  await page.keyboard.press('Enter')
  await page.waitForFunction(() =>
    /You said: .*And the mails\?/.test(document.querySelector('aside[aria-label^="Thread:"]')!.textContent),
  )
  await page.keyboard.press('Escape')
  await page.waitForFunction(() => !document.querySelector('aside[aria-label^="Thread:"]'))
  await shows('2 replies')
  expect(await page.$eval('.chat-view', chat => chat.textContent)).not.toContain('And the mails?')
  expect(await boxText()).toBe('Wait for me no longer than needed')
  await page.waitForSelector('[data-testid="chat-composer"]:focus')

  // The list of all threads leads to it, and to where it is written.
  await pressShortcut(page, 'viewList')
  await press('[aria-label="Threads"]')
  await press(`[aria-label$="beside its parent's chat"]`)
  // Here the panel itself has the keyboard, not its box. The letters typed next must find their
  // way into the box all the same.
  await page.waitForSelector('aside[aria-label^="Thread:"]:focus')
  await page.keyboard.type('Thanks')
  await page.waitForFunction(() =>
    document
      .querySelector<HTMLTextAreaElement>('aside [data-testid="chat-composer"]')
      ?.value.includes('Thanks'),
  )
  expect(await boxText()).toBe('Wait for me no longer than needed')
  for (let letter = 0; letter < 6; letter++) await page.keyboard.press('Backspace')
  await page.keyboard.press('Escape')
  await pressShortcut(page, 'viewFolders')
})

test('what somebody writes to a thread that an agent closes stays out of the chat', async () => {
  const { url, discoveryPath } = await page.evaluate(() =>
    api.setControlApi({ enabled: true, port: 0, aiFolderName: 'AI' }),
  )
  const { token } = JSON.parse(readFileSync(discoveryPath!, 'utf8'))
  const sessions = () => page.evaluate(async () => (await api.getWorkspaces()).flatMap(w => w.sessions))
  // Noted before the thread exists, so the one id that isn't among these is the thread's.
  const before = (await sessions()).map(({ id }) => id)
  await page.$eval('[aria-label="Reply in thread"]', button => (button as HTMLElement).click())
  await page.waitForSelector('aside [placeholder="Reply in thread…"]:focus')
  await page.keyboard.type('Only for ')
  const thread = (await sessions()).find(({ id }) => !before.includes(id))!
  const headers = { Authorization: `Bearer ${token}` }
  await fetch(`${url}/v1/sessions/${thread.id}`, { method: 'DELETE', headers })
  await page.waitForFunction(() => !document.querySelector('aside[aria-label^="Thread:"]'))
  // Eleven keys, 50 ms apart, go on for about half a second after the thread is gone, as from
  // somebody who hasn't noticed yet. Had they reached the chat's box, its text would be longer or,
  // after the last Enter, sent and empty.
  for (const letter of 'the thread\n') {
    await page.keyboard.type(letter)
    await setTimeout(50)
  }
  expect(await boxText()).toBe('Wait for me no longer than needed')
  await press('[data-testid="chat-composer"]')
})

test('in a small window, none of the buttons above a chat lies under another', async () => {
  await page.setViewport({ width: 600, height: 500 })
  // A button counts as covered when the point at its centre belongs neither to it nor to something
  // inside it, such as an icon. A centre outside the window counts as well, since
  // elementFromPoint() gives null there and contains(null) is false.
  const covered = await page.$$eval('main > header button', buttons =>
    buttons
      .filter(button => {
        const { x, y, width, height } = button.getBoundingClientRect()
        return (
          button.checkVisibility() &&
          !button.contains(document.elementFromPoint(x + width / 2, y + height / 2))
        )
      })
      .map(button => button.ariaLabel ?? button.textContent),
  )
  // Comes before the expectation, so a failure doesn't leave the small window to the tests that
  // follow.
  await page.setViewport(null)
  expect(covered).toEqual([])
})

test('side by side with a terminal, a chat that is used is what shortcuts mean', async () => {
  const chooseInTab = async (tab: string, entry: string) => {
    await (await page.waitForSelector(`[role="tab"]${tab}`))!.click({ button: 'right' })
    await press(`::-p-text(${entry})`)
  }
  const isInUse = (name: string) =>
    page.waitForFunction(
      name => document.querySelector('[role="tab"][aria-selected="true"]')!.textContent === name,
      {},
      name,
    )
  await chooseInTab('', 'Keep Open')
  await press('::-p-xpath(//button[contains(., "2 replies")])')
  await press('aside [title="Open as session"]')
  await isInUse('Main · thread')
  await chooseInTab('[aria-selected="false"]', 'Open Side by Side')
  await press('section[aria-label="Main · thread"] .xterm-screen')
  await isInUse('Main · thread')
  await press('section[aria-label="Main"] [data-testid="chat-composer"]')
  await isInUse('Main')
})

test('the keyboard gets into a chat from the search, and never behind it', async () => {
  const before = await boxText()
  await press('button[title^="Search projects and sessions"]')
  await page.waitForSelector('aside input:focus')
  await page.keyboard.type('Main\n!')
  await app.until(async () => (await boxText()) === `${before}!`, 'the letter after Enter in the chat')
  // Xterm takes its keys from this field. focus() leaves the keyboard where it was if the field
  // can't take it, so comparing afterwards shows whether keys could get behind the chat.
  const isReached = await page.$eval('section[aria-label="Main"] .xterm-helper-textarea', input => {
    ;(input as HTMLElement).focus()
    return document.activeElement === input
  })
  expect(isReached).toBe(false)
})
