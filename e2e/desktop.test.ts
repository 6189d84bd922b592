/*
 * Starts real applications and watches them from three sides: the page in the browser, the dialogs
 * and records that `tell` reports, and the log in `output`. The tests of the first group share the
 * application in `app` and run in order, and a test that restarts it puts the new one there for
 * the next. The later tests make their own folders and clean up after themselves. Where a second
 * start shall end by itself, `startInVain` is used, which rejects with the exit code and the error
 * output if the start failed.
 */
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { findBrowser } from '../src/platform/browser-location'
import { eventually } from '../test/eventually'
import { startInVain, TestApplication, tell } from './application'
import { PRIMARY } from './keys'
import { newHome, removeHome } from './test-home'

/**
 * Whoever restarts must assign the new application here, because the following tests and
 * `afterAll` use whatever this holds.
 */
let app: TestApplication

describe('one application', () => {
  beforeAll(async () => {
    app = await TestApplication.start()
  })
  afterAll(() => app.dispose())

  test('keeps local storage over a restart, also of a machine that got another name, and with another browser', async () => {
    await (await app.page()).evaluate(() => localStorage.setItem('kept', 'yes'))
    await app.quit()
    // What a browser leaves behind that had no time to end.
    symlinkSync(`former-name-${process.pid}`, join(app.userData, 'browser/SingletonLock'))
    // The link has Chromium's form, host name and process number. The number is that of this test,
    // so such a process does run, and only the host name tells that the lock is stale.
    app = await TestApplication.start({ userData: app.userData })
    expect(await (await app.page()).evaluate(() => localStorage.getItem('kept'))).toBe('yes')

    await app.quit()
    // A small script that hands over to the same browser. The path differs from the one used
    // before, while the profile stays, so the value must survive a change of `ORVANE_BROWSER`.
    const other = join(app.userData, 'other-browser')
    writeFileSync(other, `#!/bin/sh\nexec "${findBrowser()}" "$@"\n`, { mode: 0o755 })
    app = await TestApplication.start({ userData: app.userData, env: { ORVANE_BROWSER: other } })
    expect(await (await app.page()).evaluate(() => localStorage.getItem('kept'))).toBe('yes')
  })

  test('asks through dialogs that a test can answer', async () => {
    const page = await app.page()
    // Not awaited here: the promise settles only when the dialog is answered, which happens
    // further down.
    const chosen = page.evaluate(() => api.selectDirectory())
    await app.until(async () => (await app.tell({ do: 'dialogs' })).dialogs.length === 1, 'the dialog')
    // A button that doesn't exist is refused and leaves the dialog open, so the path that follows
    // still finds it.
    expect(await app.tell({ do: 'answer', button: 'No such button' })).toMatchObject({ ok: false })
    await app.tell({ do: 'answer', path: app.userData })
    expect(await chosen).toBe(app.userData)
  })

  test('is not harmed by the keys of a browser', async () => {
    const page = await app.page()
    // A reload would make a new `window` without this mark. It is how the test notices that the
    // page was loaded again.
    await page.evaluate(() => {
      Object.assign(window, { mark: 1 })
    })
    // In a browser these would reload, close the tab, open a tab, open a window and print. The
    // single page at the end shows that none was opened or closed.
    for (const key of ['r', 'w', 't', 'n', 'p'] as const) {
      await page.keyboard.down(PRIMARY)
      await page.keyboard.press(key)
      await page.keyboard.up(PRIMARY)
    }
    await page.keyboard.press('F5')
    expect(await page.evaluate(() => (window as { mark?: number }).mark)).toBe(1)
    expect(await app.pages()).toHaveLength(1)
  })

  test('comes forward when it is started again', async () => {
    expect(await app.startAgain()).toContain('runs already')
  })

  test('starts anew when it is started while it quits', async () => {
    // The order makes the overlap. A terminal gives the quit something to end, its "Killed
    // terminal" shows that the quit has begun, and only then does the next start come. Awaiting
    // `ended` before that would test a plain restart.
    await app.until(() => app.output.includes('Creating terminal'), 'a terminal')
    const ended = app.quit()
    await app.until(() => app.output.includes('Killed terminal'), 'the end to begin')
    const next = await TestApplication.start({ userData: app.userData })
    await ended
    app = next
    expect(await (await app.page()).evaluate(() => api.getWorkspaces())).toHaveLength(1)
  })

  test('brings a crashed page back, three times within a minute', async () => {
    const page = await app.page()
    await page.evaluate(() => localStorage.setItem('before', 'crash'))
    // Splitting gives one part more than there are matches: two reports make three parts, hence 2.
    const count = (text: string) => app.output.split(text).length - 1
    // A crashed or loading page may refuse to evaluate, which counts as not back yet. Reading the
    // stored value also proves that it is the application's page and not an error page, which has
    // no access to that storage.
    const isBack = async () => {
      const [next] = await app.pages()
      const found = () => document.readyState === 'complete' && localStorage.getItem('before')
      return !!next && (await next.evaluate(found).catch(() => '')) === 'crash'
    }
    // Crashes 1 to 3 are each followed by a wait for the page. The fourth is only reported, and
    // then the log must say that reloading has stopped.
    for (let crash = 1; crash <= 4; crash++) {
      await app.until(isBack, 'the page')
      const [next] = await app.pages()
      // Not awaited, since the page dies under the navigation. The rejection is swallowed so that
      // it doesn't fail the run.
      next!.goto('chrome://crash').catch(() => {})
      await app.until(() => count('[renderer] gone: ') === crash, 'the report of the crash')
    }
    await app.until(
      () => app.output.includes('[renderer] crashed repeatedly; not reloading again'),
      'the end',
    )
  })
})

