import { ChevronsDownUp, ChevronsUpDown, Ellipsis, FolderPlus } from 'lucide-react'
import { type MouseEvent, useState } from 'react'
import { IconButton } from '../../ui/button'
import { SUBMENU_ATTRIBUTE } from '../../ui/layers/close-on-outside'
import { Menu, MenuItem } from '../../ui/layers/menu'
import { type MenuPoint, menuPointBelow } from '../../ui/layers/menu-point'

const MENU_WIDTH_PX = 176

interface SidebarMoreMenuProps {
  anyExpanded: boolean
  onToggleCollapseAll(): void
  onNewFolder(): void
}

/** The button in the sidebar's heading with what is done to the whole list. */
export function SidebarMoreMenu({ anyExpanded, onToggleCollapseAll, onNewFolder }: SidebarMoreMenuProps) {
  const [at, setAt] = useState<MenuPoint | null>(null)
  const toggle = (event: MouseEvent<HTMLElement>) => setAt(at ? null : menuPointBelow(event))
  return (
    <>
      <IconButton
        title="More"
        aria-haspopup="menu"
        aria-expanded={at !== null}
        // A press on it closes the menu by its own click, not as one outside.
        {...{ [SUBMENU_ATTRIBUTE]: 'more' }}
        onClick={toggle}
      >
        <Ellipsis size={16} />
      </IconButton>
      {at && (
        <Menu kind="more" label="More" at={at} width={MENU_WIDTH_PX} onClose={() => setAt(null)}>
          <MenuItem
            icon={anyExpanded ? <ChevronsDownUp size={14} /> : <ChevronsUpDown size={14} />}
            onChoose={onToggleCollapseAll}
          >
            {anyExpanded ? 'Collapse All' : 'Expand All'}
          </MenuItem>
          <MenuItem icon={<FolderPlus size={14} />} onChoose={onNewFolder}>
            New Folder
          </MenuItem>
        </Menu>
      )}
    </>
  )
}
