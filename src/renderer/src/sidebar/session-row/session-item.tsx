/*
 * Draws a session as a row of the sidebar: its icon, name, labels, status and the controls that
 * come with the pointer. `SessionItem` ties the row to the window's model and the sidebar state
 * through narrow selectors, and hands the changing parts to small components that subscribe for
 * themselves. A press chooses the session and then passes the keyboard on to it. Dragging starts
 * from the row, and dropping another session on it relates the two. One session can have several
 * rows at once, so renaming is tied to a row id as well as to the session.
 */
import { ChevronDown, ChevronRight, Pin, Trash2 } from 'lucide-react'
import { memo, useEffect, useId, useState } from 'react'
import type { TreeGuide } from '../../../../shared/organisation/session-forest'
import type { TerminalSession } from '../../../../shared/records/workspaces'
import { handleRenameSession } from '../../model/edits/sessions'
import { useWindow } from '../../model/model'
import { isInSplit } from '../../model/on-screen'
import { useSessionScreenStatus } from '../../model/pushed/screen-status'
import { chooseSession } from '../../model/select-session'
import { focusSessionNow } from '../../model/session-view/input-focus'
import { useTemplateLogo } from '../../model/templates'
import { describeLabels, tagsText } from '../../session-parts/marks/label-words'
import { SessionIcon } from '../../session-parts/marks/session-icon'
import { getSessionStatusBadge } from '../../session-parts/marks/status-badge'
import { useNotices } from '../../session-parts/notices'
import { RemoteHostMark } from '../../session-parts/remote-host-mark'
import { IconButton } from '../../ui/button'
import { Checkbox } from '../../ui/choices'
import { StatusDot } from '../../ui/marks/status-dot'
import { NameField } from '../../ui/rows/name-field'
import { ReorderHandle } from '../../ui/rows/reorder-list'
import { Row, RowActions, RowButton, RowEnd } from '../../ui/rows/row'
import { InboxDot } from '../inbox/inbox-dot'
import { relateSessions } from '../relate'
import { keepRenaming } from '../reveal-session'
import { changeSidebar, editName, openMenu, togglePick, useSidebar } from '../sidebar-state'
import { endFromList } from '../sidebar-view'
import { HoverPreview, useHoverPreview } from './hover-preview'
import { NameWithPath } from './name-with-path'
import { sessionDragSource, useSessionDrop } from './session-drop'
import styles from './session-item.module.css'
import { TreeBranchCount } from './tree-branch-count'
import { TreeGuideLines } from './tree-guide-lines'
import { type TreeBranch, treeIndent } from './tree-row'

/**
 * Only the session and its workspace are required. A plain list leaves out the tree fields, and a
 * list with places adds `workspaceLabel`.
 */
interface SessionItemProps {
  session: TerminalSession
  workspaceId: string
  /** A second, dimmer text: where the session belongs. */
  workspaceLabel?: string
  /** The label is a path, whose end counts most. */
  workspaceLabelFromEnd?: boolean
  hideDragHandle?: boolean
  treeDepth?: number
  /** Null: a tree row with nothing below it. Missing: not a row of a tree. */
  treeBranch?: TreeBranch | null
  treeGuide?: TreeGuide
  /** What the lines and the indent show. */
  treePlace?: string
  /** The row can be ticked, to do something with several. */
  canPick?: boolean
}