test('a damaged or missing store costs no terminal history, and the person hears what was kept', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'orvane-e2e-'))
  const histories = join(userData, 'scrollback')
  const keptFolders = () => readdirSync(userData).filter(name => name.startsWith('scrollback.set-aside-'))
  // The first round writes a store that is cut off in the middle, the second deletes it. `rmSync`
  // throws if there is no file, so the second round relies on the first start having written a new
  // `config.json`.
  for (const spoil of [(file: string) => writeFileSync(file, '{"workspaces": ['), rmSync]) {
    mkdirSync(histories, { recursive: true })
    writeFileSync(join(histories, 'lost.ans'), 'work')
    spoil(join(userData, 'config.json'))
    app = await TestApplication.start({ userData })
    await app.until(async () => (await app.tell({ do: 'dialogs' })).dialogs.length === 1, 'the notice')
    const [{ detail }] = (await app.tell({ do: 'dialogs' })).dialogs
    // The notice has to name the folder to which this round's histories were moved.
    expect(detail).toContain(join(userData, keptFolders().at(-1)!))
    // The notice holds nothing up.
    expect(await (await app.page()).evaluate(() => api.createFolder('New'))).toMatchObject({ name: 'New' })
    await app.quit()
  }
  // The broken text is kept as it was, under another name.
  const damaged = readdirSync(userData).find(name => name.startsWith('config.json.damaged-'))
  expect(readFileSync(join(userData, damaged!), 'utf8')).toBe('{"workspaces": [')

  // A third start with an intact store. Two entries in `kept` mean that it set nothing further
  // aside, and that both earlier folders still hold their `lost.ans`.
  app = await TestApplication.start({ userData })
  // The terminal of the home folder may have left its own beside it.
  const kept = keptFolders().map(name => readdirSync(join(userData, name)).includes('lost.ans'))
  expect(kept).toEqual([true, true])
  expect((await app.tell({ do: 'dialogs' })).dialogs).toEqual([])
  await app.dispose()
})

test('a start that goes no further says why in a window', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-e2e-'))
  const userData = join(folder, 'user-data')
  writeFileSync(userData, 'a file where the folder should be')
  // The rejection becomes a plain value at once, because the process ends only after its dialog is
  // answered below. Otherwise the promise could reject with nobody listening.
  const start = startInVain(userData, { TMPDIR: folder }).catch(error => error)
  // `TMPDIR` points the start at this folder, so its message folder can be found here. Until that
  // exists, `join` gets undefined and throws, and `eventually` tries again.
  const place = () => join(folder, readdirSync(folder).find(name => name.startsWith('orvane-message-'))!)
  const reason = `Orvane can't keep its records in ${userData}: file already exists.`
  const isSaid = async () => {
    const { dialogs } = await tell(place(), { do: 'dialogs' })
    expect(dialogs).toMatchObject([{ message: 'Orvane could not start', detail: reason }])
  }
  await eventually(isSaid)
  // The answer lets the process end. Exit code 1 and the same reason in its error output follow.
  await tell(place(), { do: 'answer', button: 'OK' })
  expect(await start).toMatchObject({ code: 1, stderr: expect.stringContaining(reason) })
  rmSync(folder, { recursive: true, maxRetries: 10 })
})

test('a start without a browser says why in the log, and by a notification', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-e2e-'))
  // The folder stands first in `PATH`, so this script is run as `notify-send` and writes its
  // arguments to `shown`. The folder is the user data folder too, which is why the log lies beside
  // it.
  writeFileSync(join(folder, 'notify-send'), `#!/bin/sh\necho "$@" > "${folder}/shown"\n`, { mode: 0o755 })
  const start = startInVain(folder, {
    ORVANE_BROWSER: '/missing',
    ORVANE_TEST_HEADLESS: '',
    DISPLAY: ':0',
    PATH: `${folder}:${process.env.PATH}`,
  })
  await expect(start).rejects.toMatchObject({ code: 1 })
  for (const file of ['orvane.log', 'shown']) {
    expect(readFileSync(join(folder, file), 'utf8')).toContain('ORVANE_BROWSER names no program: /missing')
  }
  rmSync(folder, { recursive: true, maxRetries: 10 })
})

