/*
 * Writes, reloads, deletes and merges the memo of one session and compares what the page shows
 * with what the main process has stored. One long test carries the same memo through its steps, so
 * each relies on the text the last one left. Others write through `writeElsewhere` while the
 * person is typing, and neither side may lose words. The end covers saving when the disk refuses
 * and when the application quits.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { TestApplication } from './application'
import { pressShortcut } from './keys'

let app: TestApplication
let page: Page
let home: string

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), 'orvane-memo-'))
  app = await TestApplication.start({ env: { ORVANE_HOME: home } })
  await show()
})
afterEach(async () => {
  await app.dispose()
  rmSync(home, { recursive: true })
})

async function show(): Promise<void> {
  page = await app.page()
}

/**
 * A label can occur in hidden parts of the page as well, so the search is limited to what is
 * visible.
 */
const click = async (name: string) =>
  (await page.waitForSelector(`[data-visible="true"] [aria-label="${name}"]`))!.click()

/**
 * Waits for the text field and for its focus, so keys typed afterwards reach the memo and not the
 * terminal.
 */
const writing = () => page.waitForSelector('textarea[aria-label="Memo"]:focus')
const textOf = () => page.$eval('[aria-label="Session Memo"] [aria-label="Memo"]', text => text.textContent)
/**
 * Asks for the records instead of reading the screen. The first page is stored in `memo` and any
 * others in `memoPages`, which can be absent; together they form one list.
 */
const storedPages = () =>
  page.evaluate(async () => {
    const [session] = (await api.getWorkspaces())[0]!.sessions
    return [session!.memo, ...(session!.memoPages ?? [])]
  })

