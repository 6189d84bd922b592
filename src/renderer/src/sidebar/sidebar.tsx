import {
  type MouseEvent,
  type ReactNode,
  useCallback,
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  useState,
} from 'react'
import { unlistedSessionIds, withoutThreadSessions } from '../../../shared/organisation/relations'
import { findSession, findWorkspace } from '../../../shared/records/lists'
import type { TerminalSession, Workspace } from '../../../shared/records/workspaces'
import { useWorkspaceBranches } from '../model/branches'
import { useTemplates } from '../model/templates'
import { CopyNotice, DropNotice, useCopyWithNotice, useDropNotice } from '../ui/list-notices'
import { menuPointOf } from '../ui/menu-point'
import { stepThroughRows } from '../ui/row'
import { BranchPromptModal } from './dialogs/branch-prompt-modal'
import { FolderPrompt } from './dialogs/folder-prompt'
import { edgeDrag } from './edge-drag'
import { FoldersView, type WorkspaceOptions } from './folders-view'
import { SidebarMoreMenu } from './menus/more-menu'
import { PlaygroundPane } from './playground-pane'
import { RowBoundary } from './row-boundary'
import styles from './sidebar.module.css'
import { SidebarHeader } from './sidebar-header'
import { type OpenMenu, SidebarMenus } from './sidebar-menus'
import type { SidebarProps } from './sidebar-props'
import { useSidebarCollapseAll } from './workspaces/collapse-all'
import { useExpandedWorkspaces } from './workspaces/folded'
import { groupWorkspaces } from './workspaces/groups'
import { WorkspaceItem } from './workspaces/workspace-item'

const MIN_WIDTH = 50
const MAX_WIDTH = 480

/** The column on the left: every workspace with its sessions. */
export function Sidebar(props: SidebarProps) {
  const { workspaces, folders, activeSessionId, showWorktrees = true, showPlayground = true } = props
  const listed = useListedWorkspaces(props)
  const groups = useMemo(() => groupWorkspaces(listed, folders), [listed, folders])
  const { expanded, setExpanded, toggleExpand } = useExpandedWorkspaces(workspaces)
  const { anyExpanded, toggleCollapseAll } = useSidebarCollapseAll({
    workspaces,
    folders,
    expanded,
    setExpanded,
    showWorktrees,
    onSetFoldersExpanded: props.onSetFoldersExpanded,
  })
  const branches = useWorkspaceBranches(workspaces)
  const templates = useTemplates(props.settingsOpen ?? false)
  const { notice: copied, copy } = useCopyWithNotice()
  const dropNotice = useDropNotice()
  usePhoneNotices(dropNotice.show)

  const [menu, setMenu] = useState<OpenMenu | null>(null)
  const [renamingId, setRenamingId] = useState<string | null>(null)
  const [isNamingFolder, setIsNamingFolder] = useState(false)
  const [worktreeParent, setWorktreeParent] = useState<Workspace | null>(null)

  // A session's row is drawn again only when something of its own changed: what all rows share must stay the same.
  const { onRenameSession } = props
  const openSessionMenu = useCallback((event: MouseEvent, _workspaceId: string, id: string) => {
    setMenu({ kind: 'session', id, at: menuPointOf(event) })
  }, [])
  const endRenaming = useCallback(() => setRenamingId(null), [])
  const renameSession = useCallback(
    (workspaceId: string, sessionId: string, name: string) => {
      onRenameSession(workspaceId, sessionId, name)
      setRenamingId(null)
    },
    [onRenameSession],
  )

  /** Unfolds whatever hides the rows in a workspace. */
  const openUp = (workspace: Workspace) => {
    const top = findWorkspace(workspaces, workspace.parentWorkspaceId ?? null) ?? workspace
    setExpanded(new Set([...expanded, workspace.id, top.id]))
    const folder = folders.find(folder => folder.id === top.folderId && !folder.isExpanded)
    if (folder && !top.isPinned) props.onSetFoldersExpanded([folder.id], true)
  }
  useRenameRequests(sessionId => {
    const { workspace } = findSession(workspaces, sessionId) ?? {}
    if (!workspace) return
    openUp(workspace)
    setRenamingId(sessionId)
  })

  const openWorkspaceMenu = (event: MouseEvent, id: string) => {
    const isWorktree = groups.nestedWorktrees.has(id)
    setMenu({ kind: isWorktree ? 'worktree' : 'workspace', id, at: menuPointOf(event) })
  }
  const reorderSessions = (workspaceId: string, sessions: readonly TerminalSession[]) => {
    const all = workspaces.find(workspace => workspace.id === workspaceId)?.sessions ?? []
    const unlisted = all.filter(({ id }) => sessions.every(session => session.id !== id))
    props.onReorderSessions(workspaceId, [...sessions, ...unlisted])
  }
  const renderWorkspace = (workspace: Workspace, options?: WorkspaceOptions) => (
    <RowBoundary key={workspace.id} of={workspace}>
      <WorkspaceItem
        {...props}
        {...options}
        workspace={workspace}
        childWorktrees={showWorktrees ? groups.worktreesOf(workspace.id) : []}
        expanded={expanded.has(workspace.id)}
        expandedSet={expanded}
        branchInfo={branches[workspace.id]}
        renamingSessionId={renamingId}
        onToggleExpand={toggleExpand}
        onContextMenu={openWorkspaceMenu}
        onSessionContextMenu={openSessionMenu}
        onRenameSession={renameSession}
        onRenameCancel={endRenaming}
        onReorderSessions={reorderSessions}
      />
    </RowBoundary>
  )

  return (
    <>
      <aside
        className={styles.sidebar}
        style={{ width: props.width }}
        aria-label="Workspaces"
        onMouseDown={keepKeyboard}
        onContextMenu={event => event.target instanceof HTMLInputElement || event.preventDefault()}
      >
        <SidebarHeader title="Workspaces" onAddWorkspace={props.onAddWorkspace} onClose={props.onClose}>
          {props.inboxSlot}
          <SidebarMoreMenu
            anyExpanded={anyExpanded}
            onToggleCollapseAll={toggleCollapseAll}
            onNewFolder={() => setIsNamingFolder(true)}
          />
        </SidebarHeader>
        <SidebarList activeSessionId={activeSessionId}>
          <FoldersView
            sidebar={props}
            groups={groups}
            renderWorkspace={renderWorkspace}
            renamingId={renamingId}
            onRenameEnd={endRenaming}
            onFolderMenu={(event, id) => setMenu({ kind: 'folder', id, at: menuPointOf(event) })}
          />
        </SidebarList>
        {showPlayground && (
          <PlaygroundPane
            onCreatePlayground={props.onCreatePlayground}
            isEmpty={groups.playgrounds.length === 0}
          >
            {groups.playgrounds.map(workspace => renderWorkspace(workspace))}
          </PlaygroundPane>
        )}
        {props.footerSlot}
        <CopyNotice notice={copied} />
        <DropNotice text={dropNotice.text} />
        <div
          className={styles.rightEdge}
          {...edgeDrag({
            onMove: ({ clientX }) => clientX >= MIN_WIDTH && clientX <= MAX_WIDTH && props.setWidth(clientX),
          })}
        />
      </aside>

      {menu && (
        <SidebarMenus
          menu={menu}
          sidebar={props}
          templates={templates}
          onCopy={copy}
          onRename={setRenamingId}
          onNewWorktree={setWorktreeParent}
          onOpenUp={openUp}
          // One that waited for an answer may close when another is open already.
          onClose={() => setMenu(open => (open === menu ? null : open))}
        />
      )}
      {isNamingFolder && (
        <FolderPrompt onCreate={props.onCreateFolder} onClose={() => setIsNamingFolder(false)} />
      )}
      {worktreeParent && (
        <BranchPromptModal
          onSubmit={branchName => {
            openUp(worktreeParent)
            props.onAddWorktreeWorkspace(worktreeParent.id, branchName)
            setWorktreeParent(null)
          }}
          onCancel={() => setWorktreeParent(null)}
        />
      )}
    </>
  )
}

