import { isAppPageTab } from '../../../../shared/organisation/page-tab-ids'
import { follow, readModel } from '../model'
import { duringLoss } from '../session-view/input-focus'
import { placeBeside, useDocPanes } from '../split/doc-panes'
import { removeFromSplit } from '../split/split'
import { closePageTab, hidePageTab, keepPageDuring, openPageTab } from '../tabs/page-tabs'
import { pluginsKeptAfterFailedRestart, pluginsWithPanel, refreshPlugins, usePlugins } from './plugins'

/** Where panels are shown: as tabs, and as panes beside the sessions. */

/** The plugins whose restart was begun in a pane, and hasn't succeeded since. */
const held = new Set<string>()

export type RestartPhase = 'start' | 'ok' | 'failed'

export function holdForRestart(pluginId: string, phase: RestartPhase | 'closed'): void {
  if (phase === 'start' || phase === 'failed') held.add(pluginId)
  else held.delete(pluginId)
}

/** Keeps the plugins known, and takes away the panels that can't be shown any more, for as long as the page lives. */
export function followPlugins(): void {
  usePlugins.subscribe(closeGoneTabs)
  usePlugins.subscribe(closeGonePanes)
  follow(({ splitLayout }) => splitLayout, closeGonePanes)
  window.api.onPluginsChanged(refreshPlugins)
  void refreshPlugins()
}

function closeGoneTabs(): void {
  const shown = pluginsWithPanel(usePlugins.getState())
  for (const { pluginId } of readModel().pageTabs) {
    const isGone = !isAppPageTab(pluginId) && !shown.some(({ id }) => id === pluginId)
    if (isGone) duringLoss(() => closePageTab(pluginId))
  }
}

function closeGonePanes(): void {
  const overview = usePlugins.getState()
  const shown = [...pluginsWithPanel(overview), ...pluginsKeptAfterFailedRestart(overview, held)]
  const panes = useDocPanes.getState()
  const gone = (readModel().splitLayout?.sessionIds ?? []).filter(paneId => {
    const plugin = panes[paneId]?.plugin
    return plugin && !shown.some(({ id }) => id === plugin.id)
  })
  if (gone.length === 0) return
  for (const paneId of gone) holdForRestart(panes[paneId]!.plugin!.id, 'closed')
  duringLoss(() => keepPageDuring(() => removeFromSplit(gone)))
}

/** Answers whether there was room. */
export function openPanelBeside(id: string, title: string): boolean {
  const isPlaced = placeBeside({ path: '', plugin: { id, title } })
  // A page in front would cover it.
  if (isPlaced) hidePageTab()
  return isPlaced
}

export function moveTabBeside(id: string, title: string): void {
  if (openPanelBeside(id, title)) closePageTab(id)
}

export function movePaneToTab(paneId: string, plugin: { id: string; title: string }): void {
  removeFromSplit([paneId])
  openPageTab(plugin.id, plugin.title)
}

export function closePluginPane(paneId: string, pluginId: string): void {
  holdForRestart(pluginId, 'closed')
  removeFromSplit([paneId])
}
