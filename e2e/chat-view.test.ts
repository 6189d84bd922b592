/*
 * Shows a chat in a browser over an example conversation and plays the agent's part through the
 * page's global `conversation`. Tests change its state with `change`, read what the view asked of
 * it from `calls`, and replace single methods to delay, refuse or hold an answer. The tests share
 * one page, and loading a scene replaces the document, so such replacements end with the test. The
 * size of the window outlives a load, which is why tests that change it set it back. Most checks
 * poll, since the view draws after the conversation has changed.
 */
import type { Page, Point } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { ConversationSnapshot } from '../src/shared/conversation/snapshot'
import type { TurnPart } from '../src/shared/conversation/turns'
import { eventually } from '../test/eventually'
import { hindrances } from './hindrances'
import { openPiecePage, type PiecePage } from './piece-page'

/** A chat in a real browser, over an example conversation that the tests lead. */

declare const conversation: {
  /**
   * One entry for each recorded call: the method's name, then its arguments.
   */
  calls: unknown[][]
  /**
   * Takes just the fields that become different, such as `{ prompt: null }`.
   */
  change(change: Partial<ConversationSnapshot>): void
}

let pieces: PiecePage
let page: Page

beforeAll(async () => {
  pieces = await openPiecePage('conversation')
  page = pieces.page
})
// Runs also when the page could not be opened, and then there is nothing to close.
afterAll(() => pieces?.close())

/**
 * Returns once the message box has the keyboard, so that a test can type at once. A scene in which
 * the box doesn't take it would wait here in vain.
 */
async function show(scene: string): Promise<void> {
  await page.goto(`${pieces.address}?${scene}`)
  await page.evaluate(() => localStorage.clear())
  await page.waitForSelector('[data-turn]')
  await page.waitForFunction(() => document.activeElement?.matches('.chat-view textarea'))
}

const calls = () => page.evaluate(() => conversation.calls)
/**
 * The name has to be the button's whole accessible name. The button may still be on its way.
 */
const press = async (name: string) => {
  const button = await page.waitForSelector(`::-p-aria([name="${name}"][role="button"])`)
  await button!.click()
}
/** The time itself is the rule: what has just come takes no press. */
const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))
const chatText = () => page.$eval('.chat-view', view => view.textContent)

/** How far the text lies above the end of the chat's area. */
const belowEnd = () =>
  page.evaluate(() => {
    // The area that scrolls is two levels above the group of turns; a change to that nesting has
    // to be followed here.
    const { scrollHeight, scrollTop, clientHeight } =
      document.querySelector('[data-turn-group]')!.parentElement!.parentElement!
    // With a content of 5000, scrolled by 4200 in an area of 800, this is 0: the end. Tests allow
    // less than 2 for rounding.
    return Math.round(scrollHeight - scrollTop - clientHeight)
  })

/** Where a turn begins on the screen, to about a pixel. */
const topOf = (turn: number) =>
  page.evaluate(
    turn => Math.round(document.querySelector(`[data-turn="${turn}"]`)!.getBoundingClientRect().top),
    turn,
  )

/** The agent says one thing more. */
const say = (text: string) => add({ kind: 'text', text })

const add = (part: TurnPart) =>
  page.evaluate(async part => {
    // The declaration above leaves out `getConversation`, hence the cast.
    const { conversation: example } = globalThis as unknown as {
      conversation: { getConversation(id: string, limit: number): Promise<ConversationSnapshot> }
    }
    // `change` puts the whole list in place of the old one, so it has to be read with a limit
    // beyond its length, or earlier turns would be dropped.
    const { turns } = await example.getConversation('any', 10_000)
    const ts = new Date().toISOString()
    conversation.change({ turns: [...turns, { role: 'assistant', ts, parts: [part] }] })
  }, part)

test('follows its end until the person reads further up, and keeps what they read in its place', async () => {
  await show('long')
  // Enough paragraphs to push the end well beyond the area, so that staying there takes scrolling.
  await say('One more thing.\n\n'.repeat(30))
  await eventually(async () => expect(await chatText()).toContain('One more thing.'))
  await eventually(async () => expect(await belowEnd()).toBeLessThan(2))

  await page.keyboard.press('PageUp')
  await page.keyboard.press('PageUp')
  // The button stands for the view having noticed that the person left the end. Without this wait,
  // the next text could still be followed.
  await page.waitForSelector('[aria-label="Jump to the latest message"]')
  const read = 448
  const top = await topOf(read)
  await say('And another.')
  // The place counts only after the new text is drawn, as it would be unchanged before that
  // anyway.
  await eventually(async () => expect(await chatText()).toContain('And another.'))
  expect(Math.abs((await topOf(read)) - top)).toBeLessThan(2)

  await page.$eval('[data-turn]', turn => turn.parentElement!.parentElement!.parentElement!.scrollTo(0, 0))
  const first = Number(await page.$eval('[data-turn]', turn => turn.getAttribute('data-turn')))
  // 200 earlier turns have to exist for the step below: if the first shown is 250, the button
  // brings turn 50.
  expect(first).toBeGreaterThan(200)
  await eventually(async () => expect(await topOf(first)).toBeGreaterThan(0))
  const before = await topOf(first)
  await press('Show earlier')
  await page.waitForSelector(`[data-turn="${first - 200}"]`)
  // Turns put in above would push this one far down unless the view scrolls by their height. The
  // allowance is for heights that settle while they are drawn.
  await eventually(async () => expect(Math.abs((await topOf(first)) - before)).toBeLessThan(40))

  await press('Jump to the latest message')
  await eventually(async () => expect(await belowEnd()).toBeLessThan(2))
})

test('an agent is at work from the step that it begins, whether or not its screen says so', async () => {
  await show('long')
  const step: TurnPart = { kind: 'tool', name: 'Bash', summary: 'npm test', input: '', output: '' }
  // A finished step alone is no work in progress.
  await add({ ...step, state: 'ok' })
  await eventually(async () => expect(await chatText()).toContain('1 command'))
  expect(await chatText()).not.toContain('is working')
  await add({ ...step, state: 'pending' })
  await page.waitForSelector('::-p-text(is working)')
  // The test changes nothing in between: the view itself stops believing in a pending step that
  // nothing else confirms.
  await page.waitForFunction(() => !document.body.textContent!.includes('is working'))
})