/** The workspaces without the sessions that no list shows, unless they are on screen. */
function useListedWorkspaces({
  workspaces,
  sessionRelations,
  activeSessionId,
  splitLayout,
}: SidebarProps): readonly Workspace[] {
  return useMemo(() => {
    const onScreen = [activeSessionId ?? [], splitLayout?.sessionIds ?? []].flat()
    return withoutThreadSessions(workspaces, unlistedSessionIds(sessionRelations ?? [], workspaces), onScreen)
  }, [workspaces, sessionRelations, activeSessionId, splitLayout])
}

/** The shortcut renames a session in its row, which may have to be unfolded first. */
function useRenameRequests(rename: (sessionId: string) => void): void {
  const take = useEffectEvent((event: Event) =>
    rename((event as CustomEvent<{ sessionId: string }>).detail.sessionId),
  )
  useEffect(() => {
    const listen = (event: Event) => take(event)
    window.addEventListener('rename-session-request', listen)
    return () => window.removeEventListener('rename-session-request', listen)
  }, [])
}

/** Tells of sessions that ended without anybody at this window. */
function usePhoneNotices(show: (text: string) => void): void {
  useEffect(
    () => window.api.onPhoneEndedSession(({ by, name }) => show(`Ended from phone (${by}): ${name}`)),
    [show],
  )
}

/** The scrolling part. It keeps the session on screen in sight, wherever that was chosen. */
function SidebarList({ activeSessionId, children }: { activeSessionId: string | null; children: ReactNode }) {
  const list = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const row = activeSessionId && `[data-session-item="${CSS.escape(activeSessionId)}"]`
    if (row) list.current?.querySelector(row)?.scrollIntoView({ block: 'nearest' })
  }, [activeSessionId])
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: takes keys from the rows' buttons
    <div ref={list} className={styles.list} onKeyDown={stepThroughRows}>
      {children}
    </div>
  )
}

/** The mouse leaves the keyboard in the session, whatever it presses here, unless it chooses another session. */
function keepKeyboard(event: MouseEvent<HTMLElement>): void {
  const { target, button } = event
  const isRenaming = document.activeElement instanceof HTMLInputElement
  const isOnSession =
    target instanceof Element && target.closest('[data-session-item]') && !target.closest('button')
  if (!isRenaming && (button !== 0 || !isOnSession)) event.preventDefault()
}
