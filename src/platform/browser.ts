import { type ChildProcess, spawn } from 'node:child_process'
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import type { Protocol } from 'devtools-protocol'
import { browserFailure } from './browser-failure'
import { NoBrowser } from './cannot-start'
import { DevtoolsPipe, DevtoolsSession } from './devtools-pipe'
import { FirstWindow } from './first-window'
import { isRunning } from './is-running'
import { keepTemporary, meetingPlace, removeMeetingPlace } from './kept-temporary'

export interface BrowserOptions {
  program: string
  /** Keeps local storage and permissions of the pages. */
  profileFolder: string
  headless: boolean
  /** It comes up with a window, which somebody must take. */
  withWindow?: boolean
  /** Of that window. Some desktops make one larger for good that comes up larger than the person had it. */
  place?: Protocol.Browser.Bounds
  /** Lets an outside client attach to the pages. With "0" the browser finds a port, and writes it into its profile. */
  devtoolsPort?: string
}

const START_TIMEOUT_MS = 30_000
const END_TIMEOUT_MS = 3000

/** What would only cost time and memory, and call the browser's maker. */
const UNUSED_FEATURES = [
  'Translate',
  'MediaRouter',
  'OptimizationHints',
  'AutofillServerCommunication',
  'DialMediaRouteProvider',
  // The suggestions of an address bar, which no window has, would get a process of their own.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'NetworkTimeServiceQuerying',
]
/** A process that waits for the next page, so that it opens sooner. */
const SPARE_PROCESS = 'SpareRendererForSitePerProcess'

/** Where it asks who is signed in, and the key for its maker's services. */
const ACCOUNTS = { urls: { gaia_url: { url: 'http://127.0.0.1:1/' } }, api_keys: { GOOGLE_API_KEY: 'none' } }

const FLAGS = [
  '--no-first-run',
  '--no-default-browser-check',
  '--hide-crash-restore-bubble',
  '--password-store=basic',
  '--use-mock-keychain',
  '--disable-background-networking',
  '--disable-breakpad',
  '--disable-component-update',
  // It asks for updates, and who is signed in, all the same: of nobody.
  '--component-updater=url-source=http://127.0.0.1:1/',
  // Given `--gaia-url` or, on Macs, no key, it warns of that in a bar above each window. As root, nobody sees such bars.
  `--gaia-config-contents=${JSON.stringify(ACCOUNTS)}`,
  // Google Chrome for Testing has one that says what it is for.
  '--disable-infobars',
  '--disable-default-apps',
  '--disable-domain-reliability',
  '--disable-extensions',
  '--disable-hang-monitor',
  '--disable-popup-blocking',
  '--disable-prompt-on-repost',
  '--disable-quic',
  '--disable-sync',
  // A frame takes the keyboard only after a press in it.
  '--enable-features=BlockingFocusWithoutUserActivation',
  '--metrics-recording-only',
  // Hidden windows do the same work as visible ones: they start the terminals of scheduled prompts.
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
]

/** Until its page has drawn, a window shows the browser's own colours, and these are the dark ones. */
const DARK_CONTENT = '--force-dark-mode'
/** On Linux the first picture of all has the colour of the desktop's widgets. */
const DARK_FRAME = { GTK_THEME: 'Adwaita:dark' }

/** The browser process behind the windows, and its DevTools connection. */
export class Browser {
  /** With its status, or null when it was killed or we ended it. */
  readonly ended: Promise<number | null>
  readonly devtools: DevtoolsSession
  private isClosing = false
  private firstWindow: Promise<{ targetId: string }> | undefined
  /** A browser from a snap has a temporary folder of its own, where nothing can be seen. */
  private meetingPlace: string[] = []
  /** Programs that ask the running browser for a window. */
  private readonly requests = new Set<ChildProcess>()

  private constructor(
    private readonly options: BrowserOptions,
    private readonly process: ChildProcess,
    private readonly failed: Promise<never>,
    firstWindow: FirstWindow | null,
  ) {
    const [, , , output, input] = process.stdio
    // One that no longer listens is about to end, or else would keep the profile from the next.
    const end = () => setTimeout(() => process.kill('SIGKILL'), END_TIMEOUT_MS).unref()
    this.devtools = new DevtoolsSession(new DevtoolsPipe(output as Writable, input as Readable, end))
    this.firstWindow = firstWindow?.openedIn(this.devtools)
    const letGo = keepTemporary(() => meetingPlace(options.profileFolder))
    this.ended = new Promise(resolve =>
      process.once('exit', (status, signal) => {
        letGo()
        if (signal) removeMeetingPlace(options.profileFolder)
        resolve(this.isClosing ? null : status)
      }),
    )
  }