test('stays at its end when it grows before it hears that it has gone there', async () => {
  await show('long')
  // Growth and event come in one go, so the handler hears of a scroll while the end has already
  // moved 1000 px away. It must not take that for a person who scrolled up.
  await page.$eval('[data-turn-group]', ({ parentElement: column }) => {
    column!.insertAdjacentHTML('beforeend', '<p style="height: 1000px">As turns do that are drawn late.</p>')
    column!.parentElement!.dispatchEvent(new Event('scroll'))
  })
  await eventually(async () => expect(await belowEnd()).toBeLessThan(2))
})

test('follows a conversation that begins anew, wherever the person was in the one before', async () => {
  await show('long')
  // From the top the view no longer follows, and the new conversation has to undo that.
  await page.$eval('[data-turn]', turn => turn.parentElement!.parentElement!.parentElement!.scrollTo(0, 0))
  await page.waitForSelector('[aria-label="Jump to the latest message"]')
  await page.evaluate(() => conversation.change({ turns: [] }))
  await page.waitForSelector('[aria-label="Jump to the latest message"]', { hidden: true })
  // Longer than the area, otherwise the end would be in sight without any following.
  await say('One thing.\n\n'.repeat(60))
  await eventually(async () => expect(await chatText()).toContain('One thing.'))
  await eventually(async () => expect(await belowEnd()).toBeLessThan(2))
})

test('who goes to the end while earlier turns are on their way stays there', async () => {
  await show('long')
  const first = Number(await page.$eval('[data-turn]', turn => turn.getAttribute('data-turn')))
  await page.evaluate(() => {
    const example = conversation as unknown as {
      getConversation(id: string, limit: number): Promise<unknown>
    }
    const read = example.getConversation
    // Half a second for each read leaves time to press the other button while the earlier turns
    // are still loading.
    example.getConversation = async (...args) => {
      await new Promise(resolve => setTimeout(resolve, 500))
      return read(...args)
    }
  })
  await press('Show earlier')
  // Proves that the read is still under way when the next press comes.
  expect(await chatText()).toContain('Loading…')
  await press('Jump to the latest message')
  // Only now are the earlier turns put in above, which must not pull the person from the end.
  await page.waitForSelector(`[data-turn="${first - 200}"]`)
  await eventually(async () => expect(await belowEnd()).toBeLessThan(2))
  await say('One more thing.\n\n'.repeat(30))
  // Each read takes half a second here.
  await eventually(async () => expect(await chatText()).toContain('One more thing.'))
  await eventually(async () => expect(await belowEnd()).toBeLessThan(2))
})

test('a thread speaks of its own turns only', async () => {
  await show('long&thread')
  // The full conversation shows far more turns than this, so a small number means that just the
  // thread's own are there.
  expect(await page.$$eval('[data-turn]', turns => turns.length)).toBeLessThan(12)
  expect(await chatText()).not.toContain('Showing the last')
  await press('Find in Chat')
  await page.keyboard.type('area')
  // The count of matches depends on the text, but the search has to start at the first one.
  await eventually(async () => expect(await chatText()).toMatch(/1 \/ \d+/))
  expect(await chatText()).not.toContain('shown turns')
})

test('leads back to what the person wrote, however far above', async () => {
  await show('long')
  await press('Go to: Message 376: mend the area of shape 376.')
  // A jump over hundreds of turns relies on heights that are not all measured yet, so it only has
  // to land near the top.
  await eventually(async () => expect(Math.abs(await topOf(376))).toBeLessThan(30))
  // The beginning "Message 37" also fits neighbours such as 375 or 377, since the mark may be on
  // one of them.
  await page.waitForSelector('[aria-label="Your messages"] [aria-current][title^="Message 37"]')
  // In a narrow chat, it would cover the button that sends.
  const size = page.viewport()!
  await page.setViewport({ width: 600, height: 360 })
  await page.waitForSelector('[aria-label="Your messages"]', { hidden: true })
  await page.setViewport(size)
})

// Measures inside the page, because a trip between test and browser for each step would let
// drawing slip in unnoticed.
test('whoever scrolls or pages up finds the line that was read where it belongs', async () => {
  await show('long')
  const strays = await page.evaluate(async () => {
    const area = document.querySelector('[data-turn-group]')!.parentElement!.parentElement!
    const { left, top, width, height } = area.getBoundingClientRect()
    const frames = async (count: number) => {
      for (let frame = 0; frame < count; frame++) await new Promise(requestAnimationFrame)
    }
    const strays: number[] = []
    for (let step = 0; step < 60; step++) {
      // Steps of 240 px alternate with nearly a whole area, as a wheel and the page key do.
      const by = step % 2 === 0 ? 240 : height - 20
      // The element near the upper edge stands for the line being read.
      const read = document.elementFromPoint(left + width / 2, top + 30)!
      const before = read.getBoundingClientRect().top
      area.scrollBy(0, -by)
      // Turns that come into sight are drawn, and their heights corrected, within the next frames.
      await frames(6)
      // Scrolling up by 240 should move a line from 130 to 370, which gives 0. If it ends at 420,
      // the turns above have pushed it 50 px too far.
      strays.push(Math.round(read.getBoundingClientRect().top - before - by))
    }
    return strays
  })
  expect(strays.filter(stray => Math.abs(stray) > 20)).toEqual([])
})

