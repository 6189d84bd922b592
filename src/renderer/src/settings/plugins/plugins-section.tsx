/*
 * Shows the plugin settings and lets them move to a page tab: the tab is opened first, and a text
 * comes back only if the settings could not close.
 */
import { PLUGINS_TAB_ID } from '../../../../shared/organisation/page-tab-ids'
import { openPageTab } from '../../model/tabs/page-tabs'
import type { SectionProps } from '../section'
import { PluginSettings } from './plugin-settings'

export const PluginsSection = ({ closeIfSaved }: SectionProps) => (
  <PluginSettings
    onOpenAsTab={() => {
      openPageTab(PLUGINS_TAB_ID, 'Plugins')
      return closeIfSaved() ? null : 'Opened in a tab. Save or Cancel your other changes to see it.'
    }}
  />
)
