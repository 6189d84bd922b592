/*
 * Types, clicks and drops into the message box as a person would, and reads the result from the
 * box or from the section around it. Before each test the page is loaded anew with an empty
 * localStorage, so that no draft carries over. A test then takes a section by its heading through
 * face(), whose helpers look inside that section alone. A message that was sent shows up there
 * behind a name, as in "Price rounding: a", and that is how the tests see it.
 */
import type { ElementHandle, Page } from 'puppeteer-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { eventually } from '../test/eventually'
import { edit, PRIMARY } from './keys'
import { openPiecePage, type PiecePage } from './piece-page'

/** The chat's message box in a real browser, on the page that shows it with an example conversation behind it. */

let pieces: PiecePage
let page: Page

beforeAll(async () => {
  pieces = await openPiecePage('chat-pieces')
  page = pieces.page
})
afterAll(() => pieces?.close())

beforeEach(async () => {
  await page.evaluate(() => localStorage.clear())
  await page.reload()
  // The first box takes the keyboard a moment after it was drawn, if nothing else has it then.
  await page.waitForSelector('textarea')
  await page.evaluate(() => new Promise(resolve => setTimeout(resolve, 200)))
})

/** One message box of the page, by the heading over it. */
async function face(title: string) {
  // The handles belong to the elements drawn at this moment. After a reload they point to nothing
  // on the page, so face() has to be called again.
  const section = (await page.waitForSelector(`xpath/.//section[h2="${title}"]`)) as ElementHandle<Element>
  const box = (await section.$('textarea'))!
  const part = async (selector: string) => (await section.waitForSelector(selector))!
  return {
    box,
    part,
    press: async (selector: string) => (await part(selector)).click(),
    text: () => box.evaluate(element => element.value),
    shows: (text: string) =>
      page.waitForFunction((element, wanted) => element.textContent.includes(wanted), {}, section, text),
    // With a string, toMatch() asks only whether the box contains it. Where the whole text
    // matters, the tests pass a pattern with ^ and $.
    holds: (text: string | RegExp) =>
      eventually(async () => expect(await box.evaluate(element => element.value)).toMatch(text)),
  }
}

test('a message of many lines is written, finds a command, a session and a file, and is sent once', async () => {
  const { box, part, text, shows, holds } = await face('Two sessions')
  await box.focus()
  await page.keyboard.type('/rev')
  await part('[role="option"]')
  // With /rev still unfinished, Enter takes the option and sends nothing. Undo then has to give
  // back exactly what was typed.
  await page.keyboard.press('Enter')
  await holds('/review ')
  await edit(page, 'Undo')
  await holds(/^\/rev$/)
  await page.keyboard.press('End')
  await part('[role="option"]')
  await page.keyboard.press('Tab')
  await holds('/review ')
  await page.keyboard.type('with @payo')
  await part('[role="option"][aria-selected="true"]')
  await page.keyboard.press('Tab')
  await holds('/review with Payout report (orvane://session/1c9f03aa) ')
  await page.keyboard.type('and @notes')
  await shows('My Notes.md')
  await page.keyboard.press('Enter')
  const lineHeight = 22
  const height = () => box.evaluate(element => element.clientHeight)
  const before = await height()
  await page.keyboard.down('Shift')
  for (let line = 2; line <= 12; line++) await page.keyboard.press('Enter')
  await page.keyboard.up('Shift')
  // Eleven line breaks make twelve lines, but the box stops growing at ten: 10 * 22 + 6 = 226.
  // Before them it was below 4 * 22 = 88.
  expect(await height()).toBe(10 * lineHeight + 6)
  expect(before).toBeLessThan(4 * lineHeight)
  await page.keyboard.type('last')

  const message = await text()
  expect(message).toMatch(/^\/review with Payout report \(.*\) and @"My Notes.md" \n{11}last$/)
  // Held down, the key must not send again.
  await page.keyboard.down('Enter')
  // A second down without an up in between counts as the repeat of a held key.
  await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')
  await shows(`Price rounding: ${message.trim()}`)
  expect(await text()).toBe('')

  // Written out, a command needs no choosing.
  await page.keyboard.type('/pr-review')
  await part('[role="option"]')
  await page.keyboard.press('Enter')
  await shows('Price rounding: /pr-review')
})

