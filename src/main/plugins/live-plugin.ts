import { mkdir, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import type { PluginManifest } from '../../shared/plugins/manifest'
import { inTime } from '../disk/in-time'
import { realPathInside } from '../disk/paths'
import { readManifestIn } from './manifest'
import { PluginServer } from './server/plugin-server'
import { RESTARTS_PER_WINDOW, RestartBudget } from './server/restart-budget'
import { versionSatisfies } from './version-range'

const RESTART_DELAY_MS = 500

/** Why a plugin doesn't run though it should. */
export interface PluginProblem {
  state: 'broken' | 'incompatible'
  reason: string
}

interface LivePluginOptions {
  appVersion: string
  /** Each plugin may keep its data in a folder here. */
  dataRoot: string
  /** Its server ended, or runs again. */
  onChange(): void
  /** Its server ended too often, and isn't started any more. The reason is for the person. */
  onCrash(reason: string): void
}

/** What runs of one installed plugin. */
export class LivePlugin {
  /** As it was when the plugin started; null for one that is off. */
  manifest: PluginManifest | null = null
  problem: PluginProblem | null = null
  server: PluginServer | null = null
  private budget = new RestartBudget()
  private restartTimer: NodeJS.Timeout | undefined
  /** Nothing of an earlier start runs any more. */
  private ended: Promise<unknown> = Promise.resolve()
  /** Counts the starts and stops: what began before the last of them has no effect. */
  private turn = 0

  constructor(
    private readonly id: string,
    private readonly options: LivePluginOptions,
  ) {}

  /** Ends what runs, and forgets how that went. */
  async stop(now = false): Promise<void> {
    this.turn++
    clearTimeout(this.restartTimer)
    const { server } = this
    this.manifest = null
    this.problem = null
    this.server = null
    this.ended = Promise.all([this.ended, server?.stop(now)])
    await this.ended
  }

  /** Starts it from its folder as that is now. What still runs ends first: two servers would fight over a port. */
  async start(folder: string): Promise<void> {
    const ended = this.stop()
    const { turn } = this
    await ended
    if (turn !== this.turn) return
    const found = await readManifestIn(folder)
    if (turn !== this.turn) return
    if ('error' in found) {
      this.problem = { state: 'broken', reason: found.error }
      return
    }
    this.manifest = found.manifest
    this.problem = this.problemOf(found.manifest)
    const { server } = found.manifest
    if (this.problem || !server) return

    const place = await findServer(folder, server)
    const data = join(this.options.dataRoot, this.id)
    // Without it, the server finds out when it wants to write there.
    await mkdir(data, { recursive: true }).catch(() => {})
    if (turn !== this.turn) return
    if (place) this.startServer(place, data)
    else this.problem = { state: 'broken', reason: `${server} is not in the plugin's folder` }
  }

  private problemOf({ id, requiresApp }: PluginManifest): PluginProblem | null {
    const { appVersion } = this.options
    if (id !== this.id) {
      const reason = `The folder's id is now "${id}", not "${this.id}" — remove it and install again`
      return { state: 'broken', reason }
    }
    if (!requiresApp || versionSatisfies(appVersion, requiresApp)) return null
    return { state: 'incompatible', reason: `Needs Orvane ${requiresApp}; this is ${appVersion}` }
  }

  private startServer({ entry, root }: ServerPlace, data: string): void {
    const env = {
      ...process.env,
      ORVANE_PLUGIN_ID: this.id,
      ORVANE_PLUGIN_DIR: root,
      ORVANE_PLUGIN_DATA: data,
      ORVANE_APP_VERSION: this.options.appVersion,
    }
    this.budget = new RestartBudget()
    const server = new PluginServer(entry, root, env, why => this.serverEnded(server, why))
    this.server = server
    server.start()
  }

  private serverEnded(server: PluginServer, why: string): void {
    if (server !== this.server) return
    if (this.budget.allowRestart()) {
      this.options.onChange()
      this.restartTimer = setTimeout(() => {
        server.start()
        this.options.onChange()
      }, RESTART_DELAY_MS)
      return
    }
    const times = RESTARTS_PER_WINDOW + 1
    const reason = `Turned off: its server stopped ${times} times within a minute (last: ${why})`
    this.options.onCrash(reason)
  }
}

/** Both without links. */
interface ServerPlace {
  entry: string
  root: string
}

async function findServer(folder: string, server: string): Promise<ServerPlace | null> {
  const find = async () => {
    const entry = await realPathInside(folder, server)
    return entry === null ? null : { entry, root: await realpath(folder) }
  }
  return inTime(folder, find).catch(() => null)
}
