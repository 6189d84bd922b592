/*
 * Shows the plugin settings as a page of their own and refreshes the plugins when the page becomes
 * active.
 */
import { Puzzle } from 'lucide-react'
import { useEffect } from 'react'
import { refreshPlugins } from '../model/plugins/plugins'
import { PluginSettings } from '../settings/plugins/plugin-settings'
import { Page, type PageProps } from '../ui/page/page'
import styles from './plugins-page.module.css'

/** The plugins beside the sessions, with what there is in the settings. */
export function PluginsPage(props: PageProps) {
  const { active } = props
  // Runs on mount and when active changes, so coming back to the page refreshes again, while other
  // renders don't.
  useEffect(() => {
    if (active) void refreshPlugins()
  }, [active])
  return (
    <Page icon={<Puzzle size={16} />} title="Plugins" data-plugins-page {...props}>
      <div className={styles.column}>
        <PluginSettings />
      </div>
    </Page>
  )
}