  /** Its windows are on no screen. */
  get isHeadless(): boolean {
    return this.options.headless
  }

  /** False when something has deleted the place where it hears of new windows: whoever asked would become a browser. */
  get canBeAsked(): boolean {
    if (this.options.headless) return true
    return this.meetingPlace.every(isThere)
  }

  static async start(options: BrowserOptions): Promise<Browser> {
    clearAfterKilled(options.profileFolder)
    try {
      return await Browser.launch(options)
    } catch (error) {
      if (!(error instanceof ProfileInUse)) throw error
      endLeftoverBrowser(options.profileFolder)
      return Browser.launch(options)
    }
  }

  private static async launch(options: BrowserOptions): Promise<Browser> {
    changePreferences(options.profileFolder)
    const firstWindow = options.withWindow ? await FirstWindow.prepare() : null
    const opening = firstWindow ? `--app=${firstWindow.address}` : '--no-startup-window'
    const child = spawn(options.program, [...browserArguments(options), opening], {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      // Ctrl+C in the terminal that Orvane was started from is for Orvane alone.
      detached: true,
      env: { ...process.env, ...DARK_FRAME },
    })
    let complaint = ''
    child.stderr!.on('data', (chunk: Buffer) => {
      if (complaint.length < 4000) complaint += chunk
    })
    const failed = new Promise<never>((_, reject) => {
      child.once('error', error => reject(browserFailure(options.program, error.message)))
      child.once('exit', code => {
        if (code === 0) reject(new ProfileInUse(`Another browser uses ${options.profileFolder}.`))
        else reject(browserFailure(options.program, complaint))
      })
      setTimeout(
        () => reject(browserFailure(options.program, 'It did not answer.')),
        START_TIMEOUT_MS,
      ).unref()
    })
    failed.catch(() => {})
    const browser = new Browser(options, child, failed, firstWindow)
    await browser.begin(browser.devtools.send('Target.setDiscoverTargets', { discover: true }))
    browser.meetingPlace = meetingPlace(options.profileFolder).filter(isThere)
    return browser
  }

  /** For the first work with it: a browser that can't start may end only then, and its exit says more than a broken pipe. */
  async begin(work: Promise<unknown>): Promise<void> {
    try {
      await Promise.race([work, this.failed])
    } catch (error) {
      this.process.kill()
      throw await this.failed.catch(reason => reason ?? error)
    }
  }

  /** The window that it came up with, for whoever is the first to ask. */
  takeFirstWindow(): Promise<{ targetId: string }> | undefined {
    const { firstWindow } = this
    this.firstWindow = undefined
    return firstWindow
  }

  /** Asks for a window on an address, until it is given up. It is there when the address is asked for. */
  async openWindow(address: string, givenUp: AbortSignal): Promise<void> {
    // Started now, the browser would come up on its own, with nobody to end it.
    if (this.isClosing || this.process.exitCode !== null) throw new Error('The browser has ended')
    if (this.options.headless) {
      await this.devtools.send('Target.createTarget', { url: address, newWindow: true })
      return
    }
    // Only the browser's own command line makes a window without browser furniture; started again with the same
    // profile, it hands the request to the running browser.
    const request = spawn(
      this.options.program,
      [...browserArguments(this.options, false), `--app=${address}`],
      { stdio: 'ignore', signal: givenUp, killSignal: 'SIGKILL' },
    )
    this.requests.add(request)
    await new Promise((resolve, reject) => {
      request.once('exit', resolve)
      request.once('error', reject)
    }).finally(() => this.requests.delete(request))
  }

  /** Ends the browser with all its windows. */
  async stop(): Promise<void> {
    this.isClosing = true
    // One that finds no browser any more would become one itself.
    for (const request of this.requests) request.kill('SIGKILL')
    const ended = new Promise(resolve => this.process.once('exit', resolve))
    if (this.process.exitCode !== null || this.process.signalCode !== null) return
    this.devtools.send('Browser.close').catch(() => {})
    const timer = setTimeout(() => this.process.kill('SIGKILL'), END_TIMEOUT_MS)
    await ended
    clearTimeout(timer)
  }
}

/**
 * Pages could reach any server by a hint to connect ahead, and on Linux the first letters in a text field would fetch a dictionary.
 * No flag or policy stops either, only the browser's own settings do: 2 stands for never. A dictionary that is there stays in use.
 * Nothing in a window undoes the browser's own zoom, so each start does.
 */
