import { ChevronDown, ChevronRight, Pin, Trash2 } from 'lucide-react'
import { type DragEvent, type MouseEvent, memo, useId } from 'react'
import type { AgentStatus } from '../../../../shared/agent-status'
import type { AppSettings } from '../../../../shared/records/settings'
import type { TerminalSession, Workspace } from '../../../../shared/records/workspaces'
import { useSessionScreenStatus } from '../../model/pushed/screen-status'
import { focusTerminalNow } from '../../model/session-view/input-focus'
import { IconButton } from '../../ui/button'
import { Checkbox } from '../../ui/choices'
import { NameField } from '../../ui/name-field'
import { ReorderHandle } from '../../ui/reorder/reorder-list'
import { Row, RowActions, RowButton, RowEnd } from '../../ui/row'
import { StatusDot } from '../../ui/status-dot'
import { InboxDot } from '../inbox/inbox-dot'
import { RemoteHostMark } from '../remote/remote-host-mark'
import { getSessionStatusBadge } from '../status/status-badge'
import { TreeBranchCount } from '../status/tree-branch-count'
import { HoverPreview, useHoverPreview } from './hover-preview'
import { describeLabels, tagsText } from './labels'
import { NameWithPath } from './name-with-path'
import { SESSION_DRAG_TYPE, useRelateDrop, useSessionDrop, WORKSPACE_DRAG_TYPE } from './session-drop'
import { SessionIcon } from './session-icon'
import styles from './session-item.module.css'
import { TreeGuideLines } from './tree-guide-lines'
import { type TreeBranch, type TreeGuide, treeIndent } from './tree-row'

/** The sessions picked in a list. */
export interface SessionSelection {
  active: boolean
  isSelected(sessionId: string): boolean
  toggle(sessionId: string): void
}

export interface SessionItemProps {
  session: TerminalSession
  workspace: Workspace
  isActive: boolean
  sessionStatus?: AgentStatus | 'error'
  awaitingInput?: boolean
  isClaudeCodeSession?: boolean
  showStatusInSidebar?: boolean
  fontSize?: number
  terminalPreview?: AppSettings['terminalPreview']
  onSelect(workspace: Workspace, session: TerminalSession): void
  onRemove(workspaceId: string, sessionId: string): void
  onRename(workspaceId: string, sessionId: string, name: string): void
  isRenaming: boolean
  onContextMenu(event: MouseEvent, workspaceId: string, sessionId: string): void
  onRenameCancel(): void
  isInSplit?: boolean
  onDragStartSession?(sessionId: string): void
  onDragEndSession?(): void
  /** A second, dimmer text: where the session belongs. */
  workspaceLabel?: string
  /** The label is a path, whose end counts most. */
  workspaceLabelFromEnd?: boolean
  hideDragHandle?: boolean
  treeDepth?: number
  /** Null: a tree row with nothing below it. Missing: not a row of a tree. */
  treeBranch?: TreeBranch | null
  treeGuide?: TreeGuide
  selection?: SessionSelection
}

/** The one row that stands for a session wherever the sidebar lists it. */
export const SessionItem = memo(function SessionItem(props: SessionItemProps) {
  const { session, workspace, isActive, isRenaming, isInSplit, fontSize = 14 } = props
  const { treeDepth = 0, treeBranch, treeGuide, selection } = props
  const { preview, enter, leave } = useHoverPreview(session.id, isActive, props.terminalPreview)
  const relate = useRelateDrop(session.id)
  const dragSource = useDragSource(props)
  const marksId = useId()

  return (
    <Row
      className={styles.row}
      data-session-item={session.id}
      isActive={isActive}
      isAi={session.aiControl !== undefined}
      data-holds-active={treeBranch?.holdsActive}
      data-picking={selection?.active}
      style={{ fontSize, paddingLeft: props.hideDragHandle ? treeIndent(treeDepth) : undefined }}
      {...dragSource}
      {...relate.handlers}
      onMouseEnter={event => enter(event.currentTarget)}
      onMouseLeave={leave}
      onContextMenu={event => props.onContextMenu(event, workspace.id, session.id)}
    >
      {treeGuide && <TreeGuideLines depth={treeDepth} hasToggle={Boolean(treeBranch)} guide={treeGuide} />}
      {treeBranch !== undefined && <TreeToggle branch={treeBranch} />}
      {isInSplit && (
        <span className={styles.split} role="img" title="In split view" aria-label="In split view" />
      )}
      {!props.hideDragHandle && <ReorderHandle title="Drag to reorder" />}
      <RowButton
        className={styles.main}
        tabIndex={isRenaming ? -1 : 0}
        aria-label={session.name}
        aria-describedby={marksId}
        aria-current={isActive}
        onPress={(row, byHand) => {
          if (isRenaming) return
          props.onSelect(workspace, session)
          if (byHand) requestAnimationFrame(() => passFocusOn(row, session.id))
        }}
      >
        <span className={styles.icon}>
          <SessionIcon session={session} />
          {selection && <PickBox session={session} selection={selection} />}
        </span>
        <SessionName {...props} fontSize={fontSize} />
        <RowEnd id={marksId}>
          <SessionStatus {...props} />
          <InboxDot sessionId={session.id} />
        </RowEnd>
      </RowButton>
      {!isRenaming && (
        <RowActions>
          <IconButton
            size="tiny"
            isDanger
            title="Delete session"
            tabIndex={-1}
            onClick={() => props.onRemove(workspace.id, session.id)}
          >
            <Trash2 size={14} />
          </IconButton>
        </RowActions>
      )}
      {relate.isOver && <span className={styles.relate}>Relate</span>}
      {props.terminalPreview?.enabled && <HoverPreview name={session.name} preview={preview} />}
    </Row>
  )
})

