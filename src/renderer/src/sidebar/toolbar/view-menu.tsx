/*
 * A button names the current view and opens a menu with two groups. A choice in the first goes to
 * `chooseView` and changes how the sidebar lists its sessions; one in the second opens a page in a
 * tab and leaves the view as it is. Both groups are built from tables, where `action` ties an item
 * to its shortcut. The menu exists only while the local state holds a point for it.
 */
import { ArrowUpRight, ChevronDown } from 'lucide-react'
import { type MouseEvent, useState } from 'react'
import { BOARD_TAB_ID, MAP_TAB_ID } from '../../../../shared/organisation/page-tab-ids'
import { useWindow } from '../../model/model'
import { openAppPage } from '../../model/tabs/map-tab'
import { useShortcutEntry, useShortcutKeys } from '../../shortcuts/active-shortcuts'
import type { ShortcutAction } from '../../shortcuts/bindings'
import { Button } from '../../ui/button'
import { SUBMENU_ATTRIBUTE } from '../../ui/layers/close-on-outside'
import { Menu, MenuHeading, MenuItem, MenuRule } from '../../ui/layers/menu'
import { type MenuPoint, menuPointBelow } from '../../ui/layers/menu-point'
import { PreviewMark } from '../../ui/marks/preview-mark'
import { chooseView, type SidebarView, useSidebarView } from '../sidebar-view'
import styles from './toolbar.module.css'

interface ViewChoice {
  view: SidebarView
  label: string
  hint: string
  action: ShortcutAction
}

/**
 * The menu lists the views in this order. A view that is added to `SidebarView` needs an entry
 * here too, as the button looks up its label in this table.
 */
const VIEWS: readonly ViewChoice[] = [
  {
    view: 'folders',
    label: 'Folders',
    hint: 'Sessions under their workspace folders',
    action: 'viewFolders',
  },
  { view: 'list', label: 'List', hint: 'Every session, by session folder', action: 'viewList' },
  {
    view: 'tree',
    label: 'Tree',
    hint: 'Each session under the session that opened it',
    action: 'viewTree',
  },
]

/** What opens in a tab beside the sidebar. */
const PAGES: readonly { id: string; label: string; action: ShortcutAction }[] = [
  { id: BOARD_TAB_ID, label: 'Board', action: 'openBoard' },
  { id: MAP_TAB_ID, label: 'Map', action: 'openMap' },
]

/** Says how the sidebar shows the sessions, and changes it. */
export function SidebarViewMenu({ dimmed = false }: { dimmed?: boolean }) {
  const [at, setAt] = useState<MenuPoint | null>(null)
  const view = useSidebarView()
  // An unset setting counts as on. When it is off, the menu leaves out Tree, but the table keeps
  // it.
  const hasTree = useWindow(({ settings }) => settings.showSessionTree ?? true)
  // A page's item writes its own `hint` after the spread shortcut entry, so it replaces one that
  // the entry may bring. The keys are therefore fetched separately, to stand beside the arrow.
  const keysOf = useShortcutKeys()
  const entryOf = useShortcutEntry()
  // This searches the whole table and not the filtered one, so a current view of `tree` finds its
  // label even while the setting hides it from the menu. The `!` relies on an entry for each view:
  // without one, taking `label` from undefined would throw.
  const { label, hint } = VIEWS.find(choice => choice.view === view)!
  // The keyboard starts on the view that is shown, also when the mouse opened the menu.
  const toggle = (event: MouseEvent<HTMLElement>) =>
    setAt(at ? null : { ...menuPointBelow(event), byKeyboard: true })
  return (
    <>
      <Button
        kind="quiet"
        size="small"
        className={styles.view}
        data-dimmed={dimmed}
        title={`View: ${label} — ${hint}`}
        aria-label={`View: ${label}`}
        aria-haspopup="menu"
        aria-expanded={at !== null}
        // A press on it closes the menu by its own click, not as one outside.
        {...{ [SUBMENU_ATTRIBUTE]: 'view' }}
        onClick={toggle}
      >
        {label}
        <ChevronDown size={12} />
      </Button>
      {at && (
        <Menu kind="view" label="View" at={at} width={176} onClose={() => setAt(null)}>
          <MenuHeading>View</MenuHeading>
          {VIEWS.filter(choice => hasTree || choice.view !== 'tree').map(choice => (
            <MenuItem
              key={choice.view}
              title={choice.hint}
              {...entryOf(choice.action)}
              checked={choice.view === view}
              onChoose={() => chooseView(choice.view)}
            >
              {choice.label}
            </MenuItem>
          ))}
          <MenuRule />
          {PAGES.map(page => (
            <MenuItem
              key={page.id}
              {...entryOf(page.action)}
              title={`Opens ${page.label} in a tab — the sidebar stays on ${label}`}
              hint={
                <span className={styles.opens}>
                  {keysOf(page.action)}
                  <ArrowUpRight size={14} />
                </span>
              }
              onChoose={() => openAppPage(page.id, page.label)}
            >
              <PreviewMark>{page.label}</PreviewMark>
            </MenuItem>
          ))}
        </Menu>
      )}
    </>
  )
}
