/*
 * Tests the terminal with real shells and programs, from the keys and the mouse to what is drawn.
 * One application serves the tests, and before each of them it starts over and the shared `page`
 * and `id` are set to its first session. Helpers read the emulator's buffer through a debugging
 * object in the page and turn text on the screen into mouse positions. Results are checked there,
 * in the clipboard, and in files that the programs write into the temporary home. The last test
 * quits the application and puts a second one into `app`, which is then the one disposed of at the
 * end.
 */
import { appendFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import headless from '@xterm/headless'
import type { KeyInput, MouseClickOptions, Page } from 'puppeteer-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { missingInternals } from '../src/shared/emulator/internals'
import { TestApplication } from './application'
import { edit, isMac, PRIMARY, pressShortcut } from './keys'
import { newHome, removeHome } from './test-home'

/** What a page offers with ORVANE_TERM_DEBUG set. */
declare const __termDebug: {
  /**
   * Gives the history as well as the screen, which is why `screen` cuts out the rows in view.
   */
  text(id: string): string
  /**
   * `viewportY` is the first row in view and `baseY` the first row of the last screenful. They are
   * equal when the view stands at the end.
   */
  state(id: string): { viewportY: number; baseY: number; rows: number; cols: number }
  missingInternals(id: string): string[]
}

let home: string
/**
 * Kept for the last test, which starts the application again with the same environment and an
 * agent script added.
 */
let env: NodeJS.ProcessEnv
/** Control alone belongs to the programs. */
const copy = () => (isMac ? edit(page, 'Copy') : press('c', 'Control', 'Shift'))
const paste = () => (isMac ? edit(page, 'Paste') : press('v', 'Control', 'Shift'))

let app: TestApplication
let page: Page
let id: string

beforeAll(async () => {
  home = newHome()
  appendFileSync(join(home, '.bash_profile'), 'cd ~\n')
  env = {
    HOME: home,
    CLAUDE_CONFIG_DIR: '',
    ORVANE_TERM_DEBUG: '1',
    ORVANE_CLAUDE_SYNC_MS: '100',
  }
  app = await TestApplication.start({ env })
})
beforeEach(async () => showTerminal(await app.startOver()))
afterAll(async () => {
  await app.dispose()
  removeHome(home)
})

/**
 * `page` and `id` must be set first, since every helper after that reads them. The last test calls
 * this too, for its second application.
 */
async function showTerminal(of: Page): Promise<void> {
  page = of
  id = await page.evaluate(async () => (await api.getWorkspaces())[0]!.sessions[0]!.id)
  await openTerminal()
  await shows('at-prompt>')
}

/** The home folder's session, which every Orvane has. The last one on screen comes back by itself. */
async function openTerminal(): Promise<void> {
  // Presses whichever is there, the terminal or the button that opens it. The wait for the focus
  // makes sure that typed keys reach the shell.
  await (await page.waitForSelector('[data-visible="true"] .xterm, ::-p-text(Open Terminal)'))!.click()
  await page.waitForSelector('[data-visible="true"] textarea:focus')
}

const state = () => page.evaluate(id => __termDebug.state(id), id)

/** The rows on the screen, without blank ones at the end. */
const screen = async () => {
  const text = await page.evaluate(id => __termDebug.text(id), id)
  const { viewportY, rows } = await state()
  return text
    .split('\n')
    .slice(viewportY, viewportY + rows)
    .join('\n')
    .trimEnd()
}

/**
 * Sees only the rows in view, so text that has scrolled away is not found. A line break in `text`
 * ties it to neighbouring rows.
 */
const shows = (text: string) => app.until(async () => (await screen()).includes(text), `"${text}"`)

/** Prints a file, with the whole screen to itself. */
async function print(text: string): Promise<void> {
  // Goes through a file, as a shell would act on quotes or control characters that were typed. The
  // first line of the text has to reach the top row, which also proves that the typed command has
  // been cleared away.
  writeFileSync(join(home, 'printed'), `${text}\n`)
  await page.keyboard.type('clear; cat printed\n')
  await app.until(async () => (await screen()).startsWith(text.split('\n', 1)[0]!), 'the text')
}

/** The middle of the cell where the text begins or ends on the screen. */
async function cellOf(text: string, side: 'start' | 'end' = 'start') {
  const lines = (await screen()).split('\n')
  // Takes the first row with the text. Where there is none, the row is -1 and the next line
  // throws. One character counts as one cell, so nothing wide may stand before the text.
  const row = lines.findIndex(line => line.includes(text))
  const column = lines[row]!.indexOf(text) + (side === 'end' ? text.length - 1 : 0)
  const { rows, cols } = await state()
  const box = (await (await page.$('[data-visible="true"] .xterm-screen'))!.boundingBox())!
  // With 80 columns over 800 pixels, column 4 has its middle at 4.5 × 800 / 80 = 45 pixels from
  // the left edge.
  return {
    x: box.x + ((column + 0.5) * box.width) / cols,
    y: box.y + ((row + 0.5) * box.height) / rows,
  }
}

async function click(text: string, options?: MouseClickOptions): Promise<void> {
  const { x, y } = await cellOf(text)
  // The terminal finds a link when the pointer moves over it, so the move comes before the press.
  await page.mouse.move(x, y)
  await page.mouse.click(x, y, options)
}

async function press(key: KeyInput, ...modifiers: KeyInput[]): Promise<void> {
  for (const modifier of modifiers) await page.keyboard.down(modifier)
  await page.keyboard.press(key)
  for (const modifier of modifiers) await page.keyboard.up(modifier)
}

/**
 * Changes the real window through the browser's own protocol, so the page gets its new size as it
 * would from a person.
 */
async function resizeWindow(width: number, height: number): Promise<void> {
  const devtools = await page.createCDPSession()
  const { windowId } = await devtools.send('Browser.getWindowForTarget')
  await devtools.send('Browser.setWindowBounds', { windowId, bounds: { width, height } })
}

test('what a terminal prints can be opened, copied, paged through and cleared', async () => {
  const edited = join(home, 'edited')
  const file = join(home, 'projects/a-rather-long-name/of-a-folder/File.py')
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, '')
  // Writes its arguments as one line for each start, so the file tells what the editor was asked
  // to open.
  writeFileSync(join(home, 'editor'), `printf '%s\\n' "$*" >> ${edited}\n`)
  await page.evaluate(async customEditorPath => {
    await api.saveSettings({ ...(await api.getSettings()), defaultEditor: 'custom', customEditorPath })
  }, `sh ${home}/editor`)
  // The file doesn't exist until the editor has run once, which counts as an empty line here.
  const lastEdited = () => {
    try {
      return readFileSync(edited, 'utf8').trimEnd().split('\n').at(-1)!
    } catch {
      return ''
    }
  }

  // The last 12 characters are "lder/File.py", so the break falls inside the name of a folder.
  const [upper, lower] = [file.slice(0, -12), file.slice(-12)]
  // Lets the upper part end two columns before the edge: with 100 columns and 60 characters, 38
  // spaces. The row isn't full, so the break is the program's own and not a wrap of the terminal.
  const indent = ' '.repeat((await state()).cols - upper.length - 2)
  await print(`See https://example.com/a?b=c, or ./projects\n${indent}${upper}\n    ${lower} and more`)
  await click('example.com')
  await app.until(async () => (await app.tell({ do: 'recorded' })).opened.length > 0, 'the link')
  // The comma behind the address is not part of it.
  expect((await app.tell({ do: 'recorded' })).opened).toEqual(['https://example.com/a?b=c'])

  // A double click selects one part of the broken path.
  await click('a-rather', { count: 2 })
  await click('a-rather', { button: 'right' })
  await (await page.waitForSelector('::-p-aria([name="Open in Editor"][role="menuitem"])'))!.click()
  await app.until(() => lastEdited() !== '', 'the editor')
  expect(lastEdited()).toBe(`${home} ${file}`)

  const [from, to] = [await cellOf(upper), await cellOf(lower, 'end')]
  // Three pixels outward from the middles of the first and last cell, so that the selection takes
  // in both letters.
  await page.mouse.move(from.x - 3, from.y)
  await page.mouse.down()
  await page.mouse.move(to.x + 3, to.y, { steps: 4 })
  await page.mouse.up()
  await copy()
  // The path comes out whole, without the line break and the indentation between its parts.
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(file)

  await page.keyboard.type('clear\n')
  await shows('at-prompt>')
  // The text carries the sequence that ends a bracketed paste. What follows it must still arrive
  // as pasted text and not run, which `ls harm` shows further down.
  await page.evaluate(() => navigator.clipboard.writeText('ls\x1b[201~\ntouch harm\n'))
  await paste()
  await shows('touch harm')
  await press('c', 'Control')
  // Until then, a shell may take what is typed for a part of the line that it gives up.
  await shows('^C\nat-prompt>')

  await print('edit ./printed.sh:12:3 now')
  writeFileSync(join(home, 'printed.sh'), '')
  await page.keyboard.down(PRIMARY)
  await click('printed.sh')
  await page.keyboard.up(PRIMARY)
  // Waits for the option, because the line from the first start of the editor is still the last
  // one until the second has run.
  await app.until(() => lastEdited().includes(' -g '), 'the editor')
  expect(lastEdited()).toBe(`${home} -g ${home}/printed.sh:12:3`)

  const nasty = join(home, `a;touch harm $(touch harm) 'b' "c" \u202f!*.txt`)
  writeFileSync(nasty, 'the dropped file')
  // Without a line break, so the dropped path lands behind `cat `. It must be quoted so that the
  // shell takes the whole name as one argument.
  await page.keyboard.type('clear; ls harm; cat ')
  const devtools = await page.createCDPSession()
  const data = { items: [], files: [nasty], dragOperationsMask: 1 }
  // `to` is still the point from the selection above, which lies inside the terminal. A drop is
  // taken only after the events that lead up to it.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await devtools.send('Input.dispatchDragEvent', { type, ...to, data })
  await shows('.txt')
  await page.keyboard.type('\n')
  await shows('the dropped file')
  // `ls` finds no such file, so neither the pasted text nor the commands inside the file name have
  // run.
  expect(await screen()).toMatch(/^ls: .*harm/)

  await page.keyboard.type('clear; seq 1 300\n')
  await shows('300\nat-prompt>')
  await press('ArrowUp', 'Meta')
  expect((await state()).viewportY).toBe(0)
  const page1 = { sessionId: id, direction: 1 }
  await page.evaluate(
    detail => window.dispatchEvent(new CustomEvent('orvane:page-terminal', { detail })),
    page1,
  )
  // One page less one row: with 40 rows the view moves from 0 to 39, and the row that was last is
  // now on top.
  expect((await state()).viewportY).toBe((await state()).rows - 1)
  await page.evaluate(id => api.clearTerminal(id), id)
  await app.until(async () => (await state()).baseY === 0, 'the cleared terminal')
  expect(await screen()).toBe('at-prompt>')
})