/** The one row that stands for a session wherever the sidebar lists it. */
export const SessionItem = memo(function SessionItem(props: SessionItemProps) {
  // `memo` compares props shallowly: a `treeBranch` or `treeGuide` that is built anew on each
  // render of the list redraws its row each time.
  const { session, workspaceId } = props
  const { id } = session
  // `treeBranch` gets no default, because missing and null mean different things: null still
  // brings the indent and the empty place of a toggle.
  const { treeDepth = 0, treeBranch, treeGuide, canPick = false } = props
  const isActive = useWindow(model => model.activeSessionId === id)
  // A folded row marks that the active session is somewhere below it, where its own row can't be
  // seen.
  const holdsActive = useWindow(model => treeBranch?.hiddenIds?.includes(model.activeSessionId ?? ''))
  const isBesideOthers = useWindow(model => isInSplit(model, id))
  const fontSize = useWindow(model => model.settings.fontSize)
  const previewSettings = useWindow(model => model.settings.terminalPreview)
  const logo = useTemplateLogo(session.templateId)
  const rowId = useId()
  // When no row is named, `renamingRow ?? rowId` equals this row's own id, so each row of the
  // session shows the field. A named row keeps it to itself.
  const isRenaming = useSidebar(
    ({ renamingId, renamingRow }) => renamingId === id && (renamingRow ?? rowId) === rowId,
  )
  // Only the cleanup does something: it runs when the row goes away, or before it stands for
  // another session, and still holds the old ids.
  useEffect(() => () => keepRenaming(id, rowId), [id, rowId])
  const { preview, enter, leave, press } = useHoverPreview(id, isActive, previewSettings)
  const isRevealed = useSidebar(({ revealedId }) => revealedId === id)
  // One ticked session is enough to put all rows that can be ticked into this state, not just the
  // ticked one.
  const isPicking = useSidebar(({ pickedIds }) => canPick && pickedIds.length > 0)
  const { show } = useNotices()
  // A session can't be related to itself. Success and failure both end in a notice; the `true`
  // goes with the message of a failure.
  const relate = useSessionDrop(
    draggedId => draggedId !== id,
    draggedId => relateSessions(id, draggedId).then(show, ({ message }) => show(message, true)),
  )
  // Its name and what it does are what it is called. The rest is read after that, by some screen readers only.
  const about = [props.treePlace, props.workspaceLabel, describeLabels(session)].filter(Boolean).join(', ')
  // What comes with the pointer or the keyboard is drawn when one of them does: hundreds of rows go without.
  const [isNear, setIsNear] = useState(false)

  return (
    <Row
      className={styles.row}
      data-session-item={id}
      data-row={rowId}
      isActive={isActive}
      isAi={session.aiControl !== undefined}
      data-in-split={isBesideOthers}
      data-holds-active={holdsActive}
      data-picking={isPicking}
      data-revealed={isRevealed}
      style={{ fontSize, paddingLeft: treeBranch === undefined ? undefined : treeIndent(treeDepth) }}
      draggable={!isRenaming}
      {...sessionDragSource(workspaceId, id)}
      {...relate.handlers}
      onFocus={() => setIsNear(true)}
      onMouseEnter={event => {
        // Nothing sets this back to false, so a row that was visited once keeps its extra controls
        // mounted.
        setIsNear(true)
        enter(event.currentTarget)
      }}
      onMouseLeave={leave}
      onMouseDown={press}
      onContextMenu={event => openMenu(event, 'session', id, { row: rowId })}
    >
      {treeGuide && <TreeGuideLines depth={treeDepth} hasToggle={Boolean(treeBranch)} guide={treeGuide} />}
      {treeBranch !== undefined && <TreeToggle branch={treeBranch} />}
      {isBesideOthers && (
        <span className={styles.split} role="img" title="In split view" aria-label="In split view" />
      )}
      {!props.hideDragHandle && <ReorderHandle title="Drag to reorder" />}
      {canPick && (isNear || isPicking) && <PickBox session={session} />}
      <RowButton
        className={styles.main}
        tabIndex={-1}
        id={`${rowId}name`}
        aria-label={session.name}
        aria-labelledby={`${rowId}name ${rowId}`}
        aria-describedby={about ? `${rowId}about` : undefined}
        aria-current={isActive}
        onPress={(row, byHand) => {
          // While the name is edited, a press on the row must not choose the session and draw the
          // keyboard out of the field.
          if (isRenaming) return
          chooseSession(workspaceId, id)
          if (byHand) requestAnimationFrame(() => passFocusOn(row, id))
        }}
      >
        <span className={styles.icon}>
          <SessionIcon session={session} logo={logo} />
        </span>
        <SessionName {...props} fontSize={fontSize} isRenaming={isRenaming} />
        {about && (
          <span id={`${rowId}about`} className="visually-hidden">
            {about}
          </span>
        )}
        <RowEnd id={rowId}>
          <SessionStatus sessionId={id} />
          <InboxDot sessionId={id} />
        </RowEnd>
      </RowButton>
      {isNear && !isRenaming && (
        <RowActions>
          <IconButton
            size="tiny"
            isDanger
            title="Delete session"
            onClick={() => endFromList(workspaceId, id)}
          >
            <Trash2 size={14} />
          </IconButton>
        </RowActions>
      )}
      {relate.isOver && <span className={styles.relate}>Relate</span>}
      {previewSettings?.enabled && <HoverPreview name={session.name} preview={preview} />}
    </Row>
  )
})

/** The keyboard goes into the session that was chosen, unless it has moved elsewhere since. */
function passFocusOn(row: HTMLElement, sessionId: string): void {
  // Called a frame after the press, so the focus may have moved by then. Nothing focused, the page
  // body or the pressed row itself all count as unmoved; a field that was opened meanwhile keeps
  // the keyboard.
  const { activeElement } = document
  if (!activeElement || activeElement === document.body || activeElement === row) focusSessionNow(sessionId)
}

/**
 * The button stays out of the tab order. With 4 sessions folded away its title is “Show the 4
 * below”; open, it offers to fold them.
 */
