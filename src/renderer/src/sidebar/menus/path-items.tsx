/*
 * Holds the menu items about a workspace's folder on disk that the workspace and worktree menus
 * share.
 */
import { ExternalLink, Folder, RefreshCw } from 'lucide-react'
import { revealFolder } from '../../open-outside'
import { MenuItem } from '../../ui/layers/menu'
import { fileManagerWords } from '../../ui/mac'

interface PathItemsProps {
  path: string
  /**
   * The label says what kind of text was copied; here it is 'path'.
   */
  onCopy(text: string, label: string): void
}

/** What is done with the folder of a workspace. */
export function PathItems({ path, onCopy }: PathItemsProps) {
  // The wording for showing a folder comes from a helper, so the item's name and its tooltip match
  // each other.
  const words = fileManagerWords()
  return (
    <>
      <MenuItem icon={<Folder size={14} />} title={path} onChoose={() => onCopy(path, 'path')}>
        Copy Path
      </MenuItem>
      <MenuItem
        waits
        icon={<ExternalLink size={14} />}
        title={words.hint}
        onChoose={() => revealFolder(path)}
      >
        {words.reveal}
      </MenuItem>
    </>
  )
}

/**
 * A separate component, because the workspace menu shows it only when worktrees are shown, while
 * the worktree menu has it unconditionally. It waits for the promise of onReload.
 */
export function ReloadWorktrees({ onReload }: { onReload(): Promise<void> }) {
  return (
    <MenuItem
      waits
      icon={<RefreshCw size={14} />}
      title="Sync worktree workspaces from git"
      onChoose={onReload}
    >
      Reload Worktrees
    </MenuItem>
  )
}