test('what input methods compose reaches the program once, while its output keeps the page busy', async () => {
  // Without echo the screen stays empty, and without line mode `cat` gets each character at once
  // instead of waiting for Enter.
  await page.keyboard.type('clear; stty -echo -icanon; cat > composed\n')
  await app.until(async () => (await screen()) === '', 'the program')
  const devtools = await page.createCDPSession()
  const compose = (text: string) =>
    devtools.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  const write = (text: string) => devtools.send('Input.insertText', { text })
  const taken = (key = 229) =>
    devtools.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', windowsVirtualKeyCode: key })
  // The page takes all of it in one turn, as after a long piece of output.
  const busy = page.evaluate(() => {
    const end = Date.now() + 500
    while (Date.now() < end);
  })
  // One input method turns what was composed into text; another takes it back first. The last key ends a composition.
  const steps = [taken(), compose('하'), taken(), compose('한'), taken(), write('한'), compose('그'), taken()]
  steps.push(compose('글'), taken(), compose(''), write('글'), compose('ㅇ'), taken(), compose(''), taken())
  steps.push(write('。'), taken(), compose('끝'))
  await Promise.all([busy, ...steps])
  // Another window takes the keyboard.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur())
  await app.until(() => readFileSync(join(home, 'composed'), 'utf8').endsWith('끝'), 'the last syllable')
  // The exact text matters: no half-made syllable, nothing twice, and no trace of the "ㅇ" that was
  // taken back.
  expect(readFileSync(join(home, 'composed'), 'utf8')).toBe('한글。끝')
})

