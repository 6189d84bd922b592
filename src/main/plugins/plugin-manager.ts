/*
 * Connects the saved list of plugins with the processes and panels that run for them. A change is
 * first written to the records; renew then closes the plugin's frames and starts or stops its
 * LivePlugin to match. Installations and removals wait for one another in a queue, and actions end
 * in a result, with errors turned into refusals by acting. Questions from panels and messages go
 * to the running server, while the overview and openPanel use the manifest that it was started
 * with, or else the one on the disk.
 */
import { realpath } from 'node:fs/promises'
import type { PluginPreviewAnswer, PluginUpdateAnswer } from '../../shared/plugins/install'
import type { PluginManifest } from '../../shared/plugins/manifest'
import type { PluginMentionGroup } from '../../shared/plugins/mentions'
import type {
  PluginActionResult,
  PluginCallResult,
  PluginOverview,
  PluginOverviewRow,
  PluginPanelOpened,
  PluginRecord,
  PluginState,
} from '../../shared/plugins/plugins'
import { inTime } from '../disk/in-time'
import type { RecordStore } from '../records/store'
import { Refusal } from '../refusal'
import type { PluginInstaller } from './install/plugin-installer'
import { InstalledPlugins } from './installed-plugins'
import { LivePlugin, type PluginProblem } from './live-plugin'
import { type ManifestAnswer, readManifestIn } from './manifest'
import { readMentionItems } from './mention-items'
import type { PluginPanels } from './panels/plugin-panels'
import { refusalOf } from './refusal-of'

const CALL_TIMEOUT_MS = 15_000
const MENTION_TIMEOUT_MS = 1500
const MAX_QUERY = 200
/**
 * At most 80 characters, a letter first: "mentions.search" passes, "two words" doesn't.
 */
const METHOD = /^[A-Za-z][\w.-]{0,79}$/

/** The session whose message somebody writes. */
export interface MentionSession {
  id: string
  name: string
  cwd: string
}

interface PluginManagerOptions {
  store: RecordStore
  installer: PluginInstaller
  panels: Pick<PluginPanels, 'open' | 'forget'>
  appVersion: string
  /** Each plugin may keep its data in a folder here, which outlives it. */
  dataRoot: string
  /** The overview is another one now. */
  onChange(): void
}

/** The installed plugins, and what runs of them. */
export class PluginManager {
  /**
   * Filled by liveFor at first need. An entry stays after a removal, so a plugin installed again
   * under the same id meets the same object.
   */
  private readonly live = new Map<string, LivePlugin>()
  /** Ends when the last installation or removal has. */
  private lastChange: Promise<unknown> = Promise.resolve()
  private readonly installed: InstalledPlugins

  constructor(private readonly options: PluginManagerOptions) {
    this.installed = new InstalledPlugins(options.store, options.onChange)
  }

  async start(): Promise<void> {
    await this.options.installer.clearStaging()
    await this.renewAll()
  }

  /** Kills all servers. Nobody has to wait for that: they end with Orvane. */
  stop(): void {
    for (const plugin of this.live.values()) void plugin.stop(true)
  }

  async overview(): Promise<PluginOverview> {
    const { enabled, list } = this.installed.read()
    const plugins: PluginOverviewRow[] = []
    // One after another, which keeps the order of the list.
    for (const record of list) plugins.push(await this.rowOf(record, enabled && record.enabled))
    return { enabled, plugins }
  }

  async setGlobal(enabled: boolean): Promise<void> {
    // Setting the switch to what it is already would otherwise restart every server.
    if (this.installed.read().enabled === enabled) return
    this.installed.turnAll(enabled)
    await this.renewAll()
  }

  setEnabled(id: string, enabled: boolean): Promise<PluginActionResult> {
    return this.acting(async () => {
      // Clears an earlier crash too, since rowOf shows "crashed" for as long as one is recorded.
      this.installed.change(id, { enabled, crash: undefined })
      await this.renew(id)
    })
  }

  restart(id: string): Promise<PluginActionResult> {
    return this.acting(async () => {
      // Called for its refusal: an unknown id ends here and gets no live entry.
      this.installed.get(id)
      await this.renew(id)
      // A failed start leaves its reason here. setEnabled and approve don't look at it and leave
      // it to the overview.
      const problem = this.live.get(id)?.problem
      if (problem) throw new Refusal(problem.state, problem.reason)
    })
  }