test('a match that is looked for comes into sight, however far above', async () => {
  await show('long')
  await press('Find in Chat')
  for (const turn of [262, 300, 348, 406, 444]) {
    // Selects the former words, so that typing replaces them.
    await page.$eval('search input', field => (field as HTMLInputElement).select())
    // Only its last letter tells it from others.
    await page.keyboard.type(`shape ${turn}`)
    await eventually(async () => expect(await chatText()).toContain('1 / 1'))
    // The count can be right before the scrolling has come to rest.
    await pause(300)
    const place = await page.evaluate(turn => {
      const area = document.querySelector('[data-turn-group]')!.parentElement!.parentElement!
      const row = document.querySelector(`[data-turn="${turn}"]`)!
      // As a share of the area's height: a row that begins 320 px down in an area of 800 gives
      // 0.4. Below 0 it begins above the area, and near 1 hardly any of it is seen.
      return (row.getBoundingClientRect().top - area.getBoundingClientRect().top) / area.clientHeight
    }, turn)
    expect(place, String(turn)).toBeGreaterThan(0)
    expect(place, String(turn)).toBeLessThan(0.9)
  }
})

test('who folds a long text stays beside it', async () => {
  await show('long')
  const lines = Array.from({ length: 200 }, (_, line) => `line ${line}`).join('\n')
  // The paragraphs after the code give the chat an end far below the fold, to which it must not
  // jump.
  await say(`\`\`\`\n${lines}\n\`\`\`\n${'One more thing.\n\n'.repeat(100)}`)
  const fold = await page.waitForSelector('.chat-md-code-fold')
  // Opens first, then closes: closing takes away the height of most of the 200 lines at once.
  for (const isOpen of [true, false]) {
    await fold!.click()
    await page.waitForSelector(`.chat-md-code-fold[aria-expanded="${isOpen}"]`)
  }
  await pause(100)
  // A threshold of 1 asks for the whole button to be in sight, not just an edge.
  expect(await fold!.isIntersectingViewport({ threshold: 1 })).toBe(true)
})

test('does not move away from under a selection', async () => {
  await show('long')
  await page.evaluate(() => {
    const answers = document.querySelectorAll('[data-answer] p')
    // The last answer, so the view is still at its end and would follow new text if nothing were
    // selected.
    getSelection()!.selectAllChildren(answers[answers.length - 1]!)
  })
  const top = await topOf(449)
  await say('Something new.\n\n'.repeat(10))
  await eventually(async () => expect(await chatText()).toContain('Something new.'))
  expect(Math.abs((await topOf(449)) - top)).toBeLessThan(2)
})

test('stays at its end when its width changes, also under a press', async () => {
  await show('long')
  const { width, height } = page.viewport()!
  await say('One of many words. '.repeat(60))
  await eventually(async () => expect(await chatText()).toContain('One of many words.'))
  await eventually(async () => expect(await belowEnd()).toBeLessThan(2))
  await page.mouse.move(width / 2, height / 2)
  // Held down until the end of the check, as with a finger or a drag that is still going on.
  await page.mouse.down()
  // On a busy machine, turns that come in sight are drawn a few pictures later.
  await page.evaluate(() => {
    // Stands in for turns that become taller after the new width has been laid out.
    const grow = () => {
      document.querySelector<HTMLElement>('[data-turn]')!.parentElement!.style.paddingBottom = '200px'
    }
    // Registered before the size changes, and once only, so that setting the size back later
    // doesn't start it again.
    addEventListener('resize', () => setTimeout(grow, 100), { once: true })
  })
  await page.setViewport({ width: width / 2, height })
  // The end is checked after the late growth; earlier it would prove nothing about it.
  await page.waitForSelector('[style*="padding-bottom"]')
  await eventually(async () => expect(await belowEnd()).toBeLessThan(2))
  await page.mouse.up()
  await page.setViewport({ width, height })
})

test('who leaves “Mine” still sees the message that was in sight there', async () => {
  await show('long')
  await say('One more thing.\n\n'.repeat(60))
  await eventually(async () => expect(await chatText()).toContain('One more thing.'))
  await press('Mine')
  // The filter has to be through before the place is measured.
  await page.waitForFunction(() => !document.querySelector('[data-turn-role="assistant"]'))
  const top = await topOf(448)
  // In the filtered chat, the button that leads back has this name.
  await press('Only mine')
  await page.waitForSelector('[data-turn-role="assistant"]')
  // All the answers come back in between the messages, and the one that was read must not move by
  // it.
  await eventually(async () => expect(Math.abs((await topOf(448)) - top)).toBeLessThan(2))
})

test('no message lies under the round buttons, however wide the chat is', async () => {
  await show('long')
  const viewport = page.viewport()!
  // Away from the end, the second round button is there as well.
  await page.keyboard.press('PageUp')
  await page.waitForSelector('[aria-label="Jump to the latest message"]')
  for (const width of [500, 700, 855, 865, 1400]) {
    await page.setViewport({ ...viewport, width })
    // The rightmost edge among the person's messages must not pass the leftmost edge of the
    // buttons, whatever their heights, because messages scroll past them.
    const [messages, buttons] = await page.evaluate(() => {
      const places = (selector: string) =>
        [...document.querySelectorAll(selector)].map(element => element.getBoundingClientRect())
      // Joined by a comma, the two become one selector that finds either button.
      const round = ['Find in Chat', 'Jump to the latest message'].map(name => `[aria-label="${name}"]`)
      return [
        Math.max(...places('[data-turn-role="user"] > div > *').map(({ right }) => right)),
        Math.min(...places(round.join()).map(({ left }) => left)),
      ]
    })
    expect(messages, String(width)).toBeLessThanOrEqual(buttons!)
  }
  await page.setViewport(viewport)
})

