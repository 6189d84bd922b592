import type { PluginManifest } from './manifest'

/** Where a plugin came from: a folder that it runs in, or one commit of a repository, of which it has a copy. */
export type PluginSource =
  | { kind: 'folder'; path: string }
  | {
      kind: 'github'
      /** As owner/repo. */
      repo: string
      commit: string
    }

/** An installed plugin, as it is stored. */
export interface PluginRecord {
  id: string
  source: PluginSource
  /** The folder that it runs from. */
  dir: string
  enabled: boolean
  /** Why it was turned off by itself. */
  crash?: string | undefined
  installedAt: number
}

export interface StoredPlugins {
  /** Off: no plugin runs. */
  enabled: boolean
  /** In the order in which they were installed. */
  list: PluginRecord[]
}

export type PluginState =
  | 'off'
  /** Its server is on. */
  | 'running'
  /** It is on and has no server. */
  | 'ready'
  /** Turned off, because its server ended again and again. */
  | 'crashed'
  | 'incompatible'
  | 'broken'

/** What the windows know of one plugin. */
export interface PluginOverviewRow
  extends Pick<PluginManifest, 'name' | 'version' | 'description' | 'mentions' | 'network'> {
  id: string
  source: PluginSource
  /** Its own switch. */
  enabled: boolean
  state: PluginState
  /** Why it doesn't run, for the person. */
  reason: string | null
  /** What its server said, and what became of it. */
  log: string[]
  panel: { title: string } | null
}

export interface PluginOverview {
  enabled: boolean
  plugins: PluginOverviewRow[]
}

export type PluginRefusal = { status: 'refused'; message: string }

export type PluginActionResult = { status: 'ok' } | PluginRefusal

export type PluginPanelOpened =
  | {
      status: 'ok'
      /** The frame's address. It belongs to this opening alone. */
      url: string
      title: string
    }
  | PluginRefusal

/** What a plugin's server answered its panel. */
export type PluginCallResult = { ok: true; result: unknown } | { ok: false; error: string }