  previewFolder(folder: string): Promise<PluginPreviewAnswer> {
    return this.options.installer.previewFolder(folder, this.installed.read().list)
  }

  previewGithub(spec: string): Promise<PluginPreviewAnswer> {
    return this.options.installer.previewGithub(spec, this.installed.read().list)
  }

  async checkUpdate(id: string): Promise<PluginUpdateAnswer> {
    try {
      // The await matters: without it a rejection would leave the method past this catch.
      return await this.options.installer.previewUpdate(this.installed.get(id))
    } catch (error) {
      return refusalOf(error)
    }
  }

  cancel(token: string): Promise<void> {
    return this.options.installer.cancel(token)
  }

  /** Installs or updates what the person has read. */
  approve(token: string): Promise<PluginActionResult> {
    return this.acting(() =>
      this.inTurn(async () => {
        // Checked within the turn, so no other installation or removal can come between the check
        // and the change.
        await this.refuseOutdated(token)
        const { installer } = this.options
        const record = await installer.approve(token)
        const { id, source, dir } = record
        // An update keeps the rest of the record, such as whether the plugin is on, and drops the
        // crash of the old code.
        if (this.installed.find(id)) this.installed.change(id, { source, dir, crash: undefined })
        else this.installed.add(record)
        await this.renew(id)
        // After renew, so that no server still runs from a folder that is being deleted. A folder
        // plugin is used where it lies, and its files are left alone.
        if (source.kind === 'github') await installer.removeRevisions(id, dir)
      }),
    )
  }

  remove(id: string): Promise<PluginActionResult> {
    return this.acting(() =>
      this.inTurn(async () => {
        const { source } = this.installed.get(id)
        // The record goes first, so openPanel refuses from here on, even while the server is still
        // ending.
        this.installed.remove(id)
        this.options.panels.forget(id)
        // Awaited, unlike the stop in renew, because the files are deleted next.
        await this.liveFor(id).stop()
        if (source.kind === 'github') await this.options.installer.removeRevisions(id, null)
      }),
    )
  }

  /** What the plugins offer for a message. Who takes too long is left out. */
  async mentions(query: string, session: MentionSession | null): Promise<PluginMentionGroup[]> {
    const groups = await Promise.all(
      this.installed.read().list.map(async ({ id }) => {
        const { manifest, server } = this.liveFor(id)
        // Goes by the running plugin: without a server there is nobody to ask.
        if (!manifest?.mentions || !server) return []
        const params = { query: query.slice(0, MAX_QUERY), session }
        // A failure or a timeout becomes null, which gives no items, so one plugin can't spoil the
        // answers of the others. They are asked at the same time, so the waits don't add up.
        const answer = await server.call('mentions.search', params, MENTION_TIMEOUT_MS).catch(() => null)
        const items = readMentionItems(answer)
        return items.length > 0 ? [{ pluginId: id, title: manifest.mentions.title, items }] : []
      }),
    )
    return groups.flat()
  }

  /** Hands a panel's call to its server. */
  async call(id: string, method: unknown, params: unknown): Promise<PluginCallResult> {
    if (typeof method !== 'string' || !METHOD.test(method))
      return { ok: false, error: 'method must be a plain name' }
    // Looks in the map and not through liveFor, so that an unknown id doesn't create an entry.
    const server = this.live.get(id)?.server
    if (!server) return { ok: false, error: "the plugin's server is not running" }
    try {
      return { ok: true, result: await server.call(method, params, CALL_TIMEOUT_MS) }
    } catch (error) {
      return { ok: false, error: (error as Error).message }
    }
  }

  async openPanel(id: string): Promise<PluginPanelOpened> {
    try {
      const record = this.installed.find(id)
      const found = record && (await this.readManifest(record))
      // OpenPanel wants a root without links. A failure is kept as null and reported last, after
      // the reasons that say more.
      const root = record && (await inTime(record.dir, () => realpath(record.dir)).catch(() => null))
      // It may have been turned off meanwhile.
      if (!found || !this.installed.isOn(id)) throw new Refusal('off', 'The plugin is off')
      // The order decides which reason the person sees: off, a failed start, a bad manifest, no
      // panel, then a missing folder.
      const { problem } = this.liveFor(id)
      if (problem) throw new Refusal(problem.state, problem.reason)
      if ('error' in found) throw new Refusal('broken', found.error)
      const { panel, network } = found.manifest
      if (!panel) throw new Refusal('no_panel', 'This plugin has no panel')
      if (!root) throw new Refusal('no_folder', "The plugin's folder is gone")
      const url = this.options.panels.open({ pluginId: id, root, entry: panel.entry, network })
      return { status: 'ok', url, title: panel.title }
    } catch (error) {
      return refusalOf(error)
    }
  }

