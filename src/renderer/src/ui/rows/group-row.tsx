/*
 * Draws the heading row of a foldable group, with the smaller parts that can be put into it. The
 * row holds no state: whether it is expanded and whether its name is being edited come from the
 * owner, and presses go back through callbacks. The presence of an optional prop decides whether
 * its part is drawn.
 */
import { ChevronDown, ChevronRight, CodeXml, GitBranch, Plus, Trash2 } from 'lucide-react'
import type { MouseEvent, ReactNode } from 'react'
import { IconButton } from '../button'
import styles from './group-row.module.css'
import { NameField } from './name-field'
import { ReorderHandle } from './reorder-list'
import { Row, RowActions, RowButton } from './row'

interface GroupRowProps {
  name: string
  /** Decides the colour. */
  kind: 'home' | 'project' | 'playground' | 'worktree' | 'folder'
  icon?: ReactNode
  title?: string
  fontSize?: number
  /** Shown when it isn't 0. */
  count: number
  expanded: boolean
  /**
   * Without it the row gets no handle to reorder it by.
   */
  reorderTitle?: string
  onToggle(): void
  onContextMenu(event: MouseEvent): void
  /** While the name is being edited. */
  onRename?(name: string | null): void
  marks?: ReactNode
  /** A second line under the name. */
  below?: ReactNode
  /** Buttons that come with the pointer and the keyboard. */
  actions?: ReactNode
}

/** The heading of what can be folded: a workspace, a worktree, a folder. */
export function GroupRow({ name, kind, fontSize, expanded, onRename, ...row }: GroupRowProps) {
  const Chevron = expanded ? ChevronDown : ChevronRight
  // While `onRename` is given, the name is a field inside the `RowButton`, so a press there must
  // not fold the group. `below` and `actions` stand beside that button, not in it: their clicks
  // don't bubble through it. The count is compared with 0 because `0 && …` would draw a bare 0.
  return (
    <Row className={styles.row} data-kind={kind} style={{ fontSize }} onContextMenu={row.onContextMenu}>
      {row.reorderTitle && <ReorderHandle title={row.reorderTitle} />}
      <RowButton
        className={styles.button}
        title={row.title}
        tabIndex={-1}
        aria-label={name}
        aria-expanded={expanded}
        onPress={() => !onRename && row.onToggle()}
      >
        <Chevron size={14} className={styles.chevron} />
        {row.icon && <span className={styles.icon}>{row.icon}</span>}
        {onRename ? (
          <NameField name={name} label="Folder name" onFinish={onRename} />
        ) : (
          <span className={`truncate ${styles.name}`} data-row-name>
            {name}
          </span>
        )}
        {row.marks}
        {row.count > 0 && <span className={styles.count}>({row.count})</span>}
      </RowButton>
      {row.below}
      {row.actions && <RowActions>{row.actions}</RowActions>}
    </Row>
  )
}

interface BranchLineProps {
  branch: string
  onClick?(event: MouseEvent): void
}

/** The branch that a workspace's folder is on, under its name. */
export function BranchLine({ branch, onClick }: BranchLineProps) {
  const line = (
    <>
      <GitBranch size={10} />
      <span className="truncate">{branch}</span>
    </>
  )
  // Without a handler the branch is plain text, not a button that does nothing. With one, the
  // button still stays out of the Tab order.
  if (!onClick) return <span className={styles.branch}>{line}</span>
  return (
    <button type="button" tabIndex={-1} className={styles.branch} title="Switch branch" onClick={onClick}>
      {line}
    </button>
  )
}

const ACTION_ICONS = { editor: CodeXml, add: Plus, remove: Trash2 }

interface RowActionProps {
  kind: keyof typeof ACTION_ICONS
  title: string
  onClick(event: MouseEvent): void
}

export function RowAction({ kind, title, onClick }: RowActionProps) {
  // `kind` picks the icon, and only "remove" is marked as dangerous; what a click does is up to
  // `onClick`.
  const Icon = ACTION_ICONS[kind]
  return (
    <IconButton size="tiny" isDanger={kind === 'remove'} title={title} onClick={onClick}>
      <Icon size={14} />
    </IconButton>
  )
}
