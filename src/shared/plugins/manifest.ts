/** What a plugin's manifest says, once it was checked. */
export interface PluginManifest {
  id: string
  name: string
  /** As its author counts; never read as a version. */
  version: string
  description: string
  /** The range of Orvane's versions that it needs. */
  requiresApp: string | null
  /** The program that runs for it; like all its paths, from the plugin's folder on. */
  server: string | null
  panel: { title: string; entry: string } | null
  mentions: { title: string } | null
  /** The origins that its panel may reach. */
  network: string[]
}

/** Also the name of its folders. */
export const PLUGIN_ID = /^[a-z0-9][a-z0-9-]{1,39}$/
