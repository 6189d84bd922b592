import { Plus } from 'lucide-react'
import type { ReactNode } from 'react'
import { useWindow } from '../../model/model'
import { Button } from '../../ui/button'
import { openDialog, useSidebar } from '../sidebar-state'
import styles from './toolbar.module.css'
import { SidebarViewMenu } from './view-menu'

interface SidebarToolbarProps {
  /** The list shows something else than the view. */
  isViewCovered?: boolean
  /** What narrows or changes the list. */
  children?: ReactNode
}

/** Stands over the list: how it is shown, and the button for a new session. */
export function SidebarToolbar({ isViewCovered, children }: SidebarToolbarProps) {
  const canCreate = useWindow(({ workspaces }) => workspaces.length > 0)
  const isOpen = useSidebar(({ dialog }) => dialog?.kind === 'new-session')
  return (
    <div className={styles.toolbar}>
      <SidebarViewMenu dimmed={isViewCovered} />
      {children}
      <Button
        kind="quiet"
        size="small"
        className={styles.newSession}
        icon={<Plus size={14} />}
        title={canCreate ? 'New session' : 'Add a workspace first'}
        disabled={!canCreate}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => openDialog({ kind: 'new-session', folderId: null })}
      >
        <span>New session</span>
      </Button>
    </div>
  )
}