test('what is copied is text and plain elements', async () => {
  await show('long')
  await page.evaluate(() => {
    const ts = new Date().toISOString()
    // The indentation has to survive copying, hence the two spaces in front of each line.
    const long = Array.from({ length: 31 }, (_, line) => `  line ${line + 1}`).join('\n')
    const text = `1. see [it](https://example.com/)\n2. \`npm i\`\n\n\`\`\`ts\nlet a\nlet b\n\`\`\`\n- [x] do\n- [ ] redo\n\n\`\`\`\n${long}\n\`\`\`\nEnd`
    conversation.change({
      turns: [
        { role: 'user', ts, parts: [{ kind: 'text', text: 'One\ntwo' }] },
        { role: 'assistant', ts, parts: [{ kind: 'text', text }] },
      ],
    })
  })
  // Nobody can select what isn't drawn yet.
  await page.waitForFunction(() =>
    document.querySelector('.hl-code')?.checkVisibility({ contentVisibilityAuto: true }),
  )
  /** From the beginning of one text to so far into another one. */
  const copy = (from: string, to: string, length: number) =>
    page.evaluate(
      (from, to, length) => {
        // Filled by the event below: first the HTML, then the plain text.
        const taken: string[] = []
        const take = ({ clipboardData }: ClipboardEvent) =>
          taken.push(...['text/html', 'text/plain'].map(type => clipboardData!.getData(type)))
        // On the window, the event arrives after handlers on elements within the document, so it
        // already carries what they put on the clipboard.
        window.addEventListener('copy', take, { once: true })
        const texts = document.createTreeWalker(
          document.querySelector('[data-turn-group]')!,
          NodeFilter.SHOW_TEXT,
        )
        const find = (words: string): Node => {
          texts.currentNode = texts.root
          // Goes on while a text does not begin with the words. At the end, `nextNode()` is null
          // and the comparison with false fails, so the loop ends there too and the last text is
          // taken.
          while (texts.nextNode()?.nodeValue?.startsWith(words) === false);
          return texts.currentNode
        }
        getSelection()!.setBaseAndExtent(find(from), 0, find(to), length)
        document.execCommand('copy')
        // Wrapping `div`s carry no meaning for what is pasted, so they are left out of the
        // comparison.
        return [taken[0]!.replaceAll(/<\/?div>/g, ''), taken[1]!]
      },
      from,
      to,
      length,
    )
  // Three characters into "End" is its whole length: everything from the first message to the last
  // word.
  const [all, words] = await copy('One', 'End', 3)
  const long = Array.from({ length: 31 }, (_, line) => `  line ${line + 1}`)
  expect(all).toBe(
    'One<br>two<ol><li>see <a href="https://example.com/">it</a></li><li><code>npm i</code></li></ol>' +
      '<pre><code>let a\nlet b</code></pre><ul><li>☑ do</li><li>☐ redo</li></ul>' +
      `<pre><code>${long.join('\n')}</code></pre><p>End</p>`,
  )
  // Splitting with the spaces around line breaks compares words and their order, not how many
  // empty lines lie between.
  expect(words!.split(/\s*\n\s*/)).toEqual(
    ['One', 'two', 'see it', 'npm i', 'let a', 'let b', 'do', 'redo'].concat(
      long.map(line => line.trim()),
      'End',
    ),
  )
  // As a triple click does, up to the beginning of what follows.
  expect(await copy('  line 20', 'End', 0)).toEqual([
    '<pre><code>  line 20</code></pre>',
    expect.stringMatching(/^ *line 20\s*$/),
  ])
  // The list's second entry keeps its number when it is copied without the first.
  expect((await copy('npm i', 'let', 0))[0]).toBe('<ol start="2"><li><code>npm i</code></li></ol>')
  expect((await copy('do', 'redo', 0))[0]).toBe('<ul><li>☑ do</li></ul>')
  // The offset 3 takes two spaces and the "l" of the second line.
  expect((await copy('  line 1', '  line 2', 3))[0]).toBe('<pre><code>  line 1\n  l</code></pre>')
  // A part of a single line is copied as bare text, without the elements around it.
  expect((await copy('  line 1', '  line 1', 5))[0]).toBe('  lin')
})

test('who has pressed something in the conversation and then writes, writes a message', async () => {
  await show('long')
  const box = () => page.$eval('.chat-view textarea', field => (field as HTMLTextAreaElement).value)
  const turns = await page.$$('[data-answer] p')
  await turns.at(-1)!.click()
  // A press on plain text leaves the keyboard with nobody, and yet the typing below has to reach
  // the box.
  await page.waitForFunction(() => document.activeElement === document.body)
  await page.keyboard.type('Why')
  const folds = await page.$$('[data-turn] button[aria-expanded]')
  await folds.at(-1)!.click()
  // Here a button holds the keyboard. A printed character still belongs to the message.
  await page.waitForSelector('[data-turn] button:focus')
  await page.keyboard.type('?')
  expect(await box()).toBe('Why?')
  // As after a look at a file.
  await page.focus('[data-turn] :is(a, [role="button"])')
  await page.keyboard.type('!')
  expect(await box()).toBe('Why?!')

  await show('question')
  await page.keyboard.type('And')
  const options = await page.$$('[aria-label="The agent\'s question"] [role="checkbox"]')
  await options[0]!.click()
  // The element with the keyboard disappears together with the question.
  await page.evaluate(() => conversation.change({ prompt: null }))
  await page.waitForFunction(() => document.activeElement === document.body)
  await page.keyboard.type('more')
  // What was written before the question was touched stays, and the new text goes after it.
  expect(await box()).toBe('Andmore')
})

