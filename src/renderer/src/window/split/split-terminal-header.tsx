import { GitBranch, GripVertical, LayoutGrid, Search, X } from 'lucide-react'
import { type DragEvent, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { findSession } from '../../../../shared/records/lists'
import { sortedWorkspaces } from '../../model/display-order'
import { headerButtonShown } from '../../model/header-buttons'
import { useWindow } from '../../model/model'
import { SettingsButton } from '../../settings/settings-button'
import { IconButton } from '../../ui/button'
import { classes } from '../../ui/classes'
import { dropTarget } from '../../ui/drop-target'
import { returnKeyboard } from '../../ui/layers/keyboard'
import pane from '../../ui/pane-head.module.css'
import { AiMark } from '../header/ai-mark'
import { buildSessionBreadcrumb } from '../header/breadcrumb'
import { ParentSessionButton } from '../header/parent-session-button'
import { SessionBreadcrumb } from '../header/session-breadcrumb'
import { SessionHistoryButtons } from '../header/session-history-buttons'
import { ViewToggle } from '../header/view-toggle'
import styles from './split-terminal-header.module.css'

const PANE_DRAG_TYPE = 'application/x-split-session-id'

interface SplitTerminalHeaderProps {
  sessionId: string
  /** Missing in the grid window, which shows terminals only. */
  isActive?: boolean
  /** There is room for more than the path and the most needed buttons. */
  wide?: boolean
  onRemove(): void
  onOpenFullscreen?(): void
  onOpenSearch?(): void
  onOpenGit?(): void
  /** The window's own header has no button for them beside a split. */
  hasSettings?: boolean
  /** Makes the pane active. */
  onPaneClick?(): void
  /** Another pane's header was dropped on this one. */
  onReorder?(fromSessionId: string): void
}

/** The header of a session that is shown beside others. */
export function SplitTerminalHeader(props: SplitTerminalHeaderProps) {
  const {
    sessionId,
    isActive,
    wide = false,
    onRemove,
    onOpenFullscreen,
    onOpenSearch,
    onOpenGit,
    hasSettings,
    onPaneClick,
  } = props
  const entry = useWindow(useShallow(model => findSession(model.workspaces, sessionId)))
  const workspaces = useWindow(sortedWorkspaces)
  const folders = useWindow(model => model.folders)
  const fontSize = useWindow(model => model.settings.fontSize)
  const showsGit = useWindow(model => headerButtonShown(model.settings, 'sourceControl'))
  const { isOver, source, target } = usePaneDrag(sessionId, props.onReorder)
  const { session, workspace } = entry ?? {}

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a press on the pane, wherever it is
    <header
      className={classes(pane.head, styles.header)}
      data-active={isActive}
      data-wide={wide}
      data-over={isOver}
      onClick={onPaneClick}
      // The keyboard stays in the session. A press on the handle begins a drag.
      onMouseDown={event => event.preventDefault()}
      {...target}
    >
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: nothing is pressed here, only dragged */}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: as above */}
      <div
        className={styles.handle}
        onMouseDown={event => event.stopPropagation()}
        onClick={event => {
          event.stopPropagation()
          returnKeyboard(null)
        }}
        {...source}
      >
        {source && (
          <span className={styles.grip} title="Drag to reorder">
            <GripVertical size={14} />
          </span>
        )}
        {wide && isActive && <SessionHistoryButtons size="small" />}
        <SessionBreadcrumb
          segments={buildSessionBreadcrumb(session, workspace, workspaces, folders)}
          fontSize={wide ? fontSize : undefined}
          isHeading
        />
        {wide && <AiMark session={session} />}
      </div>
      <div className={styles.actions}>
        {isActive !== undefined && <ViewToggle sessionId={sessionId} compact={!wide} labels={wide} />}
        {wide && <ParentSessionButton sessionId={sessionId} />}
        {onOpenSearch && (
          <IconButton
            size="small"
            className={styles.roomy}
            title="Search Files"
            disabled={!workspace?.path}
            onClick={() => {
              onPaneClick?.()
              onOpenSearch()
            }}
          >
            <Search size={14} />
          </IconButton>
        )}
        {onOpenGit && showsGit && (
          <IconButton size="small" title="Git Panel" disabled={!workspace?.path} onClick={onOpenGit}>
            <GitBranch size={14} />
          </IconButton>
        )}
        {onOpenFullscreen && (
          <IconButton size="small" title="Open in Grid Window" onClick={onOpenFullscreen}>
            <LayoutGrid size={14} />
          </IconButton>
        )}
        {hasSettings && <SettingsButton size="small" className={styles.roomy} />}
        <IconButton size="small" title="Remove from split" onClick={onRemove}>
          <X size={14} />
        </IconButton>
      </div>
    </header>
  )
}

/** Lets headers be dragged onto one another. Without `onReorder` there is neither a source nor a target. */
function usePaneDrag(sessionId: string, onReorder?: (fromSessionId: string) => void) {
  const [isOver, setIsOver] = useState(false)
  if (!onReorder) return { isOver }
  return {
    isOver,
    source: {
      draggable: true,
      onDragStart: ({ dataTransfer }: DragEvent) => {
        dataTransfer.setData(PANE_DRAG_TYPE, sessionId)
        dataTransfer.effectAllowed = 'move'
      },
      onDragEnd: () => {
        setIsOver(false)
        returnKeyboard(null)
      },
    },
    target: dropTarget({
      accepts: ({ dataTransfer }) => dataTransfer.types.includes(PANE_DRAG_TYPE),
      onOver: () => setIsOver(true),
      onLeave: () => setIsOver(false),
      onDrop: ({ dataTransfer }) => {
        const dragged = dataTransfer.getData(PANE_DRAG_TYPE)
        if (dragged !== sessionId) onReorder(dragged)
      },
    }),
  }
}
