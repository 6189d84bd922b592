import { PanelLeftClose, Plus } from 'lucide-react'
import type { ReactNode } from 'react'
import { changeModel } from '../model/model'
import { useShortcutHint } from '../shortcuts/active-shortcuts'
import { IconButton } from '../ui/button'
import { TRAFFIC_LIGHTS_CLEAR_X } from '../ui/window-controls'
import { addFolder } from './add-folder'
import styles from './sidebar-header.module.css'

const HEADER_INSET = 8
const HEADER_GAP = 8
/** Keeps the title clear of the window buttons of macOS. */
const LIGHTS_SPACER = Math.max(0, TRAFFIC_LIGHTS_CLEAR_X - HEADER_INSET - HEADER_GAP)

interface SidebarHeaderProps {
  title: string
  children?: ReactNode
}

export function SidebarHeader({ title, children }: SidebarHeaderProps) {
  const withKeys = useShortcutHint()
  return (
    <header className={styles.header}>
      {LIGHTS_SPACER > 0 && <span style={{ flex: `0 1 ${LIGHTS_SPACER}px` }} />}
      <SidebarTitle title={title} />
      {children}
      <IconButton title="Add Workspace" onClick={addFolder}>
        <Plus size={16} />
      </IconButton>
      <IconButton
        title={withKeys('Close Sidebar', 'toggleSidebar')}
        aria-label="Close Sidebar"
        onClick={() => changeModel({ isSidebarOpen: false })}
      >
        <PanelLeftClose size={16} />
      </IconButton>
    </header>
  )
}

/** Beside window buttons a title is shown whole or not at all: one that doesn't fit wraps out of sight. */
function SidebarTitle({ title }: { title: string }) {
  if (LIGHTS_SPACER === 0) return <h2 className={`truncate ${styles.title}`}>{title}</h2>
  return (
    <h2 className={`${styles.title} ${styles.wholeOrNot}`}>
      <span>{title}</span>
    </h2>
  )
}