test('whoever writes Korean has the keyboard in the box after a press in the chat, which keeps its own keys', async () => {
  await show('long')
  const inBox = () => page.evaluate(() => document.activeElement!.localName === 'textarea')
  const paragraphs = await page.$$('[data-turn]:last-of-type p')
  const last = paragraphs.at(-1)!
  await last.click()
  // Before anything was composed, a press takes the keyboard out of the box. This is what the
  // composition below changes.
  expect(await inBox()).toBe(false)

  await page.focus('.chat-view textarea')
  const client = await page.createCDPSession()
  // Begins a composition as an input method does, which plain key presses can't. `insertText` then
  // completes it.
  await client.send('Input.imeSetComposition', { text: '한', selectionStart: 1, selectionEnd: 1 })
  await client.send('Input.insertText', { text: '한' })
  // Removes the character again; that Korean was written is remembered, not read from the box.
  await page.keyboard.press('Backspace')
  await last.click()
  expect(await inBox()).toBe(true)
  // The box has the keyboard, and the key still has to scroll the chat.
  await page.keyboard.press('PageUp')
  await eventually(async () => expect(await belowEnd()).toBeGreaterThan(100))
  await page.keyboard.press('End')
  await eventually(async () => expect(await belowEnd()).toBeLessThan(2))

  await last.click({ offset: { x: 3, y: 8 } })
  await page.keyboard.down('Shift')
  // With Shift, the press extends the selection from the place of the first one, 57 px further
  // left.
  await last.click({ offset: { x: 60, y: 8 } })
  await page.keyboard.up('Shift')
  const selected = await page.evaluate(() => getSelection()!.toString())
  expect(await last.evaluate(text => text.textContent!)).toContain(selected)
  expect(selected).not.toBe('')

  for (const name of ['[data-turn] button[aria-expanded]', '[data-copies]']) {
    await page.evaluate(() => {
      getSelection()!.empty()
      ;(document.activeElement as HTMLElement).blur()
    })
    await (await page.$$(name)).at(-1)!.click()
    // The name stands in the comparison so that a failure tells which kind of button it was.
    expect([name, await inBox()]).toEqual([name, true])
  }

  const words = () => page.evaluate(() => getSelection()!.toString().trim())
  await last.click({ count: 2, offset: { x: 20, y: 8 } })
  const first = await words()
  // While words are selected, the keyboard stays out of the box, so that the selection can be
  // copied.
  expect([first !== '', await inBox()]).toEqual([true, false])
  // Copying is the end of that need, after which the keyboard goes to the box.
  await page.evaluate(() => document.execCommand('copy'))
  await eventually(async () => expect(await inBox()).toBe(true))
  await page.keyboard.down('Shift')
  await last.click({ offset: { x: 120, y: 8 } })
  await page.keyboard.up('Shift')
  // The selection still grows from the word chosen before, although the keyboard was in the box
  // meanwhile.
  expect(await words()).toMatch(new RegExp(`^${first}.`))
})

test('Escape stops the agent also after the text was pressed, unless words are selected', async () => {
  await show('work')
  const stops = async () => (await calls()).filter(([name]) => name === 'interrupt').length
  const answer = (await page.$$('[data-answer] p')).at(-1)!
  // A double click selects a word, so the first Escape is meant for the selection.
  await answer.click({ count: 2 })
  await page.keyboard.press('Escape')
  // A single click leaves no selection, so the next Escape is for the agent.
  await answer.click()
  expect(await stops()).toBe(0)
  await page.keyboard.press('Escape')
  await eventually(async () => expect(await stops()).toBe(1))
})

test('a question with several answers goes off with what was ticked and typed', async () => {
  await show('question')
  const options = await page.$$('[aria-label="The agent\'s question"] [role="checkbox"]')
  await options[0]!.click()
  await options[2]!.click()
  await page.type('[placeholder^="Add your own answer"]', 'and mine')
  // Two options and the typed answer make three.
  await press('Submit · 3 picked')
  await eventually(async () =>
    expect(await calls()).toContainEqual([
      'answerPrompt',
      expect.any(String),
      { signature: 'question', optionIndices: [1, 2], customText: 'and mine' },
    ]),
  )
})

test('a question that was answered, also by its number, takes no second answer while it is still in sight', async () => {
  await show('permission')
  await page.evaluate(() => {
    // Reports success but leaves the question in the conversation, as happens while the agent has
    // not yet taken the answer.
    const answerPrompt = async () => {
      conversation.calls.push(['answered'])
      return { status: 'answered' }
    }
    Object.assign(conversation, { answerPrompt })
  })
  await page.keyboard.type('1')
  await page.keyboard.press('Enter')
  await page.waitForSelector('::-p-text(Option 1 picked)')
  // The number with its Enter leads to the picked state, and this Enter then sends the answer.
  await page.keyboard.press('Enter')
  await eventually(async () => expect(await calls()).toContainEqual(['answered']))
  await page.waitForSelector('::-p-text(Sending “)')
  const card = '[aria-label="The agent\'s question"]'
  // The buttons that would answer: not those that unfold something, not the quiet ones, and only
  // while they can be pressed.
  const options = () => page.$$(`${card} button:not([aria-expanded], [class*="quiet"]):enabled`)
  expect(await options()).toEqual([])
  await page.keyboard.type('Then go on.')
  await page.keyboard.press('Enter')
  // The message is held back with a word about the answer, since the question is still open.
  const word = await page.waitForSelector('::-p-text(Your answer is still on its way)')
  // The agent hasn't taken it.
  await say('Still waiting.')
  await eventually(async () => expect(await options()).not.toEqual([]))
  // Looks at the very element found above: it has to leave the document.
  await page.waitForFunction(element => !element!.isConnected, {}, word)
})

test('the next question begins at its beginning, wherever the last one was scrolled to', async () => {
  await show('permission')
  const size = page.viewport()
  // So low that the question can't be shown whole and has something to scroll.
  await page.setViewport({ width: 800, height: 260 })
  /** How far the parts of the question are scrolled. */
  const scrolled = () =>
    page.$$eval('[aria-label="The agent\'s question"] *', parts =>
      parts.reduce((sum, { scrollTop }) => sum + scrollTop, 0),
    )
  await page.$$eval('[aria-label="The agent\'s question"] *', parts => {
    // The browser limits this to what each part can scroll; parts that can't stay at 0.
    for (const part of parts) part.scrollTop = 1000
  })
  // Makes sure that there was a scrolled state which the next question could inherit.
  expect(await scrolled()).toBeGreaterThan(0)
  await page.evaluate(async () => {
    const source = conversation as unknown as {
      getConversation(id: string, limit: number): Promise<ConversationSnapshot>
    }
    const { prompt } = await source.getConversation('any', 1)
    // The new signature makes it another question, though the rest of the prompt is the same.
    conversation.change({ prompt: { ...prompt!, signature: 'next', question: 'Delete the database?' } })
  })
  await page.waitForSelector('::-p-text(Delete the database?)')
  expect(await scrolled()).toBe(0)
  await page.setViewport(size)
})