  private async rowOf(record: PluginRecord, isOn: boolean): Promise<PluginOverviewRow> {
    const { id, source, enabled, crash } = record
    const { problem, server } = this.liveFor(id)
    const found = await this.readManifest(record)
    const manifest = 'manifest' in found ? found.manifest : null
    // A crash also turns the plugin off, so it is asked first; otherwise the row would say "off"
    // and give no reason.
    const state = crash ? 'crashed' : stateOf(problem, isOn, manifest)
    return {
      id,
      name: manifest?.name ?? id,
      version: manifest?.version ?? '',
      description: manifest?.description ?? '',
      source,
      enabled,
      state,
      reason: state === 'off' ? null : (crash ?? problem?.reason ?? ('error' in found ? found.error : null)),
      log: server?.log ?? [],
      panel: manifest?.panel ? { title: manifest.panel.title } : null,
      mentions: manifest?.mentions ?? null,
      network: manifest?.network ?? [],
    }
  }

  /** What runs goes by what it said when it was started. */
  private async readManifest({ id, dir }: PluginRecord): Promise<ManifestAnswer> {
    // While a plugin holds a manifest, edits in its folder don't show until it is started again.
    const { manifest } = this.liveFor(id)
    return manifest ? { manifest } : readManifestIn(dir)
  }

  private async renewAll(): Promise<void> {
    for (const { id } of this.installed.read().list) await this.renew(id)
    this.options.onChange()
  }

  /** Ends what runs of a plugin, and starts it anew if it is on. */
  private async renew(id: string): Promise<void> {
    // Frames opened before belong to the former run, so they are closed whether the plugin starts
    // again or not.
    this.options.panels.forget(id)
    // Nothing is stopped before this call, so start has to end a former server itself. Turning off
    // doesn't wait for the end.
    if (this.installed.isOn(id)) await this.liveFor(id).start(this.installed.get(id).dir)
    else void this.liveFor(id).stop()
  }

  private liveFor(id: string): LivePlugin {
    const { appVersion, dataRoot, onChange, panels } = this.options
    const live =
      this.live.get(id) ??
      new LivePlugin(id, {
        appVersion,
        dataRoot,
        onChange,
        // Saves the crash with the record and turns the plugin off, so that the next start of the
        // app doesn't run it again.
        onCrash: crash => {
          panels.forget(id)
          this.installed.change(id, { enabled: false, crash })
        },
      })
    this.live.set(id, live)
    return live
  }

  /** Cancels an installation that something else has overtaken. */
  private async refuseOutdated(token: string): Promise<void> {
    const { installer } = this.options
    const preview = installer.peek(token)
    // An unknown token is left to the installer's approve, which has the refusal for it.
    if (!preview) return
    const { id } = preview.manifest
    const isInstalled = this.installed.find(id) !== undefined
    // An update needs the plugin to be there and a first installation needs it not to be; the two
    // other pairings have been overtaken.
    if (isInstalled === (preview.kind === 'update')) return
    await installer.cancel(token)
    throw isInstalled
      ? new Refusal('installed', `A plugin with the id "${id}" is already installed`)
      : new Refusal('removed', 'The plugin was removed meanwhile')
  }

  private async acting(act: () => Promise<void>): Promise<PluginActionResult> {
    try {
      await act()
      return { status: 'ok' }
    } catch (error) {
      return refusalOf(error)
    } finally {
      // Also after a refusal, because part of the work may be done: a failed restart has already
      // ended the old server.
      this.options.onChange()
    }
  }

  private inTurn<Result>(change: () => Promise<Result>): Promise<Result> {
    const changed = this.lastChange.then(change)
    // The queue goes on after a failure because the error is dropped here; the caller still gets
    // it from the promise returned.
    this.lastChange = changed.catch(() => {})
    return changed
  }
}

/**
 * The first match counts: a plugin that is off hides its problems. One that is on and well is
 * "running" with a server and "ready" with nothing to run.
 */
function stateOf(problem: PluginProblem | null, isOn: boolean, manifest: PluginManifest | null): PluginState {
  if (!isOn) return 'off'
  if (problem) return problem.state
  if (!manifest) return 'broken'
  return manifest.server ? 'running' : 'ready'
}