test('a full history scrolls on from where it stands, and a view follows once it is erased', async () => {
  // The wheel turns what is under the pointer, so it has to rest over the terminal.
  await page.mouse.move(700, 300)
  // The last numbers differ so that the second round can't be satisfied by what the first has left
  // on the screen.
  for (const last of [12_001, 12_002]) {
    await page.keyboard.type(`clear; seq 1 ${last}\n`)
    await shows(`${last}\nat-prompt>`)
    const { baseY } = await state()
    await page.mouse.wheel({ deltaY: -100 })
    await app.until(async () => (await state()).viewportY < baseY, 'the lines above')
    // One turn of the wheel moves the view by a few lines. A lower value would mean that it jumped
    // instead of going on from the end.
    expect((await state()).viewportY).toBeGreaterThan(baseY - 20)
    await press('ArrowDown', 'Meta')
    await app.until(async () => (await state()).viewportY === baseY, 'the last lines')
  }

  // A test watcher begins its next run while the person reads further up.
  await press('ArrowUp', 'Meta')
  // Clears the screen, then the history, and puts the cursor at the top, so the place where the
  // person was reading no longer exists.
  const run = "printf '\\033[2J\\033[3J\\033[H'; seq 1 100\n"
  await page.evaluate((id, run) => api.writeTerminal(id, run), id, run)
  // Reads the drawn rows and not the buffer, which could be right while the view still shows
  // something old.
  const drawn = () =>
    page.$$eval('[data-visible="true"] .xterm-rows > div', rows =>
      rows.map(row => row.textContent).join('\n'),
    )
  await app.until(async () => /\n100 *\nat-prompt>/.test(await drawn()), 'the new run')
})

