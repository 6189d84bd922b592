/*
 * Builds windows, dialogs, menu, notifications, openers and the power monitor over one browser,
 * and wires their events together. The constructor hands WindowLayer a function that starts the
 * browser, and start() then awaits the layer's own start. Keys, clicks and stray pages come back
 * as window events and end in the menu, the tray, the person's own browser or the application. The
 * browser program is looked up anew at each launch, and a launch that finds no screen later on is
 * tried once more without one.
 */
import { readFileSync, realpathSync } from 'node:fs'
import { join } from 'node:path'
import type { Minimising } from './app-window'
import type { Application } from './application'
import { Browser } from './browser'
import { findBrowser, missingBrowserMessage } from './browser-location'
import { prepareProfile, profileOwner } from './browser-profile'
import { NoBrowser, NoScreen } from './cannot-start'
import { entryOnGnome, writeDesktopEntry } from './desktop-entry'
import { Dialogs } from './dialogs'
import type { TakenKey } from './keys'
import type { LookInTime } from './look-in-time'
import { ApplicationMenu } from './menu'
import { Notifications } from './notifications'
import { Openers, openWithSystem } from './openers'
import { PageFiles } from './page-files'
import { PowerMonitor } from './power'
import { hasScreen, moveTo, type Screen, screenIn } from './screen'
import { openTestChannel, type Recorded } from './test-channel'
import { Tray } from './tray'
import { WindowPlace } from './window-place'
import { WindowLayer } from './windows'

export interface DesktopOptions {
  /** Keeps the browser's profile and, in test mode, the test channel. */
  folder: string
  takenKeys: readonly TakenKey[]
  /** Plain values that a page can read while it loads. */
  facts: Record<string, unknown>
  /** How to look at the person's own files and folders. */
  inTime?: LookInTime
}

/** Everything of the desktop that the application uses, built over one browser. */
export class Desktop {
  readonly windows: WindowLayer
  readonly dialogs: Dialogs
  readonly menu: ApplicationMenu
  readonly notifications: Notifications
  readonly openers: Openers
  readonly power: PowerMonitor
  readonly pages: PageFiles
  readonly mainPlace: WindowPlace
  readonly gridPlace: WindowPlace
  private readonly folder: string
  /**
   * One list for the notifications, the openers and the test channel, so it must be filled in
   * place and not replaced.
   */
  private readonly recorded: Recorded[] = []
  /**
   * Set by showTray and cleared by removeTray, so listeners read it when an event comes rather
   * than keep a tray.
   */
  private shownTray: Tray | null = null
  private hasStarted = false

  constructor(
    private readonly app: Application,
    { folder, inTime, ...options }: DesktopOptions,
  ) {
    this.folder = folder
    this.mainPlace = new WindowPlace(folder, 'window.json', { width: 1200, height: 800 })
    this.gridPlace = new WindowPlace(folder, 'grid-window.json', { width: 1600, height: 900 })
    const devServer = app.identity.isPackaged ? undefined : process.env.ORVANE_DEV_SERVER
    this.pages = new PageFiles(join(app.paths.resources, 'renderer'), devServer)
    // Read synchronously, so a script that is missing makes the constructor throw.
    const script = (name: string) => readFileSync(join(app.paths.resources, 'platform', `${name}.js`), 'utf8')
    const windows = new WindowLayer((...how) => this.startBrowser(...how), {
      ...options,
      // A function, so that the environment is looked at when asked and not once at construction.
      minimising: () => (app.showsNothing || app.isMac ? 'hides' : minimisingOn(process.env)),
      pages: this.pages.serve,
      isMac: app.isMac,
      isDevelopment: Boolean(devServer),
      channelScript: script('channel'),
      pageLimitsScript: script('page-limits'),
      frameGuardScript: script('frame-guard'),
    })
    this.windows = windows
    const { recorded } = this
    const { isTest } = app
    this.dialogs = new Dialogs(windows, script('dialogs'), app.paths.home, inTime)
    this.menu = new ApplicationMenu(windows, this.dialogs, {
      name: app.identity.name,
      version: app.identity.version,
      isMac: app.isMac,
      quit: () => app.quit(),
    })
    this.notifications = new Notifications(windows, {
      record: isTest ? what => recorded.push(what) : null,
      program: app.system === 'linux' ? 'notify-send' : null,
      scripts: app.system === 'darwin' ? 'osascript' : null,
      entry: entryOnGnome,
      name: app.identity.name,
      picture: join(app.paths.resources, 'renderer', 'icon.svg'),
      onPress: () => app.emit('activate'),
    })
    // In a test, requests are only recorded. The empty string counts as success, since sendOn logs
    // a problem only when the answer is not empty.
    this.openers = new Openers(
      isTest
        ? async request => {
            recorded.push({ opened: request })
            return ''
          }
        : openWithSystem(app.system),
      inTime,
    )
    // With no windows, Math.max gets no arguments and gives -Infinity, which is earlier than any
    // time.
    this.power = new PowerMonitor(app.system, () =>
      Math.max(...windows.all().map(window => window.lastUsedAt)),
    )
    this.power.start()

    windows.on('opened', window => {
      window.on('unused-key', accelerator => {
        if (accelerator === 'F10') void this.menu.popUp()
        else if (app.isMac) this.menu.pressed(accelerator)
      })
      window.on('shown-by-person', () => this.shownTray?.onClick())
    })
    windows.on('quit', () => app.quit())
    windows.on('stray-page', address => void this.sendOn(address))
  }

