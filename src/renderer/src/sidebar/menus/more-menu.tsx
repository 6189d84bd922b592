import { ChevronsDownUp, ChevronsUpDown, Ellipsis, FolderPlus } from 'lucide-react'
import { type MouseEvent, useState } from 'react'
import { SUBMENU_ATTRIBUTE } from './close-on-outside'
import { Menu, MenuItem } from './menu'
import type { MenuPoint } from './menu-point'

const MENU_GAP_PX = 4
const MENU_WIDTH_PX = 176

interface SidebarMoreMenuProps {
  anyExpanded: boolean
  onToggleCollapseAll(): void
  onNewFolder(): void
}

/** The button in the sidebar's heading with what is done to the whole list. */
export function SidebarMoreMenu({ anyExpanded, onToggleCollapseAll, onNewFolder }: SidebarMoreMenuProps) {
  const [at, setAt] = useState<MenuPoint | null>(null)
  const toggle = ({ currentTarget, detail }: MouseEvent<HTMLElement>) => {
    const { left, bottom } = currentTarget.getBoundingClientRect()
    const point = { x: left, y: bottom + MENU_GAP_PX }
    setAt(at ? null : detail === 0 ? { ...point, opener: currentTarget } : point)
  }
  return (
    <>
      <button
        type="button"
        className="icon-button"
        title="More"
        aria-label="More"
        aria-haspopup="menu"
        aria-expanded={at !== null}
        // A press on it closes the menu by its own click, not as one outside.
        {...{ [SUBMENU_ATTRIBUTE]: 'more' }}
        onClick={toggle}
      >
        <Ellipsis size={16} />
      </button>
      {at && (
        <Menu kind="more" label="More" at={at} width={MENU_WIDTH_PX} onClose={() => setAt(null)}>
          <MenuItem
            icon={anyExpanded ? <ChevronsDownUp size={12} /> : <ChevronsUpDown size={12} />}
            onChoose={onToggleCollapseAll}
          >
            {anyExpanded ? 'Collapse All' : 'Expand All'}
          </MenuItem>
          <MenuItem icon={<FolderPlus size={12} />} onChoose={onNewFolder}>
            New Folder
          </MenuItem>
        </Menu>
      )}
    </>
  )
}