test('what is allowed is in sight beside the first answer, and so are all answers on a phone held sideways', async () => {
  const size = page.viewport()
  // Loads the scene without `show`, which would wait for the box to take the keyboard.
  await page.goto(`${pieces.address}?permission&touch`)
  await page.waitForSelector('[aria-label="The agent\'s question"]')
  await page.evaluate(async () => {
    const source = conversation as unknown as {
      getConversation(id: string, limit: number): Promise<ConversationSnapshot>
    }
    const { prompt } = await source.getConversation('any', 1)
    // Repeated so often that both the subject and the second option need several lines.
    const command = 'node scripts/clean.js --all '.repeat(7)
    const [yes, always] = prompt!.options
    const options = [
      yes!,
      { ...always!, label: `Yes, always for ${command}` },
      { ...yes!, index: 2, label: 'No' },
    ]
    conversation.change({ prompt: { ...prompt!, context: [command], options, signature: 'long' } })
  })
  await page.waitForSelector('::-p-text(Yes, always)')
  /** How much of each part is in sight, in px. */
  const inSight = () =>
    page.$$eval('[aria-label="The agent\'s question"] :is(div, button)', parts => {
      const seen = (part: Element | undefined) => {
        // Begins with the part's own edges and narrows them by each area around it that cuts off
        // its content. A part from 100 to 160 in an area that ends at 140 has 40 px in sight.
        let { top, bottom } = part!.getBoundingClientRect()
        for (let around = part!.parentElement; around; around = around.parentElement) {
          if (getComputedStyle(around).overflowY === 'visible') continue
          const area = around.getBoundingClientRect()
          top = Math.max(top, area.top)
          bottom = Math.min(bottom, area.bottom)
        }
        // Zero or less when the part lies wholly outside an area.
        return bottom - top
      }
      // The text of an outer element contains that of its inner ones, and outer ones come first in
      // document order. The last match is therefore the closest to the words.
      const find = (words: RegExp) => seen(parts.findLast(part => words.test(part.textContent!)))
      // One character may stand before the label, such as the option's number.
      return { subject: find(/^node/), yes: find(/^.?Yes$/), no: find(/^.?No$/) }
    })
  // Widths with the heights tried at each. As keys they become strings, so they are turned back
  // into numbers below.
  const sizes = { 390: [748, 490, 350], 544: [338], 632: [360], 740: [264] }
  for (const [width, heights] of Object.entries(sizes)) {
    for (const height of heights) {
      await page.setViewport({ width: Number(width), height })
      const { subject, yes, no } = await inSight()
      expect(subject, `${width}×${height}`).toBeGreaterThan(60)
      expect(yes, `${width}×${height}`).toBeGreaterThanOrEqual(44)
      // This applies to 544×338 and 632×360. At the narrow width and at 740×264, only the subject
      // and the first answer have to be in sight.
      if (height > 300 && Number(width) > 390) expect(no, `${width}×${height}`).toBeGreaterThanOrEqual(44)
    }
  }
  await page.setViewport(size)
})

/** Clicks something the moment it is there, which a busy machine would keep a test from. */
async function clickAsSoonAs(selector: string, { x, y }: Point): Promise<{ done(): Promise<void> }> {
  const click = { bubbles: true, cancelable: true, detail: 1, clientX: x, clientY: y }
  // The promise is wrapped in an object because a bare one would be awaited here, and the test
  // could not go on to cause the change.
  const watch = await page.evaluateHandle(
    (selector, click) => ({
      done: new Promise<void>(resolve => {
        // Runs in the page right after a change to the document, without a trip to the test. It
        // reacts to changes that come later, so it has to be set up before the element is
        // expected.
        const observer = new MutationObserver(() => {
          const found = document.querySelector(selector)
          if (!found) return
          // Before the click, whose own effects would otherwise call the observer again.
          observer.disconnect()
          found.dispatchEvent(new MouseEvent('click', click))
          resolve()
        })
        observer.observe(document.body, { childList: true, subtree: true, attributes: true })
      }),
    }),
    selector,
    click,
  )
  return { done: () => watch.evaluate(({ done }) => done) }
}