function TreeToggle({ branch }: { branch: TreeBranch | null }) {
  // A row with nothing below it gets an empty span of the same class in the toggle's place.
  if (!branch) return <span className={styles.toggle} />
  const title = branch.collapsed ? `Show the ${branch.hiddenCount} below` : 'Fold what is below'
  const Chevron = branch.collapsed ? ChevronRight : ChevronDown
  return (
    <button
      type="button"
      tabIndex={-1}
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

function PickBox({ session: { id, name } }: { session: TerminalSession }) {
  // The selector gives a boolean, so ticking one session redraws only the boxes whose own answer
  // changes.
  const isPicked = useSidebar(({ pickedIds }) => pickedIds.includes(id))
  return (
    <span className={styles.pick}>
      <Checkbox
        tabIndex={-1}
        checked={isPicked}
        aria-label={`Select ${name}`}
        title="Select — copy IDs or open side by side"
        onChange={() => togglePick(id)}
      />
    </span>
  )
}

/**
 * Takes one of four shapes: a field while renaming, a name with a path, a bare name, or a name
 * with a label beside it. The marks follow the name in all but the first.
 */
function SessionName(props: SessionItemProps & { fontSize: number; isRenaming: boolean }) {
  const { session, workspaceId, workspaceLabel, fontSize, treeBranch } = props
  if (props.isRenaming) {
    // Null ends the edit without renaming. The edit is closed in either case and doesn't wait for
    // the rename to finish.
    const finish = (name: string | null) => {
      if (name !== null) void handleRenameSession(workspaceId, session.id, name)
      editName(null)
    }
    // The typed text lives in the sidebar state and is read here without subscribing, so a
    // keystroke doesn't redraw the row through this read, and a field that is mounted again is
    // given what was typed.
    return (
      <NameField
        name={session.name}
        label="Session name"
        typed={useSidebar.getState().renamingText}
        onType={renamingText => changeSidebar({ renamingText })}
        onFinish={finish}
      />
    )
  }
  // The count belongs to a folded branch only; an open one shows its sessions as rows.
  const marks = (
    <>
      {session.remote && (
        <RemoteHostMark host={session.remote.host} sessionId={session.id} cwd={session.remote.cwd} />
      )}
      {session.isPinned && (
        <span className={styles.pin} role="img" title={PINNED} aria-label={PINNED}>
          <Pin size={11} />
        </span>
      )}
      {treeBranch?.collapsed && (
        <TreeBranchCount sessionId={session.id} hiddenIds={treeBranch.hiddenIds ?? []} />
      )}
    </>
  )
  // Both are needed: without a label there is no path to draw, and the row falls through to the
  // bare name.
  if (workspaceLabel !== undefined && props.workspaceLabelFromEnd) {
    return (
      <>
        <NameWithPath name={session.name} path={workspaceLabel} fontSize={fontSize} />
        {marks}
      </>
    )
  }
  const name = (
    <>
      <span className="truncate" data-row-name>
        {session.name}
      </span>
      {marks}
    </>
  )
  if (workspaceLabel === undefined) return name
  // Empty parts are dropped before joining. The label “site” with the tags api, ui and db reads
  // “site · #api +2”, and without tags just “site”. The title uses the fuller wording of
  // `describeLabels`.
  return (
    <span className={styles.labelled}>
      <span className={styles.name}>{name}</span>
      <span
        className={`truncate ${styles.label}`}
        title={[workspaceLabel, describeLabels(session)].filter(Boolean).join(' · ')}
      >
        {[workspaceLabel, tagsText(session.tags)].filter(Boolean).join(' · ')}
      </span>
    </span>
  )
}

/**
 * It is read when a row renders, by which time the module has run, so it may stand below its use.
 */
const PINNED = 'Pinned to the top of All sessions'

/**
 * Being a component of its own, it takes status changes without redrawing the whole row.
 */
function SessionStatus({ sessionId }: { sessionId: string }) {
  // The last one that was chosen stays active behind a split or a page, where nobody sees what it does.
  const isActive = useWindow(
    model => model.splitLayout === null && model.activePageId === null && model.activeSessionId === sessionId,
  )
  const screen = useSessionScreenStatus(sessionId)
  const reported = useWindow(model => model.sessionStatuses[sessionId])
  const hooks = useWindow(model => model.settings.hooks)
  // A missing `hooks` setting counts as showing the status. If it is there, both switches must be
  // on: `enabled` false hides it whatever `showInSidebar` says.
  const badge = getSessionStatusBadge({
    isActive,
    screen,
    sessionStatus: reported?.status,
    awaitingInput: reported?.awaitingInput,
    isClaudeCodeSession: reported !== undefined,
    showStatusInSidebar: !hooks || (hooks.enabled && hooks.claudeCode.showInSidebar),
  })
  // Without a badge nothing is drawn.
  return badge && <StatusDot {...badge} />
}
