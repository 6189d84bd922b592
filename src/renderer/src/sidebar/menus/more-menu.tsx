import { ChevronsDownUp, ChevronsUpDown, Ellipsis, FolderPlus, Plus } from 'lucide-react'
import { type MouseEvent, useState } from 'react'
import { IconButton } from '../../ui/button'
import { SUBMENU_ATTRIBUTE } from '../../ui/layers/close-on-outside'
import { Menu, MenuItem } from '../../ui/layers/menu'
import { type MenuPoint, menuPointBelow } from '../../ui/layers/menu-point'

const MENU_WIDTH_PX = 176

interface SidebarMoreMenuProps {
  /** What the new folder is for. */
  folderKind: 'workspace' | 'session'
  onNewFolder(): void
  /** Folds all, or unfolds it. */
  collapse?: { anyExpanded: boolean; onToggle(): void }
  onAddWorkspace?(): void
}

/** The button in the sidebar's heading with what is done to the whole list. */
export function SidebarMoreMenu({ folderKind, onNewFolder, collapse, onAddWorkspace }: SidebarMoreMenuProps) {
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
          {collapse && (
            <MenuItem
              icon={collapse.anyExpanded ? <ChevronsDownUp size={14} /> : <ChevronsUpDown size={14} />}
              onChoose={collapse.onToggle}
            >
              {collapse.anyExpanded ? 'Collapse All' : 'Expand All'}
            </MenuItem>
          )}
          <MenuItem icon={<FolderPlus size={14} />} onChoose={onNewFolder}>
            {folderKind === 'session' ? 'New Session Folder' : 'New Folder'}
          </MenuItem>
          {onAddWorkspace && (
            <MenuItem icon={<Plus size={14} />} onChoose={onAddWorkspace}>
              Add Workspace…
            </MenuItem>
          )}
        </Menu>
      )}
    </>
  )
}