  /** Starts the browser. What needs no window can be built meanwhile. */
  async start(): Promise<void> {
    writeDesktopEntry(this.app)
    await this.windows.start()
    // Set only once the first start has succeeded: until then startBrowser passes NoScreen on
    // instead of going on without a screen.
    this.hasStarted = true
    if (!this.app.isTest) return
    openTestChannel(this.folder, {
      dialogs: this.dialogs,
      menu: this.menu,
      tray: () => this.shownTray,
      power: this.power,
      recorded: this.recorded,
      quit: () => this.app.quit(),
    })
  }

  /** Started over ssh, or left behind by a desktop that has ended, it shows its windows where it is started once more. */
  async comeTo(screen: Screen): Promise<void> {
    if (this.app.showsNothing || !hasScreen(screen)) return
    // Noted before the move, because an unattended application goes back to it once comeInSight is
    // done.
    const former = screenIn(process.env)
    await this.windows.comeInSight(() => moveTo(screen))
    if (this.app.isUnattended) moveTo(former)
    else writeDesktopEntry(this.app)
  }

  private async startBrowser(...how: [withWindow: boolean, isHidden: boolean]): Promise<Browser> {
    const start = () => startBrowser(this.app, this.folder, this.mainPlace, ...how)
    try {
      return await start()
    } catch (error) {
      // Only a lack of screen after a successful start is worth a second try; a first start or
      // another error fails at once.
      if (!this.hasStarted || !(error instanceof NoScreen)) throw error
      console.error(`[browser] ${error.message} Orvane goes on without visible windows`)
      // Both display variables are blanked and the other values of the screen kept. The second
      // start is not caught here, so its failure reaches the caller.
      moveTo({ ...screenIn(process.env), DISPLAY: '', WAYLAND_DISPLAY: '' })
      return start()
    }
  }

  showTray(tooltip: string, onClick: () => void): Tray {
    this.shownTray = new Tray(tooltip, onClick)
    return this.shownTray
  }

  removeTray(): void {
    this.shownTray = null
  }

  /** What macOS brought to our browser goes to the person's own, unless it was a click to see Orvane again. */
  private async sendOn(address: string): Promise<void> {
    const isLink = /^(?:https?|file):/.test(address)
    const isShown = this.windows.all().some(({ isVisible, isMinimised }) => isVisible && !isMinimised)
    const program = ownBrowser(this.app, this.folder)
    // A link goes to the person's browser with its address. Any other address emits activate when
    // no window is in sight, and otherwise opens that browser without an address. When no browser
    // is found, a link is dropped.
    if (!isLink && !isShown) this.app.emit('activate')
    else if (program) {
      const problem = await this.openers.openOwnBrowser(program, isLink ? address : undefined)
      if (problem) console.error(`[browser] ${problem}`)
    }
  }

  async stop(): Promise<void> {
    this.power.stop()
    this.notifications.stop()
    // Callers still waiting for an answer get none: dismissAll empties the list without settling
    // their promises.
    this.dialogs.dismissAll()
    await this.windows.stop()
  }
}

/**
 * prepareProfile and profileOwner must be given the same folder, or the browser would be chosen by
 * the owner of another profile.
 */
export const profileIn = (folder: string) => join(folder, 'browser')

const ownBrowser = (app: Application, folder: string) =>
  findBrowser(process.env, app.system, profileOwner(profileIn(folder)))

/** Desktops that tile windows have no place for minimised ones. */
function minimisingOn(env: NodeJS.ProcessEnv): Minimising {
  if (!env.WAYLAND_DISPLAY) return 'hides'
  // One non-empty variable is enough: with WAYLAND_DISPLAY and NIRI_SOCKET set the answer is
  // does-nothing, with WAYLAND_DISPLAY alone may-do-nothing.
  const isTiling = env.SWAYSOCK || env.HYPRLAND_INSTANCE_SIGNATURE || env.NIRI_SOCKET
  return isTiling ? 'does-nothing' : 'may-do-nothing'
}

async function startBrowser(
  app: Application,
  folder: string,
  place: WindowPlace,
  withWindow: boolean,
  isHidden: boolean,
): Promise<Browser> {
  // Looked for each time: it may have been updated meanwhile.
  const program = ownBrowser(app, folder)
  if (!program) throw new NoBrowser(missingBrowserMessage(process.env, app.system))
  const profileFolder = profileIn(folder)
  prepareProfile(profileFolder, program, !app.isMac)
  // realpathSync throws for a path that does not exist, so prepareProfile has to come first. Any
  // one of the three conditions below asks for a headless browser, whatever withWindow says.
  return Browser.start({
    program,
    profileFolder: realpathSync(profileFolder),
    withWindow,
    place: place.read(),
    headless: isHidden || app.showsNothing || app.isUnattended,
    devtoolsPort: app.isTest ? process.env.ORVANE_TEST_DEVTOOLS_PORT : undefined,
  })
}
