import { create } from 'zustand'
import type { PluginOverview, PluginOverviewRow } from '../../../../shared/plugins/plugins'

/** The installed plugins, as the main process last told of them. */
export const usePlugins = create<PluginOverview>(() => ({ enabled: false, plugins: [] }))

let lastRequest = 0

/** Asks for them anew. What their servers log is told only then. */
export async function refreshPlugins(): Promise<void> {
  const request = ++lastRequest
  try {
    const overview = await window.api.pluginsOverview()
    if (request === lastRequest) usePlugins.setState(overview, true)
  } catch (error) {
    console.error('[plugins] the plugins are not there:', error)
  }
}

type PanelPlugin = PluginOverviewRow & { panel: { title: string } }

/** The plugins whose panel can be shown now. */
export const pluginsWithPanel = ({ enabled, plugins }: PluginOverview): PanelPlugin[] =>
  enabled ? plugins.filter((plugin): plugin is PanelPlugin => plugin.panel !== null && isUp(plugin)) : []

export const isUp = ({ state }: PluginOverviewRow) => state === 'running' || state === 'ready'

/** Those whose restart has just failed: their panes stay to say why. */
export const pluginsKeptAfterFailedRestart = (
  { enabled, plugins }: PluginOverview,
  held: ReadonlySet<string>,
) =>
  enabled
    ? plugins.filter(({ id, state }) => held.has(id) && (state === 'broken' || state === 'incompatible'))
    : []