test('a page that only shows a blinking cursor is at rest', async () => {
  // With reduced motion the animations might be off anyway, and the count would prove nothing.
  await page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'no-preference' }])
  const running = () =>
    page.evaluate(() => document.getAnimations().filter(({ playState }) => playState === 'running').length)
  await app.until(async () => (await running()) === 0, 'the end of all animations')
})

test('a terminal that a page covers goes on, and is right in the first picture without it', async () => {
  await pressShortcut(page, 'openBoard')
  await page.waitForSelector('[data-board-page]:focus')
  const { cols } = await state()
  // A busy page is never idle, which is when the emulator would take in its size out of sight.
  await page.evaluate(() => Object.assign(window, { requestIdleCallback: () => 1 }))
  await resizeWindow(900, 600)
  // Sent through the API, since the board has the keyboard.
  await page.evaluate(id => api.writeTerminal(id, 'seq 1000\n'), id)
  // The line breaks on both sides keep the typed `seq 1000` from matching. The buffer is read
  // here, so the terminal works on while it is covered.
  await shows('\n1000\n')
  // The emulator hears late that it is in sight again.
  const first = await page.evaluate(async () => {
    document.querySelector<HTMLElement>('[data-session-tab]')!.click()
    await new Promise(requestAnimationFrame)
    const rows = [...document.querySelectorAll('[data-visible="true"] .xterm-rows > div')]
    return rows.map(row => row.textContent!.trim()).join(' ')
  })
  expect(first).toMatch(/ 999 1000 at-prompt>/)
  // The width of the small window has been taken in, although the page was kept from ever being
  // idle.
  expect((await state()).cols).toBeLessThan(cols)
  await page.waitForSelector('[data-visible="true"] textarea:focus')
})

test('a selection that is gone stays away in a window of another size', async () => {
  const selected = () => page.$$eval('[data-visible="true"] .xterm-selection > *', parts => parts.length)
  await click('at-prompt', { count: 2 })
  await app.until(async () => (await selected()) > 0, 'the selection')
  await page.keyboard.type('x')
  await app.until(async () => (await selected()) === 0, 'its end')
  const { cols } = await state()
  await resizeWindow(1100, 700)
  // Without this wait the count could be taken before the terminal draws anew, which is when an
  // old selection would come back.
  await app.until(async () => (await state()).cols !== cols, 'another size')
  expect(await selected()).toBe(0)
})

test('the emulator has all the inner parts that are reached for, in a page and without one', async () => {
  // An empty list means that nothing is missing, and a failure prints the names. The emulator
  // without a page is another build than the one in it, so each is asked.
  expect(missingInternals(new headless.Terminal({ allowProposedApi: true }))).toEqual([])
  expect(await page.evaluate(id => __termDebug.missingInternals(id), id)).toEqual([])
})

test('Enter starts a new shell where one has ended, also in a page that came later', async () => {
  // Leaves the home folder first, so that `pwd` can tell a new shell from the old one.
  await page.keyboard.type('cd /; exit 3\n')
  await shows('The shell ended with status 3')
  await page.reload()
  await openTerminal()
  await page.keyboard.type('lost\n')
  // The prompt is empty: Enter has started the shell, and the letters before it went nowhere.
  await shows('start a new one ──\nat-prompt>')
  await page.keyboard.type('pwd\n')
  await shows(`at-prompt> pwd\n${home}\nat-prompt>`)
})

