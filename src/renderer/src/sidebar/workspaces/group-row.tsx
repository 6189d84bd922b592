/*
 * Draws the heading row of a foldable group and the small icon buttons that can stand at its end.
 * The row holds no state: whether it is expanded and whether it is being renamed come in as props,
 * and presses go back out through callbacks. Passing onRename is what turns the name into a text
 * field.
 */
import { ChevronDown, ChevronRight, ExternalLink, Plus, Trash2 } from 'lucide-react'
import type { MouseEvent, ReactNode } from 'react'
import { NameField } from '../name-field'
import { ReorderHandle } from '../reorder/reorder-list'
import { RowButton } from '../row-button'
import styles from './group-row.module.css'

interface GroupRowProps {
  name: string
  /** Decides the colour. */
  kind: 'home' | 'project' | 'playground' | 'worktree' | 'folder'
  icon: ReactNode
  title?: string
  /**
   * Applies to the name alone; 14 when left out.
   */
  fontSize?: number
  /** Shown when it isn't 0. */
  count: number
  expanded: boolean
  /**
   * Without it the row gets no handle to drag it by.
   */
  reorderTitle?: string
  onToggle(): void
  onContextMenu(event: MouseEvent): void
  /** While the name is being edited. */
  onRename?(name: string | null): void
  marks?: ReactNode
  /** A second line under the name. */
  below?: ReactNode
  /** Buttons that come with the pointer, over the end of the name. */
  actions?: ReactNode
}

/** The heading of what can be folded: a workspace, a worktree, a folder. */
export function GroupRow({ name, kind, fontSize = 14, expanded, onRename, ...row }: GroupRowProps) {
  const Chevron = expanded ? ChevronDown : ChevronRight
  // While the name is edited, the main button ignores presses and leaves the tab order, so that
  // working in the field can't fold the row. The actions stand beside that button, not inside it,
  // so a click on one doesn't toggle the row. The context menu belongs to the outer element and so
  // answers over the actions too.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button inside takes the keyboard
    <div className={styles.row} data-kind={kind} onContextMenu={row.onContextMenu}>
      {row.reorderTitle && <ReorderHandle title={row.reorderTitle} />}
      <RowButton
        className={styles.main}
        title={row.title}
        tabIndex={onRename ? -1 : 0}
        aria-expanded={expanded}
        onPress={() => !onRename && row.onToggle()}
      >
        <Chevron size={12} className={styles.chevron} />
        <span className={styles.icon}>{row.icon}</span>
        <span className={styles.text}>
          <span className={styles.nameLine}>
            {onRename ? (
              <NameField name={name} label="Folder name" onFinish={onRename} />
            ) : (
              <span className={`truncate ${styles.name}`} style={{ fontSize }}>
                {name}
              </span>
            )}
            {row.marks}
            {row.count > 0 && <span className={styles.count}>({row.count})</span>}
          </span>
          {row.below}
        </span>
      </RowButton>
      {row.actions && <span className={styles.actions}>{row.actions}</span>}
    </div>
  )
}

/**
 * Its keys are the kinds that RowAction accepts, so a new kind of action starts with an entry
 * here.
 */
const ACTION_ICONS = { editor: ExternalLink, add: Plus, remove: Trash2 }

interface RowActionProps {
  kind: keyof typeof ACTION_ICONS
  title: string
  onClick(event: MouseEvent): void
}

/**
 * The button shows nothing but an icon, so the title is also its accessible name. It is left out
 * of the tab order.
 */
export function RowAction({ kind, title, onClick }: RowActionProps) {
  const Icon = ACTION_ICONS[kind]
  return (
    <button
      type="button"
      className={`icon-button ${styles.action}`}
      data-action={kind}
      title={title}
      aria-label={title}
      tabIndex={-1}
      onClick={onClick}
    >
      <Icon size={13} />
    </button>
  )
}
