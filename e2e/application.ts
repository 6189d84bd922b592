import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { existsSync, mkdtempSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import { createConnection, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import './steady-press'
import puppeteer, { type Browser, type Page } from 'puppeteer-core'
import type { PageApi } from '../src/bridge/types'
import { DEFAULT_SETTINGS } from '../src/shared/records/settings'

declare global {
  // What tests evaluate in a page.
  var api: PageApi
}

/** Far above what anything takes: only what never comes should fail on a busy machine. */
const PATIENCE_MS = 60_000

const ENTRY = fileURLToPath(new URL('../dist/main/index.js', import.meta.url))
const LIFELINE = new URL('../test/lifeline.mjs', import.meta.url).href

/**
 * Its terminals run one shell on every machine, whatever is installed there: tests know how to set that one up. The
 * welcome screen was accepted. Nobody watches the ports: every test opens some, and each application would look through all
 * processes for them.
 */
const FIRST_SETTINGS = {
  ...DEFAULT_SETTINGS,
  defaultShell: '/bin/bash',
  hasCompletedOnboarding: true,
  portMonitorEnabled: false,
}

interface StartOptions {
  /** The user-data folder of an earlier run; a new one by default. */
  userData?: string
  /** An installed application's program; by default the one that was built in the source tree. */
  program?: string
  env?: NodeJS.ProcessEnv
}

/** A whole application of its own, headless, as a person would use it. */
export class TestApplication {
  private printed = ''
  private readonly loggedBefore: number

  private constructor(
    readonly userData: string,
    private readonly process: ChildProcess,
  ) {
    this.loggedBefore = readLog(userData).length
    const note = (chunk: Buffer) => {
      this.printed += chunk
    }
    process.stdout?.on('data', note)
    process.stderr?.on('data', note)
  }

  static async start(options: StartOptions = {}): Promise<TestApplication> {
    const userData = options.userData ?? newUserData()
    // An earlier run's port may be another application's by now.
    rmSync(devtoolsPortFile(userData), { force: true })
    const child = spawn(
      options.program ?? process.execPath,
      options.program ? [] : ['--import', LIFELINE, ENTRY],
      {
        env: {
          ...process.env,
          ORVANE_TEST_USERDATA: userData,
          ORVANE_TEST_HEADLESS: '1',
          ORVANE_TEST_DEVTOOLS_PORT: '0',
          ...options.env,
        },
      },
    )
    const app = new TestApplication(userData, child)
    try {
      // To ask a browser that isn't there yet, twenty times a second, costs far more than a look at a file.
      await app.until(() => app.hasEnded || existsSync(channelIn(userData)), 'the browser')
      await app.until(async () => (await app.pages()).length > 0, 'a page')
      await drawLittle((await app.pages())[0]!)
    } catch (error) {
      // The test never gets it, so it couldn't end it.
      await app.kill()
      throw error
    }
    return app
  }

  /** All that this run has printed and logged. */
  get output(): string {
    return this.printed + readLog(this.userData).slice(this.loggedBefore)
  }

  private connection: Promise<Browser> | undefined
  private connectedAt = 0

  /** The pages of all windows, the oldest first. */
  async pages(): Promise<Page[]> {
    this.connection ??= this.connect()
    try {
      const browser = await this.connection
      if (!browser.connected) throw new Error('The browser has ended')
      const all = await browser.pages()
      const pages = all.filter(page => page.url().startsWith('https://app.orvane.internal'))
      // A page that went to its address just as the client came may keep its former one there.
      if (pages.length === 0 && Date.now() - this.connectedAt > 2000) await this.disconnect()
      return pages
    } catch (error) {
      // It does not listen yet, or another one takes its place.
      this.connection = undefined
      if (this.hasEnded) throw new Error(`The application ended: ${this.output}`, { cause: error })
      return []
    }
  }

  private async connect(): Promise<Browser> {
    const [port] = readFileSync(devtoolsPortFile(this.userData), 'utf8').split('\n')
    this.connectedAt = Date.now()
    return puppeteer.connect({
      browserURL: `http://127.0.0.1:${port}`,
      defaultViewport: null,
      // No test asks for them, and each load of a page has hundreds.
      networkEnabled: false,
      issuesEnabled: false,
    })
  }

  private async disconnect(): Promise<void> {
    const { connection } = this
    this.connection = undefined
    await (await connection)?.disconnect()
  }

  /** The main window's page, with the sessions of the last run and their rows. */
  async page(): Promise<Page> {
    const [page] = await this.pages()
    page!.setDefaultTimeout(PATIENCE_MS)
    await page!.waitForFunction(() => {
      const root = document.querySelector('#root')
      const text = root?.textContent
      return text && !text.includes('Restoring sessions…') && !root.querySelector('aside > [aria-busy]')
    })
    return page!
  }

  /**
   * Has everything as after the first start, for the next test: the home folder's session with a shell that nobody used, and
   * a page that was loaded anew. What lies in the home folder stays. A start costs the processors several times as much.
   */
  async startOver(): Promise<Page> {
    const page = await this.page()
    await page.evaluate(async settings => {
      for (const { id, isHome, sessions } of await api.getWorkspaces()) {
        for (const session of sessions) {
          await api.killTerminal(session.id)
          await api.removeSession(id, session.id)
        }
        if (isHome) await api.addSession(id, 'regular', undefined, undefined, 'Main')
        else await api.removeWorkspace(id)
      }
      await api.saveTemplates([])
      await api.saveSettings(settings)
      localStorage.clear()
    }, FIRST_SETTINGS)
    await page.reload()
    return this.page()
  }

  /** One command to the test channel. */
  tell(command: Record<string, unknown>) {
    return tell(this.userData, command)
  }

  async until(
    condition: () => Promise<boolean> | boolean,
    what: string,
    timeout = PATIENCE_MS,
  ): Promise<void> {
    const end = Date.now() + timeout
    while (!(await whenDrawn(condition))) {
      if (Date.now() > end) throw new Error(`Waited in vain for ${what}.\n${this.output}`)
      await new Promise(resolve => setTimeout(resolve, 50))
    }
  }

  /** Starts it once more, which brings the running one forward. Answers what the second start says. */
  async startAgain(): Promise<string> {
    return (await startInVain(this.userData)).stdout
  }

  /** The main process. */
  get pid(): number {
    return this.process.pid!
  }

  private browser: number | undefined

  /** The browser may outlive the application for a moment. Its profile names the process that has it. */
  private noteBrowser(): void {
    try {
      const owner = readlinkSync(join(this.userData, 'browser', 'SingletonLock'))
      this.browser = Number(owner.split('-').at(-1))
    } catch {
      // None was started.
    }
  }

  get hasEnded(): boolean {
    return this.process.exitCode !== null || this.process.signalCode !== null
  }

  /** Ends it as the menu does, answering the question about running terminals. */
  async quit(): Promise<void> {
    if (this.hasEnded) return
    this.noteBrowser()
    const ended = new Promise(resolve => this.process.once('exit', resolve))
    await this.tell({ do: 'quit' })
    const timer = setInterval(() => {
      this.tell({ do: 'answer', button: 'Terminate All & Quit' }).catch(() => {})
    }, 100)
    await ended
    clearInterval(timer)
    await this.disconnect()
  }

  /** Ends it without giving it the time to do anything about it. */
  async kill(): Promise<void> {
    if (this.hasEnded) return
    this.noteBrowser()
    const ended = new Promise(resolve => this.process.once('exit', resolve))
    this.process.kill('SIGKILL')
    await ended
    await this.disconnect()
  }

  /** Quits and removes everything it kept. */
  async dispose(): Promise<void> {
    await this.quit()
    // It would write its profile anew.
    await this.until(() => !isRunning(this.browser), 'the end of the browser')
    // Its helpers may write for a moment longer.
    rmSync(this.userData, { recursive: true, force: true, maxRetries: 10 })
  }
}

/** Without a graphics processor, blurred backdrops and all that moves keep a processor busy. */
async function drawLittle(page: Page): Promise<void> {
  const devtools = await page.createCDPSession()
  const features = ['prefers-reduced-transparency', 'prefers-reduced-motion'].map(name => ({
    name,
    value: 'reduce',
  }))
  await devtools.send('Emulation.setEmulatedMedia', { features })
}

/** A start that ends by itself. */
export function startInVain(userData: string, env: NodeJS.ProcessEnv = {}) {
  return promisify(execFile)(process.execPath, [ENTRY], {
    env: { ...process.env, ORVANE_TEST_USERDATA: userData, ORVANE_TEST_HEADLESS: '1', ...env },
    timeout: 20_000,
  })
}

function isRunning(pid: number | undefined): boolean {
  try {
    return pid !== undefined && process.kill(pid, 0)
  } catch {
    return false
  }
}

const readLog = (userData: string) => {
  const log = join(userData, 'orvane.log')
  return existsSync(log) ? readFileSync(log, 'utf8') : ''
}

/** Where its browser writes on which port it lets a client attach. */
const devtoolsPortFile = (userData: string) => join(userData, 'browser', 'DevToolsActivePort')

/** The test channel of the application with this user-data folder, which stands once its browser does. */
const channelIn = (folder: string) => join(folder, 'test.sock')

/** One command to the test channel in a folder. */
// biome-ignore lint/suspicious/noExplicitAny: each command has an answer of its own.
export function tell(folder: string, command: Record<string, unknown>): Promise<any> {
  return new Promise((resolve, reject) => {
    const connection = createConnection(channelIn(folder))
    connection.once('error', reject)
    connection.once('data', data => {
      connection.end()
      resolve(JSON.parse(data.toString()))
    })
    connection.write(`${JSON.stringify(command)}\n`)
  })
}

function newUserData(): string {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-e2e-'))
  writeFileSync(join(folder, 'config.json'), JSON.stringify({ settings: FIRST_SETTINGS }))
  return folder
}

/** Systems give no connection one of these, so nothing takes it away before a test uses it. */
const FIRST_PORT = 20_000
const PORTS = 10_000

export async function freePort(): Promise<number> {
  for (;;) {
    const port = FIRST_PORT + randomInt(PORTS)
    const server = createServer()
    const isFree = await new Promise(resolve => {
      server.once('error', () => resolve(false))
      server.listen(port, '127.0.0.1', () => resolve(true))
    })
    if (!isFree) continue
    await new Promise(resolve => server.close(resolve))
    return port
  }
}

/** What a condition looks at may not be there yet, such as a page that is still loaded. */
async function whenDrawn(condition: () => Promise<boolean> | boolean): Promise<boolean> {
  try {
    return await condition()
  } catch (error) {
    if (String(error).includes('failed to find element')) return false
    throw error
  }
}