function changePreferences(profileFolder: string): void {
  const folder = join(profileFolder, 'Default')
  const file = join(folder, 'Preferences')
  const stored = readPreferences(file)
  const wouldFetch = process.platform === 'linux' && !hasDictionary(profileFolder)
  const changed: Preferences = {
    ...stored,
    net: { ...stored.net, network_prediction_options: 2 },
    // Without the second one, an older setting, the first is filled from the system's language.
    spellcheck: wouldFetch ? { ...stored.spellcheck, dictionaries: [], dictionary: '' } : stored.spellcheck,
    partition: stored.partition && { ...stored.partition, per_host_zoom_levels: undefined },
  }
  const text = JSON.stringify(changed)
  if (text === JSON.stringify(stored)) return
  mkdirSync(folder, { recursive: true })
  writeFileSync(file, text)
}

function hasDictionary(profileFolder: string): boolean {
  const folder = join(profileFolder, 'Dictionaries')
  return existsSync(folder) && readdirSync(folder).some(name => name.endsWith('.bdic'))
}

interface Preferences {
  net?: { network_prediction_options?: number }
  spellcheck?: { dictionaries?: string[]; dictionary?: string }
  partition?: { per_host_zoom_levels?: unknown }
}

function readPreferences(file: string): Preferences {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) ?? {}
  } catch {
    // There are none yet, or the browser would begin anew with them.
    return {}
  }
}

/** A browser that outlived its application took the start upon itself, as browsers do, and the new one ended. */
class ProfileInUse extends NoBrowser {}

function endLeftoverBrowser(profileFolder: string): void {
  const owner = readLock(profileFolder)
  try {
    if (owner) process.kill(owner.pid, 'SIGKILL')
  } catch (error) {
    // It may have ended by itself.
    if ((error as NodeJS.ErrnoException).code !== 'ESRCH') throw error
  }
  release(profileFolder)
}

/**
 * What a browser left that ended together with Orvane. A lock under another name of this machine would keep the next one from
 * ever starting. Nobody else uses the profile: of each there is one Orvane at a time.
 */
function clearAfterKilled(profileFolder: string): void {
  const owner = readLock(profileFolder)
  if (owner && (owner.machine !== hostname() || !isRunning(owner.pid))) release(profileFolder)
}

function release(profileFolder: string): void {
  rmSync(lockOf(profileFolder), { force: true })
  removeMeetingPlace(profileFolder)
}

const isThere = (path: string) => lstatSync(path, { throwIfNoEntry: false }) !== undefined

/** The browser's own lock: a link to the name of the machine and its process id. */
const lockOf = (profileFolder: string) => join(profileFolder, 'SingletonLock')

function readLock(profileFolder: string): { machine: string; pid: number } | undefined {
  try {
    const [, machine = '', pid] = /^(.*)-(\d+)$/.exec(readlinkSync(lockOf(profileFolder))) ?? []
    return pid ? { machine, pid: Number(pid) } : undefined
  } catch {
    // There is none.
    return undefined
  }
}

function browserArguments(options: BrowserOptions, withPipe = true): string[] {
  const flags = [`--user-data-dir=${options.profileFolder}`]
  // The browser refuses to run as root with its sandbox; the second flag hides its warning bar.
  if (process.getuid?.() === 0) flags.push('--no-sandbox', '--test-type')
  // Left to itself, it looks for an X server where the desktop has none.
  if (process.env.WAYLAND_DISPLAY && !process.env.DISPLAY) flags.push('--ozone-platform=wayland')
  // A held key would open the system's menu of accents, in terminals too, where people move with "j".
  if (process.platform === 'darwin') flags.push('-ApplePressAndHoldEnabled', 'NO')
  if (!withPipe) return flags
  // Nobody waits for a page that nobody sees.
  const unused = options.headless ? [...UNUSED_FEATURES, SPARE_PROCESS] : UNUSED_FEATURES
  flags.push(...FLAGS, `--disable-features=${unused}`, '--remote-debugging-pipe')
  if (options.headless) flags.push('--headless=new', '--mute-audio')
  else flags.push(DARK_CONTENT)
  const { width, height, left, top } = options.place ?? {}
  if (width && !options.headless) flags.push(`--window-size=${width},${height}`)
  if (left !== undefined && !options.headless) flags.push(`--window-position=${left},${top}`)
  if (options.devtoolsPort) flags.push(`--remote-debugging-port=${options.devtoolsPort}`)
  return flags
}