/** The keyboard goes into the session that was chosen, unless it has moved elsewhere since. */
function passFocusOn(row: HTMLElement, sessionId: string): void {
  const { activeElement } = document
  if (!activeElement || activeElement === document.body || activeElement === row) focusTerminalNow(sessionId)
}

/** The whole row can be dragged to where something takes a session. */
function useDragSource({ session, workspace, isRenaming, ...props }: SessionItemProps) {
  const drop = useSessionDrop()
  if (!drop && !props.onDragStartSession) return {}
  return {
    draggable: !isRenaming,
    onDragStart: ({ dataTransfer }: DragEvent) => {
      dataTransfer.setData(SESSION_DRAG_TYPE, session.id)
      dataTransfer.setData(WORKSPACE_DRAG_TYPE, workspace.id)
      dataTransfer.effectAllowed = 'move'
      drop?.beginDrag(session.id)
      props.onDragStartSession?.(session.id)
    },
    onDragEnd: () => {
      drop?.endDrag()
      props.onDragEndSession?.()
    },
  }
}

function TreeToggle({ branch }: { branch: TreeBranch | null }) {
  if (!branch) return <span className={styles.toggle} />
  const title = branch.collapsed ? `Show the ${branch.hiddenCount} below` : 'Fold what is below'
  const Chevron = branch.collapsed ? ChevronRight : ChevronDown
  return (
    <button
      type="button"
      className={styles.toggle}
      title={title}
      aria-label={title}
      aria-expanded={!branch.collapsed}
      onClick={branch.onToggle}
    >
      <Chevron size={12} />
    </button>
  )
}

function PickBox({ session, selection }: { session: TerminalSession; selection: SessionSelection }) {
  return (
    <Checkbox
      className={styles.pick}
      checked={selection.isSelected(session.id)}
      aria-label={`Select ${session.name}`}
      title="Select — copy IDs or open side by side"
      onChange={() => selection.toggle(session.id)}
      onClick={event => event.stopPropagation()}
    />
  )
}

function SessionName(props: SessionItemProps & { fontSize: number }) {
  const { session, workspace, workspaceLabel, fontSize, treeBranch } = props
  if (props.isRenaming) {
    const finish = (name: string | null) =>
      name === null ? props.onRenameCancel() : props.onRename(workspace.id, session.id, name)
    return <NameField name={session.name} label="Session name" onFinish={finish} />
  }
  const isPath = workspaceLabel !== undefined && props.workspaceLabelFromEnd
  const { remote } = session
  return (
    <>
      {isPath ? (
        <NameWithPath name={session.name} path={workspaceLabel} fontSize={fontSize} />
      ) : (
        <span className="truncate">{session.name}</span>
      )}
      {remote && <RemoteHostMark host={remote.host} sessionId={session.id} cwd={remote.cwd} />}
      {session.isPinned && (
        <span className={styles.pin} role="img" title={PINNED} aria-label={PINNED}>
          <Pin size={11} />
        </span>
      )}
      {treeBranch?.collapsed && (
        <TreeBranchCount sessionId={session.id} hiddenIds={treeBranch.hiddenIds ?? []} />
      )}
      {workspaceLabel !== undefined && !isPath && (
        <span
          className={`truncate ${styles.label}`}
          title={[workspaceLabel, describeLabels(session)].filter(Boolean).join(' · ')}
        >
          {[workspaceLabel, tagsText(session.tags)].filter(Boolean).join(' · ')}
        </span>
      )}
    </>
  )
}

const PINNED = 'Pinned to the top of All sessions'

function SessionStatus(props: SessionItemProps) {
  const screen = useSessionScreenStatus(props.session.id)
  const badge = getSessionStatusBadge({ ...props, screen })
  return badge && <StatusDot {...badge} />
}