test('drafts stay with their sessions, also over a reload, and a refused message comes back to its own', async () => {
  const before = await face('Two sessions')
  await before.box.focus()
  await page.keyboard.type('refuse this')
  // Looked up beforehand, so that the press of Enter and the click can go out together.
  const other = await (await before.part('fieldset[aria-label="Session"] button:last-child')).clickablePoint()
  // The refusal comes after this, also on a busy machine.
  await Promise.all([page.keyboard.press('Enter'), page.mouse.click(other.x, other.y)])
  const { box, press, holds } = await face('Two sessions')
  await box.focus()
  await page.keyboard.type('for the mails')
  // The box holds these words already, so the check alone would pass at once. The pause gives the
  // refused message time to turn up in the wrong session.
  await new Promise(resolve => setTimeout(resolve, 500))
  await holds('for the mails')
  await press('fieldset[aria-label="Session"] button:first-child')
  const first = await face('Two sessions')
  await first.holds('refuse this')
  await first.shows('The agent is asking a question.')

  await page.reload()
  await (await face('Two sessions')).holds('refuse this')
})

test('pictures come by paste and by drop, and go with the message by name', async () => {
  const { box, part, shows } = await face('Two sessions')
  // Paste and drop are made up inside the page, with files built from strings. One letter gives
  // one byte, which fits because atob() yields letters with codes from 0 to 255. The first file
  // calls itself a PNG but holds just the word "damaged", so it can't be drawn.
  await box.evaluate(element => {
    const picture = 'R0lGODlhAQABAIAAAAUEBAAAACwAAAAAAQABAAACAkQBADs='
    const filesIn = (name: string, content: string) => {
      const data = new DataTransfer()
      const bytes = Uint8Array.from(content, letter => letter.charCodeAt(0))
      data.items.add(new File([bytes], name, { type: 'image/png' }))
      return data
    }
    const options = { bubbles: true, cancelable: true }
    element.dispatchEvent(
      new ClipboardEvent('paste', { ...options, clipboardData: filesIn('pasted.png', 'damaged') }),
    )
    const dataTransfer = filesIn('dropped one.png', atob(picture))
    element.dispatchEvent(new DragEvent('dragover', { ...options, dataTransfer }))
    element.dispatchEvent(new DragEvent('drop', { ...options, dataTransfer }))
  })
  await part('[title="/tmp/orvane-chat/dropped one.png"] img')
  // What can't be drawn has a sign in its place.
  await part('[title="/tmp/orvane-chat/pasted.png"] > svg')
  await page.keyboard.press('Enter')
  // The path with a space is put in quotes, and the pictures keep the order in which they came.
  await shows('Price rounding: @/tmp/orvane-chat/pasted.png @"/tmp/orvane-chat/dropped one.png"')
})

test('dictated words are kept with Enter and dropped with Escape', async () => {
  const { box, press, part, holds, text } = await face('Two sessions')
  await box.focus()
  await page.keyboard.type('First.')
  await press('[aria-label="Dictate"]')
  await part('[aria-label="Stop dictation"]')
  await holds(/^First\. Give old/)
  // Letters typed while dictation runs don't enter the text, and Enter ends it instead of sending.
  // The pattern below allows nothing besides "First." and the dictated sentence.
  await page.keyboard.type('not heard')
  await page.keyboard.press('Enter')
  await holds(/^First\. Give old refunds a key\.$/)
  await press('[aria-label="Dictate"]')
  await holds(/key\. Give old/)
  // Goes back to the text from before the second dictation, with the words of the first kept.
  await page.keyboard.press('Escape')
  await part('[aria-label="Dictate"]')
  expect(await text()).toBe('First. Give old refunds a key.')
})

