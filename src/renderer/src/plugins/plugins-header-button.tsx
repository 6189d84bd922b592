/*
 * Draws a header button that opens a menu with the plugins' panels, and an entry to manage the
 * plugins. The place of the menu is also its open state: null is closed, a point is open. Each
 * panel's row has two targets, one to open it as a tab and one to open it beside the session.
 */
import { Columns2, Puzzle, Settings } from 'lucide-react'
import { type MouseEvent, useState } from 'react'
import { PLUGINS_TAB_ID } from '../../../shared/organisation/page-tab-ids'
import type { PluginOverviewRow } from '../../../shared/plugins/plugins'
import { headerButtonShown } from '../model/header-buttons'
import { useWindow } from '../model/model'
import { openPanelBeside } from '../model/plugins/plugin-places'
import { pluginsWithPanel, usePlugins } from '../model/plugins/plugins'
import { docSideBlockedReason } from '../model/split/split-rules'
import { openPageTab } from '../model/tabs/page-tabs'
import { IconButton } from '../ui/button'
import { SUBMENU_ATTRIBUTE } from '../ui/layers/close-on-outside'
import { Menu, MenuItem, MenuRule, useCloseMenu } from '../ui/layers/menu'
import type { MenuPoint } from '../ui/layers/menu-point'
import styles from './plugin-panel.module.css'

/**
 * Also given to the menu as its width, so that its right edge meets the button's. With the
 * button's right at 1000 and its bottom at 40, the menu starts at x 728 and y 44.
 */
const WIDTH_PX = 272
const GAP_PX = 4

/** The menu of all panels. */
export function PluginsHeaderButton() {
  const panels = pluginsWithPanel(usePlugins())
  const isShown = useWindow(model => headerButtonShown(model.settings, 'plugins'))
  const isCompact = useWindow(model => model.splitLayout !== null)
  const [at, setAt] = useState<MenuPoint | null>(null)
  // Stands below the hooks, since they must run in the same order on each render, also while the
  // button is hidden.
  if (!isShown || panels.length === 0) return null
  const toggle = ({ currentTarget, detail }: MouseEvent) => {
    const { right, bottom } = currentTarget.getBoundingClientRect()
    // A click made with the keyboard has a detail of 0, one with the mouse counts its presses from
    // 1. That tells the menu how it was opened.
    setAt(at ? null : { x: right - WIDTH_PX, y: bottom + GAP_PX, byKeyboard: detail === 0 })
  }
  return (
    <>
      <IconButton
        size={isCompact ? 'tiny' : 'medium'}
        title="Plugin panels"
        aria-haspopup="menu"
        aria-expanded={at !== null}
        {...{ [SUBMENU_ATTRIBUTE]: 'plugins' }}
        onClick={toggle}
      >
        <Puzzle size={isCompact ? 14 : 16} />
      </IconButton>
      {at && (
        <Menu kind="plugins" label="Plugin panels" at={at} width={WIDTH_PX} onClose={() => setAt(null)}>
          {panels.map(({ id, name, panel }) => (
            <PanelEntry key={id} id={id} name={name} panel={panel} />
          ))}
          <MenuRule />
          <MenuItem icon={<Settings size={14} />} onChoose={() => openPageTab(PLUGINS_TAB_ID, 'Plugins')}>
            Manage plugins…
          </MenuItem>
        </Menu>
      )}
    </>
  )
}

type PanelEntryProps = Pick<PluginOverviewRow, 'id' | 'name'> & { panel: { title: string } }

/**
 * A component of its own because it calls useCloseMenu, which belongs to the menu around it:
 * PluginsHeaderButton renders the menu and so stands outside it.
 */
function PanelEntry({ id, name, panel: { title } }: PanelEntryProps) {
  // Null lets the panel open beside the session; a text disables that button and replaces its
  // title. Opening as a tab isn't bound by this.
  const blockedReason = useWindow(model => docSideBlockedReason(model.splitLayout?.sessionIds ?? []))
  const close = useCloseMenu()
  // The second button is no MenuItem, so it closes the menu itself, and does so just when
  // openPanelBeside returns something truthy. Otherwise the menu stays open.
  return (
    <div className={styles.pair}>
      <MenuItem
        icon={<Puzzle size={14} />}
        title="Open as a tab"
        hint={name}
        onChoose={() => openPageTab(id, title)}
      >
        {title}
      </MenuItem>
      <IconButton
        role="menuitem"
        size="small"
        title={blockedReason ?? 'Open beside the session'}
        aria-label={`Open ${title} beside the session`}
        disabled={blockedReason !== null}
        onClick={() => openPanelBeside(id, title) && close()}
      >
        <Columns2 size={14} />
      </IconButton>
    </div>
  )
}
