import type {
  PluginActionResult,
  PluginOverview,
  PluginOverviewRow,
  PluginPanelOpened,
  PluginRecord,
  PluginRefusal,
  StoredPlugins,
} from '../../shared/plugins/plugins'
import type { RecordStore } from '../records/store'
import { readManifestIn } from './manifest'

/** What the frame of a panel may load. */
export interface PanelPage {
  pluginId: string
  /** The plugin's folder, without links. */
  root: string
  /** The page itself, from there on. */
  entry: string
  /** The origins that it may reach. */
  network: string[]
}

/** Serves the pages of panels. */
export interface PanelPages {
  /** Answers the address for one frame. */
  open(page: PanelPage): string
  /** The plugin's frames load nothing more. */
  forget(pluginId: string): void
}

interface PluginManagerOptions {
  store: RecordStore
  panels: PanelPages
  /** The overview is another one now. */
  onChange(): void
}

/** The installed plugins. */
export class PluginManager {
  constructor(private readonly options: PluginManagerOptions) {}

  async overview(): Promise<PluginOverview> {
    const { enabled, list } = this.stored()
    const plugins: PluginOverviewRow[] = []
    for (const record of list) plugins.push(await this.rowOf(record, enabled))
    return { enabled, plugins }
  }

  setGlobal(enabled: boolean): void {
    const stored = this.stored()
    if (stored.enabled === enabled) return
    this.options.store.set('plugins', { ...stored, enabled })
    this.options.onChange()
  }

  setEnabled(id: string, enabled: boolean): PluginActionResult {
    const stored = this.stored()
    const record = stored.list.find(plugin => plugin.id === id)
    if (!record) return refuse('No such plugin')
    record.enabled = enabled
    this.options.store.set('plugins', stored)
    this.options.onChange()
    return { status: 'ok' }
  }

  async openPanel(id: string): Promise<PluginPanelOpened> {
    const { enabled, list } = this.stored()
    const record = list.find(plugin => plugin.id === id)
    if (!enabled || !record?.enabled) return refuse('The plugin is off')
    const found = await readManifestIn(record.dir)
    if ('error' in found) return refuse(found.error)
    const { panel, network } = found.manifest
    if (!panel) return refuse('This plugin has no panel')
    const url = this.options.panels.open({ pluginId: id, root: record.dir, entry: panel.entry, network })
    return { status: 'ok', url, title: panel.title }
  }

  private async rowOf(record: PluginRecord, globalOn: boolean): Promise<PluginOverviewRow> {
    const { id, source, enabled, dir } = record
    const found = await readManifestIn(dir)
    const manifest = 'manifest' in found ? found.manifest : null
    const isOn = globalOn && enabled
    const state = !isOn ? 'off' : !manifest ? 'broken' : 'ready'
    return {
      id,
      name: manifest?.name ?? id,
      version: manifest?.version ?? '',
      description: manifest?.description ?? '',
      source,
      enabled,
      state,
      reason: isOn && 'error' in found ? found.error : null,
      log: [],
      panel: manifest?.panel ? { title: manifest.panel.title } : null,
      mentions: manifest?.mentions ?? null,
      network: manifest?.network ?? [],
    }
  }

  private stored(): StoredPlugins {
    return this.options.store.get('plugins') ?? { enabled: false, list: [] }
  }
}

const refuse = (message: string): PluginRefusal => ({ status: 'refused', message })