test('one press answers one question, drops one message and stops nothing', async () => {
  await show('permission')
  await page.evaluate(() => {
    // Each answer brings another question at once, in the same place. The signature grows by a
    // plus: `permission`, then `permission+`, so the record tells which question was answered.
    const next = async (_: string, answer: { signature: string }) => {
      conversation.calls.push(['answered', answer.signature])
      const { prompt } = await (
        conversation as unknown as {
          getConversation(id: string, limit: number): Promise<ConversationSnapshot>
        }
      ).getConversation('any', 1)
      conversation.change({
        prompt: { ...prompt!, signature: `${answer.signature}+`, question: 'Delete the database?' },
      })
      return { status: 'answered' }
    }
    Object.assign(conversation, { answerPrompt: next })
  })
  const answered = async () => (await calls()).flatMap(([name, what]) => (name === 'answered' ? what : []))
  // Looks every 5 ms, so that the second press comes as soon after the new question as a hasty
  // person's would.
  const nextQuestion = () =>
    vi.waitFor(async () => expect(await chatText()).toContain('Delete the database?'), {
      timeout: 40_000,
      interval: 5,
    })
  const option = '[aria-label="The agent\'s question"] button:not([aria-expanded])'

  // Taken while the question is there; the real presses later go to this point.
  const { x, y } = await (await page.waitForSelector(option))!.clickablePoint()
  // A finger may have been on its way to something else there.
  await page.evaluate(() => dispatchEvent(new PointerEvent('pointerdown', { pointerType: 'touch' })))
  // Kept so that the same question can come back after it was taken away.
  const { prompt } = await page.evaluate(() =>
    (conversation as unknown as { getConversation(): Promise<ConversationSnapshot> }).getConversation(),
  )
  await page.evaluate(() => conversation.change({ prompt: null }))
  await page.waitForFunction(option => !document.querySelector(option), {}, option)
  // Set up while no option exists, so the click falls in the moment in which the question returns.
  const early = await clickAsSoonAs(option, { x: 0, y: 0 })
  await page.evaluate(prompt => conversation.change({ prompt }), prompt)
  await early.done()
  // The options take no press just after they appear. The wait covers that time, and would also
  // show an answer that came late.
  await pause(450)
  expect(await answered()).toEqual([])
  await page.mouse.click(x, y)
  await nextQuestion()
  // The second half of a double click lands on the question that has just replaced the answered
  // one.
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  expect(await answered()).toEqual(['permission'])

  await page.focus(option)
  await pause(450)
  // Without a release in between, these are the repeats of one key held down. They may answer one
  // question, not the ones that follow.
  for (let repeat = 0; repeat < 20; repeat++) await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')
  expect(await answered()).toEqual(['permission', 'permission+'])

  await show('queue')
  const discard = await page.waitForSelector('[aria-label="Queued messages"] [aria-label^="Discard"]')
  const first = await discard!.clickablePoint()
  // Waits for the moment in which a single message is left, and presses its button where the first
  // one was.
  const third = await clickAsSoonAs(
    '[aria-label="Queued messages"] li:only-child [aria-label^="Discard"]',
    first,
  )
  await page.mouse.click(first.x, first.y, { count: 2 })
  await third.done()
  // Three presses in the same place, of which one counts.
  expect((await calls()).filter(([name]) => name === 'discardQueued')).toHaveLength(1)

  await show('long')
  await page.evaluate(() => {
    // Setting the agent to work puts the button that stops it where "Send" was.
    const send = async () => {
      conversation.change({ working: true })
      return { status: 'sent' }
    }
    Object.assign(conversation, { send })
  })
  await page.keyboard.type('Go on')
  const send = await (await page.waitForSelector('[aria-label="Send"]'))!.clickablePoint()
  const second = await clickAsSoonAs('[aria-label="Stop the agent"]', send)
  await page.mouse.click(send.x, send.y)
  await second.done()
  // The quick press on the new button belonged to the sending, so nothing is stopped.
  expect((await calls()).filter(([name]) => name === 'interrupt')).toEqual([])
  await pause(450)
  // The same place, pressed after the pause, does stop the agent.
  await page.mouse.click(send.x, send.y)
  await eventually(async () => expect((await calls()).map(([name]) => name)).toContain('interrupt'))
})

test('a command for the terminal’s own screen leads there, also when the commands could not be read before', async () => {
  await show('long')
  await page.evaluate(() => {
    const example = conversation as unknown as { listCommands(): Promise<unknown>; restore(): void }
    const { listCommands } = example
    // The first attempt finds no list of commands; `restore` puts the former method back for the
    // second.
    example.listCommands = () => Promise.reject(new Error('The connection was lost.'))
    example.restore = () => Object.assign(example, { listCommands })
  })
  const resume = async () => {
    await page.keyboard.type('/resume ')
    await page.keyboard.press('Enter')
  }
  await resume()
  // The command still goes out once although nothing was known about it.
  await eventually(async () => expect(await calls()).toHaveLength(1))
  await page.evaluate(() => (conversation as unknown as { restore(): void }).restore())
  // A failed read must not be remembered as an empty list, or this would be no command for the
  // terminal's screen either.
  await resume()
  await page.waitForFunction(() => document.body.textContent.includes('Terminal /resume'))
})

test('whoever writes isn’t taken to the terminal by a command that waited', async () => {
  await show('queue')
  await page.keyboard.type('And then')
  // Arrives while there is a draft in the box, so it is announced rather than followed.
  await page.evaluate(() => conversation.change({ terminalOpened: { id: '9', command: '/model' } }))
  await page.waitForFunction(() => document.body.textContent.includes('/model waits in the terminal.'))
  await page.keyboard.type(' rest')
  // Typing on proves that the keyboard stayed in the box, and the view has not changed over.
  expect(await chatText()).not.toContain('Terminal /model')
  // The person's own press is what leads there.
  await press('Show Terminal')
  await page.waitForFunction(() => document.body.textContent.includes('Terminal /model'))
})

test('nobody is sent to the terminal for a panel that was closed there', async () => {
  await show('queue')
  await page.keyboard.type('And then')
  await page.evaluate(() => {
    // A panel that can't be answered from the chat, so the terminal is the place for it.
    const rest = { context: [], options: [], multi: false, answerable: false, signature: '1' }
    const prompt = { agent: 'claude', kind: 'menu', question: '/btw why', ...rest } as const
    conversation.change({ terminalOpened: { id: '9', command: '/btw' }, prompt })
  })
  await page.waitForFunction(() => document.body.textContent.includes('/btw waits in the terminal.'))
  // `terminalOpened` stays as it is: the end of the panel alone has to take the hint away.
  await page.evaluate(() => conversation.change({ prompt: null }))
  await eventually(async () => expect(await chatText()).not.toContain('waits in the terminal'))
})

test('a list of files stays where the person has scrolled it while the agent goes on', async () => {
  await show('long')
  await page.evaluate(() => {
    const files = Array.from({ length: 30 }, (_, index) => `src/shape-${index}.ts`)
    Object.assign(conversation, { searchFiles: async () => files })
  })
  await page.keyboard.type('See @sh')
  await page.waitForSelector('[role="option"]:nth-of-type(30)')
  // The list must not return to its selected entry when new text makes the view draw again.
  await page.$eval('[role="listbox"]', list => list.scrollTo(0, 200))
  await say('One more thing.')
  await eventually(async () => expect(await chatText()).toContain('One more thing.'))
  expect(await page.$eval('[role="listbox"]', list => list.scrollTop)).toBe(200)
})

test('who has closed a panel before its command was refused hears of it all the same', async () => {
  await show('long')
  await page.evaluate(() => {
    // The refusal comes after 300 ms, which leaves time to close the panel with the keys below.
    const send = async () => {
      await new Promise(resolve => setTimeout(resolve, 300))
      return { status: 'rejected', reason: 'awaiting_input', message: 'Answer the question first.' }
    }
    Object.assign(conversation, { send })
  })
  await (await page.waitForSelector('[data-effort]'))!.click()
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Escape')
  // The words must appear outside the panel, which is gone by now.
  await page.waitForFunction(() => document.body.textContent.includes('Answer the question first.'))
})

