/*
 * Lists a workspace's branches in a menu and reports the one that is chosen. The branches come
 * from the host, and so do checkout and refresh; the only state kept here is whether a refresh is
 * running, which turns the icon and disables its button.
 */
import { RefreshCw } from 'lucide-react'
import { useState } from 'react'
import type { BranchList } from '../../../../shared/source-control/branches'
import { IconButton } from '../../ui/button'
import { Menu, MenuHeading, MenuItem } from '../../ui/layers/menu'
import type { MenuPoint } from '../../ui/layers/menu-point'
import styles from './branch-menu.module.css'

interface BranchMenuProps {
  at: MenuPoint
  branches: BranchList
  onCheckout(branch: string): void
  onRefresh(): Promise<void>
  onClose(): void
}

/** Switches a workspace's folder to another branch, as long as no other folder is on it. */
export function BranchMenu({ at, branches, onCheckout, onRefresh, onClose }: BranchMenuProps) {
  const { current, all, worktreeBranches } = branches
  const [isLoading, setIsLoading] = useState(false)
  // The flag spans the whole wait, so a second refresh can't be started by the button before the
  // first has ended.
  const refresh = async () => {
    setIsLoading(true)
    await onRefresh()
    setIsLoading(false)
  }
  return (
    <Menu kind="branch" label="Switch branch" at={at} width={208} onClose={onClose}>
      <div className={styles.head}>
        <MenuHeading>Switch Branch</MenuHeading>
        <IconButton size="tiny" title="Refresh branches" disabled={isLoading} onClick={refresh}>
          <RefreshCw size={12} className={isLoading ? 'turning' : undefined} />
        </IconButton>
      </div>
      {all.map(branch => {
        const isCurrent = branch === current
        // Git refuses to check out a branch that another worktree has checked out. The current
        // branch is left out of this test, as it may be in the worktree list itself: with current
        // main and worktree branches main and fix, main gets the check mark and fix gets the hint,
        // and neither can be chosen.
        const isElsewhere = !isCurrent && worktreeBranches.includes(branch)
        return (
          <MenuItem
            key={branch}
            title={branch}
            checked={isCurrent}
            hint={isElsewhere && '(worktree)'}
            disabled={isCurrent || isElsewhere}
            onChoose={() => onCheckout(branch)}
          >
            {branch}
          </MenuItem>
        )
      })}
    </Menu>
  )
}