test.runIf(process.platform === 'linux')(
  'goes on without a screen, and comes to the one on which it is started again',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'orvane-e2e-'))
    const program = join(folder, 'browser')
    // Screens are files here.
    const script = [
      '#!/bin/sh',
      `case " $* " in *" --headless=new "*) exec "${findBrowser()}" "$@" ;; esac`,
      `[ -e "${folder}/$DISPLAY" ] || { echo 'Missing X server or $DISPLAY' >&2; exit 1; }`,
      `echo $$ > "${folder}/$DISPLAY"`,
      `exec "${findBrowser()}" --headless=new "$@"`,
    ]
    // A headless call goes straight to the browser. For others, the file named by `DISPLAY` must
    // exist, or the script fails with the words of an X client. If it exists, the script writes
    // its process number into it, and `exec` keeps that number for the browser.
    writeFileSync(program, script.join('\n'), { mode: 0o755 })
    const env = { ORVANE_BROWSER: program, ORVANE_TEST_HEADLESS: '', WAYLAND_DISPLAY: '' }
    app = await TestApplication.start({ env: { ...env, DISPLAY: '' } })
    const screen = join(folder, 'next')
    // Asks for the page anew on each try, because the browser behind it is exchanged during this
    // test.
    const sessions = () => eventually(async () => (await app.page()).evaluate(() => api.getWorkspaces()))
    const before = await sessions()

    // There is no file "next" yet. This start passes its screen to the running application and
    // ends without an error, while the running one reports that the screen can't be reached and
    // keeps its sessions.
    await startInVain(app.userData, { ...env, DISPLAY: 'next' })
    await app.until(() => app.output.includes("The display that DISPLAY names can't be reached."), 'the look')
    expect(await sessions()).toEqual(before)

    writeFileSync(screen, '')
    await startInVain(app.userData, { ...env, DISPLAY: 'next' })
    // The file was created empty, so content in it means that the script was started for this
    // screen.
    await app.until(() => readFileSync(screen, 'utf8') !== '', 'a browser there')
    expect(await sessions()).toEqual(before)

    const browser = Number(readFileSync(screen, 'utf8'))
    // The screen goes before its browser does. Were the file still there, a new browser could come
    // up on it, and the way back to no screen would not be tested.
    rmSync(screen)
    process.kill(browser)
    await app.until(() => app.output.includes('[browser] It has ended'), 'the end of the screen')
    expect(await sessions()).toEqual(before)
    await app.dispose()
    rmSync(folder, { recursive: true })
  },
)

test('a folder is found, made and chosen with the keyboard alone', async () => {
  const home = newHome()
  for (const name of ['attic/box', 'work/notes', 'work/shop'])
    mkdirSync(join(home, name), { recursive: true })
  app = await TestApplication.start({ env: { HOME: home } })
  const page = await app.page()
  // Finds elements by accessible name and role. With `hidden` it waits until there is no visible
  // one left.
  const shows = (name: string, role: string, hidden = false) =>
    page.waitForSelector(`::-p-aria([name="${name}"][role="${role}"])`, { hidden })

  const chosen = page.evaluate(() => api.selectDirectory())
  await shows('work', 'option')
  // Nobody has chosen the home folder yet.
  await page.keyboard.press('Enter')
  // The letter picks "work" and the line break presses Enter, which opens it.
  await page.keyboard.type('w\n')
  await shows('shop', 'option')
  // The letter that led here is forgotten.
  await page.keyboard.type('s\n')
  // "shop" is no longer an option because it is now the open folder.
  await shows('shop', 'option', true)
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await shows('Name', 'textbox')
  await page.keyboard.type('new\n')
  await shows('Name', 'textbox', true)
  expect(existsSync(join(home, 'work/shop/new'))).toBe(true)
  // A typed path leads away from where the dialog stands, with `~` for the home folder.
  await page.keyboard.type('~/attic\n')
  await shows('box', 'option')
  // With nothing typed, Enter chooses the open folder, "attic", and not "box" inside it.
  await page.keyboard.press('Enter')
  expect(await chosen).toBe(join(home, 'attic'))

  await app.dispose()
  removeHome(home)
})

/**
 * A flag for Node.js, handed to the application in `NODE_OPTIONS`. The module is loaded before the
 * application's own code.
 */
const onMac = `--import=${new URL('../test/as-mac.mjs', import.meta.url)}`

