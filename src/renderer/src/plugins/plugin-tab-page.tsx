/*
 * Shows a plugin's panel as a full page, with buttons to move it beside the session, reload it or
 * restart its plugin. As in the split pane, the controls' reloadKey is the key of the panel view,
 * so a reload mounts it afresh.
 */
import { Columns2, Puzzle } from 'lucide-react'
import { useWindow } from '../model/model'
import { moveTabBeside } from '../model/plugins/plugin-places'
import { docSideBlockedReason } from '../model/split/split-rules'
import { IconButton } from '../ui/button'
import { Page, type PageProps } from '../ui/page/page'
import { PanelControls, usePanelControls } from './panel-controls'
import { PluginPanelView } from './plugin-panel-view'

interface PluginTabPageProps extends PageProps {
  pluginId: string
  title: string
}

/** A plugin's panel as a page of the window. */
export function PluginTabPage({ pluginId, title, ...props }: PluginTabPageProps) {
  // No listener for the restart here, unlike in the split pane.
  const controls = usePanelControls(pluginId)
  // Null means that the move is allowed. Otherwise the text disables the button and stands as its
  // title. Without a split the rule is asked with an empty list.
  const blockedReason = useWindow(model => docSideBlockedReason(model.splitLayout?.sessionIds ?? []))
  return (
    <Page
      {...props}
      icon={<Puzzle size={16} />}
      title={title}
      titleNote={`${title} — a plugin's page`}
      closeTitle="Close tab (the plugin keeps running)"
      data-plugin-tab-page
      // Escape is the plugin's own.
      onBack={undefined}
      actions={
        <>
          <IconButton
            title={blockedReason ?? 'Open beside the session'}
            disabled={blockedReason !== null}
            onClick={() => moveTabBeside(pluginId, title)}
          >
            <Columns2 size={16} />
          </IconButton>
          <PanelControls controls={controls} size="medium" />
        </>
      }
    >
      <PluginPanelView key={controls.reloadKey} pluginId={pluginId} />
    </Page>
  )
}
