export const GITHUB_API_BASE = 'https://api.github.com'

/** Authors give it to their repositories, so that others find them. */
export const PLUGIN_BROWSE_TOPIC = 'orvane-plugin'
export const PLUGIN_BROWSE_QUERY_MAX = 100

export type PluginSearchOrder = 'stars' | 'updated'

export interface PluginSearchItem {
  /** As owner/repo. */
  repo: string
  owner: string
  name: string
  description: string | null
  stars: number
  /** A date as text. */
  pushedAt: string | null
  archived: boolean
}

export type PluginSearchProblem = 'off' | 'offline' | 'rate_limited' | 'refused' | 'bad_response'

export type PluginSearchAnswer =
  | {
      status: 'ok'
      /** How many there are; the items are the first of them. */
      total: number
      items: PluginSearchItem[]
      incomplete: boolean
    }
  | { status: 'error'; reason: PluginSearchProblem; message: string }