test('a waiting message comes back into the box, unless it has gone meanwhile', async () => {
  await show('queue')
  const box = () => page.$eval('.chat-view textarea', field => (field as HTMLTextAreaElement).value)
  const edit = async () =>
    (await page.waitForSelector('[aria-label="Queued messages"] [aria-label^="Edit"]'))!.click()
  const waiting = () => page.$eval('[aria-label="Queued messages"]', list => list.textContent)
  // The line breaks before the conversation is read again.
  await page.evaluate(() => Object.assign(conversation, { discardQueued: async () => true }))
  await edit()
  await eventually(async () => expect(await box()).toBe('Name the key in the gateway’s docs, too.'))
  expect(await waiting()).not.toContain('Name the key')
  // False means that the message was no longer there to be taken back.
  await page.evaluate(() => Object.assign(conversation, { discardQueued: async () => false }))
  // Time for the conversation to be read again, which brings the line back for the second attempt.
  await pause(500)
  await edit()
  await page.waitForFunction(() => document.body.textContent.includes('It was already sent.'))
  // The text is there once: the failed attempt has added nothing to it.
  expect(await box()).toBe('Name the key in the gateway’s docs, too.')
})

test('a prompt that OpenCode takes back comes into the box, also when the undo had to wait', async () => {
  await show('long')
  const box = () => page.$eval('.chat-view textarea', field => (field as HTMLTextAreaElement).value)
  await page.evaluate(() => {
    // With a text it says that the draft was moved, without one that there was none.
    const takeTerminalDraft = async (_id: string, text?: string) => ({
      status: text ? 'moved' : 'empty',
      text,
    })
    Object.assign(conversation, { takeTerminalDraft, send: async () => ({ status: 'queued' }) })
    const parts: TurnPart[] = [{ kind: 'text', text: 'Mend the cart' }]
    // A single prompt by the person, so that the undo leaves an empty conversation.
    conversation.change({ agent: 'opencode', turns: [{ role: 'user', ts: new Date().toISOString(), parts }] })
  })
  await eventually(async () => expect(await chatText()).toContain('Mend the cart'))
  await page.keyboard.type('/undo ')
  await page.keyboard.press('Enter')
  // The command is merely queued at this point, so there is nothing to put into the box yet.
  await eventually(async () => expect(await box()).toBe(''))
  // This is how the view learns that the undo was carried out.
  await page.evaluate(() => conversation.change({ turns: [] }))
  await eventually(async () => expect(await box()).toBe('Mend the cart'))
})

test('what is sent now no longer waits for the end of the turn', async () => {
  await show('queue')
  // Never settles, so the message remains in the state of being sent for the rest of the test.
  await page.evaluate(() => Object.assign(conversation, { sendQueuedNow: () => new Promise(() => {}) }))
  await page.type('.chat-view textarea', 'And the tests.')
  await page.keyboard.press('Enter')
  await eventually(async () => expect(await chatText()).toContain('it gets this when the turn ends'))
  await pause(500)
  // Clicks within the page, so a button that moves between finding and pressing makes no
  // difference.
  await page.$$eval('[title^="Send now"]', buttons => {
    for (const button of buttons) (button as HTMLElement).click()
  })
  await eventually(async () => expect(await chatText()).not.toContain('when the turn ends'))
  expect(await chatText()).toContain('Sending…')
})

test('what went wrong with one waiting message is not said of the next', async () => {
  await show('queue')
  await page.evaluate(() => {
    // Fails outright, unlike an answer of false, so the message is still there with an error
    // beside it.
    const discardQueued = () => Promise.reject(new Error('The connection was lost.'))
    Object.assign(conversation, { discardQueued })
  })
  await press('Discard message not sent')
  await eventually(async () => expect(await chatText()).toContain('Not withdrawn'))
  // Empties both lists, so that the whole block with its error leaves the document.
  await page.evaluate(() => conversation.change({ queued: [], unsent: [] }))
  await page.waitForFunction(() => !document.querySelector('[aria-label="Queued messages"]'))
  // Another id and text: the block comes back for a message with which nothing went wrong.
  await page.evaluate(() => conversation.change({ queued: [{ id: '4', text: 'And the docs.' }] }))
  await page.waitForSelector('[aria-label="Queued messages"]')
  expect(await chatText()).not.toContain('Not withdrawn')
})

test('a message that left the queue stays in sight until it is in the conversation', async () => {
  await show('queue')
  const text = 'Then run the migration on staging.'
  const isInSight = () =>
    page.evaluate(text => document.querySelector('.chat-view')!.textContent.includes(text), text)
  // The message is gone from the queue but in no turn, as in the moment between the two.
  await page.evaluate(() => conversation.change({ queued: [], unsent: [], working: false }))
  await page.waitForFunction(() => !document.querySelector('[aria-label="Queued messages"]'))
  await page.evaluate(() => {
    const example = conversation as unknown as { getConversation(): Promise<unknown>; restore(): void }
    const { getConversation } = example
    // Reads now hang until `restore`, which puts the former method back and answers the waiting
    // read with it.
    example.getConversation = () =>
      new Promise(resolve => {
        example.restore = () => {
          Object.assign(example, { getConversation })
          resolve(example.getConversation())
        }
      })
  })
  // However long the read takes, its silence must not count as proof that the message is gone.
  await pause(4500)
  expect(await isInSight()).toBe(true)
  // The completed read has the message neither in the queue nor among the turns, and that is what
  // lets it disappear.
  await page.evaluate(() => (conversation as unknown as { restore(): void }).restore())
  // Elsewhere it may have been taken back.
  await eventually(async () => expect(await isInSight()).toBe(false))
})

// Each scene fills the chat with other parts, and the list of hindrances has to be empty in every
// one.
test.each(['work', 'plan', 'queue', 'long'])(
  'a conversation with all that it can hold keeps nobody out (%s)',
  async scene => {
    await show(scene)
    expect(await hindrances(page)).toEqual([])
  },
)
