import { ChevronDown } from 'lucide-react'
import { type MouseEvent, useState } from 'react'
import { useWindow } from '../../model/model'
import { useShortcutKeys } from '../../shortcuts/active-shortcuts'
import type { ShortcutAction } from '../../shortcuts/bindings'
import { Button } from '../../ui/button'
import { SUBMENU_ATTRIBUTE } from '../../ui/layers/close-on-outside'
import { Menu, MenuHeading, MenuItem } from '../../ui/layers/menu'
import { type MenuPoint, menuPointBelow } from '../../ui/layers/menu-point'
import { chooseView, type SidebarView, useSidebarView } from '../sidebar-view'
import styles from './toolbar.module.css'

interface ViewChoice {
  view: SidebarView
  label: string
  hint: string
  action: ShortcutAction
}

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

/** Says how the sidebar shows the sessions, and changes it. */
export function SidebarViewMenu({ dimmed = false }: { dimmed?: boolean }) {
  const [at, setAt] = useState<MenuPoint | null>(null)
  const view = useSidebarView()
  const hasTree = useWindow(({ settings }) => settings.showSessionTree ?? true)
  const keysOf = useShortcutKeys()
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
              hint={keysOf(choice.action)}
              checked={choice.view === view}
              onChoose={() => chooseView(choice.view)}
            >
              {choice.label}
            </MenuItem>
          ))}
        </Menu>
      )}
    </>
  )
}