test('on macOS, the dock brings a closed window back and quits Orvane, and the person keeps their browser', async () => {
  app = await TestApplication.start({ env: { NODE_OPTIONS: onMac } })
  const page = await app.page()
  await app.until(() => app.output.includes('Creating terminal'), 'the terminal that keeps it from quitting')
  const browser = page.browser()
  /** The browser does the same with a click in the dock. Its new page goes at once. */
  const askForWindow = () => void browser.newPage().catch(() => {})
  // Orvane's window is still open, so this request is taken as one for the person's own browser,
  // and `opened` gets its one entry. After the window is closed, the same request must bring the
  // window back and leave that count at 1.
  askForWindow()
  const opened = async () => (await app.tell({ do: 'recorded' })).opened
  await app.until(async () => (await opened()).length === 1, "the person's browser")

  await page.close({ runBeforeUnload: true })
  await app.until(() => app.output.includes('[renderer] gone'), 'the end of the window')
  askForWindow()
  // The one that was closed may still be among them.
  await app.until(async () => (await app.pages()).some(other => other !== page), 'another window')
  expect(await opened()).toHaveLength(1)

  // Ending the whole browser counts as quitting. With a terminal open, that leads to a question,
  // and Cancel has to bring the window back.
  await (await app.page()).browser().close()
  const asked = async () => (await app.tell({ do: 'dialogs' })).dialogs
  await app.until(async () => (await asked())[0]?.title === 'Quit Orvane', 'the question about its terminal')
  await app.tell({ do: 'answer', button: 'Cancel' })
  await app.until(async () => (await app.pages()).length === 1, 'the window that was quit with the browser')
  await app.dispose()
})

test('on macOS, held keys repeat, a paste reaches the rest of a pipeline, and agents are heard of without a window', async () => {
  const home = newHome()
  const script = join(home, 'script.mjs')
  // Two seconds of work before the question leave time to close the window first.
  writeFileSync(
    script,
    `export default async agent => {
  await agent.message()
  if (await agent.work(2000)) await agent.choose('permission', { command: 'npm test' })
}`,
  )
  app = await TestApplication.start({
    env: { NODE_OPTIONS: onMac, HOME: home, CLAUDE_CONFIG_DIR: '', ORVANE_AGENT_SCRIPT: script },
  })
  const page = await app.page()
  await (await page.waitForSelector('::-p-text(Open Terminal)'))!.click()
  const id = await page.evaluate(async () => (await api.getWorkspaces())[0]!.sessions[0]!.id)
  // Looks at ten lines, joined by commas, so a text that wraps onto the next line is not found.
  const shows = (text: string) =>
    app.until(
      async () => (await page.evaluate(id => api.getTerminalPreview(id, 10), id)).join().includes(text),
      `"${text}"`,
    )
  const type = (text: string) => page.evaluate((id, text) => api.writeTerminal(id, text), id, text)
  await shows('at-prompt>')
  // `true` ends at once while the second part goes on. The file `began` tells that it runs, and
  // `head` then takes one line from the terminal itself. The paste must get there although the
  // first process of the pipeline is gone.
  await type('true | (sleep 0.3; echo > began; head -n 1 < /dev/tty > read)\r')
  await app.until(() => existsSync(join(home, 'began')), 'the rest of the pipeline')
  await type('\x1b')
  await type('a paste\r')
  await app.until(() => readIn(home).includes('a paste\n'), 'the paste')

  const browsers = execFileSync('ps', ['-A', '-ww', '-o', 'args='], { encoding: 'utf8' }).split('\n')
  const isOurs = (line: string) => line.includes(`--user-data-dir=${app.userData}`)
  // Those that it has started may come first.
  const browser = browsers.find(line => isOurs(line) && !line.includes(' --type='))
  expect(browser).toContain(' -ApplePressAndHoldEnabled NO ')

  // The spread keeps the other hook settings and changes only `enabled`. It comes before the agent
  // is started.
  await page.evaluate(async () =>
    api.setHookIntegration({ ...(await api.getSettings())!.agentHooks, enabled: true }),
  )
  await type('claude\r')
  await shows('? for shortcuts')
  await page.evaluate(id => api.sendTextToTerminal(id, 'Test it\r'), id)
  await page.close({ runBeforeUnload: true })
  await app.until(() => app.output.includes('[renderer] gone'), 'the end of the window')
  // Asked of the application and not of the page, which is closed by now.
  const alerts = async () => (await app.tell({ do: 'recorded' })).notifications
  await app.until(async () => (await alerts()).length > 0, 'an alert')
  expect(await alerts()).toEqual([{ title: 'Agent needs you', body: 'Waiting for approval: Bash' }])
  await app.dispose()
  removeHome(home)
})

/**
 * The file appears only when `head` is started. An empty text until then lets the caller ask again
 * without an error.
 */
const readIn = (home: string) => {
  const file = join(home, 'read')
  return existsSync(file) ? readFileSync(file, 'utf8') : ''
}
