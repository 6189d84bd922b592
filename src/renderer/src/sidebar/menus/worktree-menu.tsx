/*
 * Draws the context menu of a worktree: its branch, its path, merging to and from main, and new
 * sessions. Opening it also asks for a fresh branch list, so the branch offered for copying can
 * change while the menu is open. Git work and sessions are left to the host's callbacks.
 */
import { ArrowDownToLine, GitBranch, GitMerge, HardDrive } from 'lucide-react'
import { useEffect } from 'react'
import type { CustomTemplate, Workspace } from '../../../../shared/records/workspaces'
import { tryReloadBranches, useBranchInfo } from '../../model/branches'
import { PLAIN_TERMINAL } from '../../session-parts/new-session/plain-terminal'
import { Menu, MenuHeading, MenuItem, MenuRule } from '../../ui/layers/menu'
import type { MenuPoint } from '../../ui/layers/menu-point'
import { NewTerminalItems } from './new-terminal-items'
import { PathItems, ReloadWorktrees } from './path-items'

interface WorktreeContextMenuProps {
  at: MenuPoint
  workspace: Workspace
  templates: readonly CustomTemplate[]
  onCopy(text: string, label: string): void
  onReloadWorktrees(): Promise<void>
  /**
   * Takes this worktree's branch into main or master; onPullFromMain goes the other way and
   * changes this branch.
   */
  onMergeToMain(): void
  onPullFromMain(): void
  /** Without a template the session gets the name that every session without one has. */
  onAddSession(template?: CustomTemplate): void
  onClose(): void
}

/**
 * A plain terminal is recognised by being the very same object as PLAIN_TERMINAL and is reported
 * as no template. A copy of it with equal fields would be passed on as a template.
 */
export function WorktreeContextMenu({ at, workspace, onCopy, ...props }: WorktreeContextMenuProps) {
  const { id, name, path } = workspace
  // May be undefined. The current branch counts only when it is also in the list; otherwise the
  // name recorded with the workspace is used, and if that is missing too, Copy Branch is not
  // shown.
  const branches = useBranchInfo(id)
  // Agents switch branches, too; during a rebase there is none.
  const branchName = branches?.all.find(branch => branch === branches.current) ?? workspace.branchName
  // Runs when the menu opens and again for another workspace. The void drops the promise, because
  // React expects an effect to return a cleanup function or nothing.
  useEffect(() => void tryReloadBranches(id), [id])
  return (
    <Menu kind="worktree" label={name} at={at} width={192} onClose={props.onClose}>
      {branchName && (
        <MenuItem
          icon={<GitBranch size={14} />}
          title={branchName}
          onChoose={() => onCopy(branchName, 'branch')}
        >
          Copy Branch
        </MenuItem>
      )}
      <PathItems path={path} onCopy={onCopy} />
      <ReloadWorktrees onReload={props.onReloadWorktrees} />
      <MenuRule />
      <MenuHeading icon={<HardDrive size={12} />}>Local Git</MenuHeading>
      <MenuItem
        icon={<GitMerge size={14} />}
        title="Merge this branch into main/master"
        onChoose={props.onMergeToMain}
      >
        Merge to main
      </MenuItem>
      <MenuItem
        icon={<ArrowDownToLine size={14} />}
        title="Merge main/master into this branch"
        onChoose={props.onPullFromMain}
      >
        Pull from main
      </MenuItem>
      <MenuRule />
      <NewTerminalItems
        templates={props.templates}
        onPick={template => props.onAddSession(template === PLAIN_TERMINAL ? undefined : template)}
      />
    </Menu>
  )
}