test('a memo takes notes beside a terminal and keeps them', async () => {
  await (await page.waitForSelector('::-p-text(Open Terminal)'))!.click()
  await page.waitForSelector('.xterm-helper-textarea:focus')
  await pressShortcut(page, 'toggleMemo')
  await writing()
  // An empty page that was left can be written in all the same.
  await page.click('.xterm')
  await page.waitForSelector('.xterm-helper-textarea:focus')
  await page.click('textarea[aria-label="Memo"]')
  const address = 'https://docs.example.com/payments/guides/idempotent-refunds'
  await page.keyboard.type(`First ${address}.`)
  await pressShortcut(page, 'memoNewPage')
  await page.waitForFunction(() => document.body.textContent.includes('2 / 2'))
  await writing()
  await page.keyboard.type('Second')

  // Not half a second later, the page loads anew.
  await page.reload()
  await show()
  expect(await storedPages()).toEqual([`First ${address}.`, 'Second'])

  // What nobody writes in has short links, which open outside.
  await click('Session Memo')
  await writing()
  await page.click('.xterm')
  // The link is shortened to its host and last part, and the full stop stays outside it. The title
  // still holds the complete address.
  expect(await textOf()).toBe('First docs.example.com/…/idempotent-refunds.')
  await (await page.waitForSelector(`[title="${address}"]`))!.click()
  await app.until(
    async () => JSON.stringify(await app.tell({ do: 'recorded' })).includes(address),
    'the link',
  )
  // The offset aims below the line with the link, because a click on the link would open it
  // instead of starting to write.
  await page.click('section[aria-label="Session Memo"] div[aria-label="Memo"]', { offset: { x: 40, y: 100 } })
  await writing()

  // A page with text takes two presses.
  await click('Delete this page')
  await page.waitForSelector('[aria-label="Click again to delete this page"]')
  // What has just become another question takes no press.
  await new Promise(resolve => setTimeout(resolve, 450))
  await click('Click again to delete this page')
  await page.waitForFunction(() => !document.body.textContent.includes('1 / 2'))
  await app.until(async () => (await storedPages()).join() === 'Second', 'the page that is left')

  const { url, token } = await page.evaluate(async () => {
    const [workspace] = await api.getWorkspaces()
    // Port 0 lets the system pick a free port, so the address has to be taken from the answer.
    const { url, token } = await api.setControlApi({ enabled: true, port: 0, aiFolderName: 'AI' })
    return { url: `${url}/v1/sessions/${workspace!.sessions[0]!.id}/rename`, token }
  })
  /** Others write into the record, and then tell of it. */
  const writeElsewhere = async (pages: string[], base?: string[]) => {
    // `base` is the text the writer started from. With it, a change from `First ask.` to `Do ask.`
    // can be told apart from lines the writer did not know about.
    await page.evaluate(
      async ([first, ...more], base) => {
        const [workspace] = await api.getWorkspaces()
        await api.updateSessionMemo(workspace!.id, workspace!.sessions[0]!.id, first!, more, base)
      },
      pages,
      base,
    )
    // The rename matters less for the name than for the news: after it, the page takes in the memo
    // that was just written.
    const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
    await fetch(url, { method: 'POST', headers, body: '{"name":"Notes"}' })
  }
  const shows = (text: string) =>
    page.waitForFunction(
      text => document.querySelector('section[aria-label="Session Memo"]')?.textContent.includes(text),
      {},
      text,
    )
  await writeElsewhere(['Gone soon', 'Call Mina'])
  await shows('1 / 2')

  // Who writes goes on where they were, also when that is another page now.
  await click('Next page')
  await page.click('section[aria-label="Session Memo"] [aria-label="Memo"]')
  await writing()
  await page.keyboard.press('Home')
  await page.keyboard.type('Then ')
  await app.until(async () => (await storedPages())[1] === 'Then Call Mina', 'what was written')
  // Two pages become one, and the line being written moves down by one. The cursor has to stay
  // behind `Then `, where `quickly ` is typed next.
  await writeElsewhere(['First ask.\nThen Call Mina'])
  await shows('First ask.')
  await page.keyboard.type('quickly ')
  await app.until(
    async () => (await storedPages()).join('|') === 'First ask.\nThen quickly Call Mina',
    'both texts',
  )

  // A syllable in the making stays as it is.
  const devtools = await page.createCDPSession()
  // Composes text as an input method does: the unfinished syllable is replaced from step to step
  // until `insertText` settles it.
  const compose = (text: string) =>
    devtools.send('Input.imeSetComposition', { text, selectionStart: 1, selectionEnd: 1 })
  await compose('ㅎ')
  await compose('하')
  // This writer knows nothing of the second line. Its change to the first has to come in while the
  // composition goes on, and the syllable must neither break off nor appear twice.
  await writeElsewhere(['Do ask.'], ['First ask.'])
  await app.until(async () => (await storedPages())[0]!.includes('하'), 'the syllable')
  await compose('한')
  await devtools.send('Input.insertText', { text: '한 ' })
  const both = 'Do ask.\nThen quickly 한 Call Mina'
  await app.until(async () => (await storedPages())[0] === both, 'the syllable among the words of others')
  await shows(both)

  // Whoever writes without a pause is saved, too.
  for (let written = 0; (await storedPages())[0] === both; written++) {
    expect(written).toBeLessThan(100)
    await page.keyboard.type('.', { delay: 50 })
  }
  await app.until(async () => (await storedPages())[0] === (await textOf()), 'the last of it')

  await writeElsewhere(['From an agent'])
  await shows('From an agent')
  await page.keyboard.press('Escape')
  await page.waitForSelector('.xterm-helper-textarea:focus')

  // As on a full disk.
  const inTheWay = join(app.userData, `config.json.${app.pid}.tmp`)
  // A folder with the name of the temporary file makes the write fail. The process id is part of
  // that name, so it has to be that of the running application.
  mkdirSync(inTheWay)
  await click('Session Memo')
  await writing()
  await page.keyboard.type(', kept')
  await page.waitForSelector('::-p-text(Orvane keeps trying)')
  // Nothing is typed after the folder is gone, so the text gets stored by a further attempt of the
  // application itself.
  rmdirSync(inTheWay)
  await app.until(async () => (await storedPages())[0] === 'From an agent, kept', 'what could not be saved')
  await app.tell({ do: 'answer', button: 'OK' })
  await click('Memo')
  await writing()
  await page.keyboard.type(', and my last words')
  // Quits right after the last key, without waiting for a save. The file is read directly, as
  // there is no longer a page to ask.
  await app.quit()
  expect(readFileSync(join(app.userData, 'config.json'), 'utf8')).toContain(
    'From an agent, kept, and my last words',
  )
})