test('Shift+Enter begins a line for an agent only, and ↑ and Enter start it again', async () => {
  await page.keyboard.type('echo $((6 * 7))')
  // In a shell the shifted key acts like Enter, so the sum is worked out at once.
  await press('Enter', 'Shift')
  await shows('42\nat-prompt>')
  await page.keyboard.type('claude\n')
  await shows('? for shortcuts')
  await page.keyboard.type('One')
  await press('Enter', 'Shift')
  await page.keyboard.type('two\n')
  // Both lines come back in one answer, so Shift+Enter has broken the line without sending it.
  await shows('You said: One\n  two')

  // Collects the conversation ids on the screen. `match` gives null where there is none, hence the
  // empty list.
  const startedWith = async () => (await screen()).match(/(?<=--session-id )[\da-f-]{36}/g) ?? []
  await page.keyboard.type('/exit\n')
  await app.until(async () => (await screen()).endsWith('at-prompt>'), 'the prompt')
  await page.keyboard.press('ArrowUp')
  // The recalled command repeats the old id, so there are two matches of one value. After Enter
  // the set must hold two, so the agent has started with a fresh id.
  await app.until(async () => (await startedWith()).length === 2, 'the command from before')
  await page.keyboard.press('Enter')
  await app.until(async () => new Set(await startedWith()).size === 2, 'another conversation')
})

test('what an agent copies is in the clipboard, and nothing that a file says', async () => {
  const clipboard = () => page.evaluate(() => navigator.clipboard.readText())
  // The sequence by which a program asks the terminal to fill the clipboard, with its text in
  // base64. Letters beyond ASCII show whether it is decoded as UTF-8.
  const copying = (text: string) => `\x1b]52;c;${Buffer.from(text).toString('base64')}\x07`
  const script = join(home, 'copies.mjs')
  writeFileSync(
    script,
    `export default async agent => {
      while (await agent.message()) process.stdout.write(${JSON.stringify(copying('Größe'))})
    }`,
  )
  await page.evaluate(() => navigator.clipboard.writeText('before'))
  await print(`A file\n${copying('from a file')}`)
  await page.keyboard.type(`clear; ORVANE_AGENT_SCRIPT=${script} claude\n`)
  await shows('? for shortcuts')
  // Asked only once the agent is up. By then the terminal has long dealt with the file's sequence,
  // and the old text must still be there.
  expect(await clipboard()).toBe('before')
  await page.keyboard.type('Copy\n')
  await app.until(async () => (await clipboard()) === 'Größe', 'the text')
})

test('a full-screen program fits its view after each change, and a resumed agent is let in', async () => {
  writeFileSync(join(home, 'long'), Array.from({ length: 500 }, (_, line) => `line ${line + 1}`).join('\n'))
  await page.keyboard.type('less long\n')
  /** less fills the screen up to its last row. */
  const fits = async () => {
    const { rows } = await state()
    const lines = (await screen()).split('\n')
    return lines.length === rows && lines[0] === 'line 1' && lines[rows - 2] === `line ${rows - 1}`
  }
  await app.until(fits, 'the file')
  const before = await state()
  await page.mouse.move(700, 300)
  await page.mouse.wheel({ deltaY: 100 })
  // The wheel must move the file inside `less`, as a full-screen program leaves the terminal no
  // history to scroll.
  await app.until(async () => /^line [4-9]\n/.test(await screen()), 'the lines below')
  await page.mouse.wheel({ deltaY: -100 })
  await resizeWindow(900, 500)
  // The size is compared first, as `fits` also holds for the old screen until the change arrives.
  await app.until(async () => (await state()).rows < before.rows && fits(), 'the file in the small window')
  const small = await state()
  await press('=', PRIMARY)
  await app.until(async () => (await state()).cols < small.cols && fits(), 'the file in larger letters')
  await page.reload()
  await openTerminal()
  await app.until(async () => (await state()) && fits(), 'the file in the new view')
  // Nothing lies below a full-screen program, so the new view must not offer to scroll there.
  expect(await page.$$('[aria-label="Scroll to bottom"]')).toEqual([])
  await page.keyboard.type('q')

  await page.keyboard.type('clear; claude\n')
  await shows('? for shortcuts')
  await page.keyboard.type('Remember this\r')
  await shows('You said: Remember this')
  // What less was told to do hides how this line began, so the running agent is what links it.
  const isLinked = () => page.evaluate(async () => (await api.getWorkspaces())[0]!.sessions[0]!.cliSessionId)
  // Quitting earlier would leave no conversation on record to resume.
  await app.until(async () => (await isLinked()) !== undefined, 'the conversation')
  await app.quit()

  const script = join(home, 'trust.mjs')
  writeFileSync(
    script,
    `export default async agent => {
      const chosen = await agent.choose('trust', { folder: process.cwd() })
      agent.answer('Chosen: ' + chosen)
      await agent.message()
    }`,
  )
  // Taken from the first application before the second replaces it, so that the session and its
  // conversation are found again.
  const { userData } = app
  app = await TestApplication.start({ userData, env: { ...env, ORVANE_AGENT_SCRIPT: script } })
  await showTerminal(await app.page())
  await shows('claude --resume')
  await shows('Chosen: 1')
})
