import { EventEmitter } from 'node:events'
import { accessSync, constants, existsSync, mkdirSync, readdirSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { CannotStart, systemReason } from './cannot-start'
import { hasScreen, type Screen } from './screen'

const FOR_FOLDERS = constants.R_OK | constants.W_OK | constants.X_OK

export interface ApplicationIdentity {
  name: string
  id: string
  version: string
  /** The build that people install, as opposed to one started from the source tree. */
  isPackaged: boolean
  /** Holds what was built: pages, injected scripts, pictures. */
  resourcesFolder: string
}

export interface ApplicationPaths {
  userData: string
  downloads: string
  temporary: string
  home: string
  resources: string
}

/** A request to quit or to close a window; whoever hears of it can stop it. */
export class StoppableRequest {
  isStopped = false

  /** The signal that asks to quit, if one does. */
  constructor(readonly signal?: NodeJS.Signals) {}

  stop(): void {
    this.isStopped = true
  }
}

interface ApplicationEvents {
  /** Started again, or chosen in the dock, while it runs. */
  activate: [screen?: Screen]
  'before-quit': [request: StoppableRequest]
}

/** The application as the system sees it: who it is, where it keeps things, how it ends. */
export class Application extends EventEmitter<ApplicationEvents> {
  readonly paths: ApplicationPaths
  /** In test mode, a test may look in and answer dialogs. */
  readonly isTest: boolean
  readonly showsNothing: boolean
  /** A request to quit went through. */
  isEnding = false

  constructor(
    readonly identity: ApplicationIdentity,
    /** A value, so that the rules of macOS can be tested elsewhere. */
    readonly system: NodeJS.Platform = process.platform,
    private readonly env: NodeJS.ProcessEnv = process.env,
    /** The last step of quitting. */
    private readonly end: () => Promise<void> | void = () => {},
  ) {
    super()
    const home = homedir()
    this.isTest = !!env.ORVANE_TEST_USERDATA
    this.showsNothing = this.isTest && env.ORVANE_TEST_HEADLESS === '1'
    this.paths = {
      userData: env.ORVANE_TEST_USERDATA || join(settingsFolder(system, home, env), identity.name),
      downloads: env.XDG_DOWNLOAD_DIR || join(home, 'Downloads'),
      temporary: tmpdir(),
      home,
      resources: identity.resourcesFolder,
    }
  }

  /** To be called before anything is kept there. */
  prepareUserData(): void {
    const { userData } = this.paths
    let path = userData
    try {
      mkdirSync(userData, { recursive: true, mode: 0o700 })
      accessSync(userData, FOR_FOLDERS)
      // A start as another user, such as with sudo, leaves behind what is not ours.
      for (const entry of readdirSync(userData, { withFileTypes: true })) {
        path = join(userData, entry.name)
        if (entry.isDirectory()) accessSync(path, FOR_FOLDERS)
        else if (entry.isFile() && existsSync(path)) accessSync(path, constants.R_OK)
      }
    } catch (error) {
      throw new CannotStart(`Orvane can't keep its records in ${path}: ${systemReason(error as Error)}.`)
    }
  }

  get isMac(): boolean {
    return this.system === 'darwin'
  }

  /** There is no screen, so nobody sees the windows or can answer a question. One may come, and go. */
  get isUnattended(): boolean {
    return !this.showsNothing && this.system === 'linux' && !hasScreen(this.env)
  }

  /** Asks everyone who wants to be asked, then ends the process. */
  quit(signal?: NodeJS.Signals): void {
    if (this.isEnding) return
    const request = new StoppableRequest(signal)
    this.emit('before-quit', request)
    if (request.isStopped || this.isEnding) return
    this.isEnding = true
    Promise.resolve(this.end())
      .catch(error => console.error('[application] Ending failed:', error))
      .finally(() => process.exit(0))
  }

  /** The last one comes when the terminal that Orvane was started from closes. */
  quitOnSignals(): void {
    for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => this.quit(signal))
  }
}

function settingsFolder(system: NodeJS.Platform, home: string, env: NodeJS.ProcessEnv): string {
  if (system === 'darwin') return join(home, 'Library', 'Application Support')
  return env.XDG_CONFIG_HOME || join(home, '.config')
}