test('Escape in a panel over the box closes the panel and doesn’t stop the agent', async () => {
  const { part, press, shows } = await face('The agent works')
  await (await part('textarea')).focus()
  await press('[aria-haspopup="dialog"]')
  const panel = await part('[role="dialog"]')
  await page.keyboard.press('Escape')
  // The panel has to be gone before Escape is pressed again, or that press could go to the panel
  // as well.
  await page.waitForFunction(element => !element.isConnected, {}, panel)
  await page.keyboard.press('Escape')
  // Only this one asked.
  await shows('The agent is not working.')
})

test('the agent’s effort is one press away, and the keyboard comes back to the message', async () => {
  const { box, part, press } = await face('Two sessions')
  await box.focus()
  await press('[data-effort]')
  const level = () => page.evaluate(() => document.activeElement!.textContent)
  expect(await level()).toBe('high')
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('Enter')
  // The first Enter only moves on to the button that confirms; the second one, below, presses it.
  expect(await level()).toBe('Use xhigh effort')
  const panel = await part('[role="dialog"]')
  await page.keyboard.press('Enter')
  await page.waitForFunction(element => !element.isConnected, {}, panel)
  expect(await box.evaluate(element => element === document.activeElement)).toBe(true)
})

test.each([
  // The keys pressed after "a", then what the box holds and what was sent.
  ['Two sessions', ['Alt', 'Enter'], 'a', null],
  ['Two sessions', ['Shift', 'Enter'], 'a\n', null],
  ['Two sessions', [PRIMARY, 'Enter'], '', 'Price rounding: a'],
  ['Enter starts a line', ['Enter'], 'a\n', null],
  ['Enter starts a line', [PRIMARY, 'Enter'], '', 'Enter starts a line: a'],
  ['On a phone', ['Enter'], 'a\n', null],
] as const)('%s: %j', async (title, keys, left, sent) => {
  const { box, text, shows } = await face(title)
  await box.focus()
  await page.keyboard.type('a')
  // The keys all go down before one is let go, so a modifier is still held when Enter arrives.
  for (const key of keys) await page.keyboard.down(key)
  for (const key of keys) await page.keyboard.up(key)
  expect(await text()).toBe(left)
  if (sent) await shows(sent)
})

test('an input method ends a word with Enter without sending', async () => {
  const { box, text } = await face('Two sessions')
  await box.focus()
  const client = await page.createCDPSession()
  // Leaves a word unfinished in the box, as an input method does. Enter then belongs to that word;
  // sending would have emptied the box.
  await client.send('Input.imeSetComposition', { text: 'にほ', selectionStart: 2, selectionEnd: 2 })
  await page.keyboard.press('Enter')
  expect(await text()).toContain('にほ')
})

test('words in a chat are opened by their own menu, which says when that fails', async () => {
  const { part } = await face('Words')
  // Looks over the whole page, so an empty list means that no menu is open.
  const entries = () => page.$$eval('[role="menuitem"]', items => items.map(item => item.textContent))
  const code = await part('p code:last-child')
  await code.click({ button: 'right' })
  expect(await entries()).toContain('Open as Link')
  const press = async (words: string) => {
    const entry = await page.waitForSelector(`xpath/.//*[@role="menuitem"][contains(., "${words}")]`)
    await entry!.click()
  }
  await press('Open in Editor')
  await page.waitForSelector('xpath/.//*[contains(., "“www.example.com/refunds” could not be opened.")]')
  expect(await entries()).toEqual([])
  // In a block, only words that were picked have a menu.
  await (await part('pre code')).click({ button: 'right' })
  expect(await entries()).toEqual([])

  await (await part('p code')).click({ button: 'right' })
  await press('Comment in chat')
  // The words land in the box of another section, behind the > of a quotation.
  await (await face('Two sessions')).holds('> src/payments/queue.ts:48')
})
