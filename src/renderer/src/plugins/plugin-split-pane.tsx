/*
 * Shows a plugin's panel in a pane of the split, with a head that can move it to a tab, reload it
 * or restart its plugin. The controls' reloadKey is the key of the panel view: a new one unmounts
 * the view and mounts it again, which asks for the panel's address anew.
 */
import { Puzzle, SquareArrowOutUpRight } from 'lucide-react'
import { FramePane } from '../frames/frame-pane'
import { closePluginPane, holdForRestart, movePaneToTab } from '../model/plugins/plugin-places'
import { activatePane } from '../model/split/split'
import { IconButton } from '../ui/button'
import { PanelControls, usePanelControls } from './panel-controls'
import styles from './plugin-panel.module.css'
import { PluginPanelView } from './plugin-panel-view'

interface PluginSplitPaneProps {
  paneId: string
  plugin: { id: string; title: string }
  isActive: boolean
}

/** A plugin's panel beside the sessions. */
export function PluginSplitPane({ paneId, plugin, isActive }: PluginSplitPaneProps) {
  const { id, title } = plugin
  // Passes each phase of a restart on with the plugin's id: start first, then ok or failed.
  const controls = usePanelControls(id, phase => holdForRestart(id, phase))
  return (
    <FramePane
      paneId={paneId}
      isActive={isActive}
      label={title}
      head={
        <>
          <span className={styles.name} title={`${title} — a plugin's panel`}>
            <Puzzle size={14} />
            <span className="truncate">{title}</span>
          </span>
          <IconButton size="small" title="Open as a tab" onClick={() => movePaneToTab(paneId, plugin)}>
            <SquareArrowOutUpRight size={14} />
          </IconButton>
          <PanelControls controls={controls} size="small" />
        </>
      }
      onClose={() => closePluginPane(paneId, id)}
    >
      <PluginPanelView key={controls.reloadKey} pluginId={id} onFrameFocus={() => activatePane(paneId)} />
    </FramePane>
  )
}
