/*
 * Draws a button in the header for each plugin panel that the settings let through, labelled with
 * the first letter of its title. A click opens the panel as a page tab under the plugin's id, the
 * same id that marks the button as pressed while that page is active.
 */
import { pluginHeaderButtonShown } from '../model/header-buttons'
import { useWindow } from '../model/model'
import { pluginsWithPanel, usePlugins } from '../model/plugins/plugins'
import { openPageTab } from '../model/tabs/page-tabs'
import { IconButton } from '../ui/button'
import styles from './plugin-panel.module.css'

/** One for each panel, as far as the person didn't hide it. */
export function PluginHeaderButtons() {
  const overview = usePlugins()
  const settings = useWindow(model => model.settings)
  const activeId = useWindow(model => model.activePageId)
  const isCompact = useWindow(model => model.splitLayout !== null)
  // The letter is taken by code point, not by index, so a surrogate pair stays whole; a blank
  // title gives a question mark.
  return pluginsWithPanel(overview)
    .filter(({ id }) => pluginHeaderButtonShown(settings, id))
    .map(({ id, name, panel: { title } }) => (
      <IconButton
        key={id}
        size={isCompact ? 'tiny' : 'medium'}
        className={styles.letter}
        data-compact={isCompact}
        title={`${title} — ${name} (plugin)`}
        aria-label={`Open ${title}`}
        aria-pressed={id === activeId}
        onClick={() => openPageTab(id, title)}
      >
        {/* Some letters are two characters long. */}
        {[...title.trim()][0]?.toUpperCase() ?? '?'}
      </IconButton>
    ))
}
