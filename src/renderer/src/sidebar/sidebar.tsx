import { type MouseEvent, type ReactNode, useEffect, useMemo, useRef, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { unlistedSessionIds, withoutThreadSessions } from '../../../shared/organisation/relations'
import { findSession } from '../../../shared/records/lists'
import type { Workspace } from '../../../shared/records/workspaces'
import { useWorkspaceBranches } from '../model/branches'
import { sortedWorkspaces } from '../model/display-order'
import { handleCreateFolder } from '../model/edits/folders'
import { handleAddWorktreeWorkspace } from '../model/edits/workspaces'
import { changeModel, readModel, useWindow } from '../model/model'
import { onScreenSessionIds } from '../model/on-screen'
import { useSessionRelations } from '../model/pushed/session-relations'
import { useTemplates } from '../model/templates'
import { CopyNotice, DropNotice, useCopyWithNotice, useDropNotice } from '../ui/notices/list-notices'
import { stepThroughRows } from '../ui/rows/row'
import { BranchPromptModal } from './dialogs/branch-prompt-modal'
import { FolderPrompt } from './dialogs/folder-prompt'
import { edgeDrag } from './edge-drag'
import { FoldersView } from './folders-view'
import { SidebarMoreMenu } from './menus/more-menu'
import { PlaygroundPane } from './playground-pane'
import { revealWorkspace } from './reveal-workspace'
import { RowBoundary } from './row-boundary'
import styles from './sidebar.module.css'
import { SidebarHeader } from './sidebar-header'
import { SidebarMenus } from './sidebar-menus'
import { editName, forgetSidebarState, useSidebar } from './sidebar-state'
import { useSidebarCollapseAll } from './workspaces/collapse-all'
import { openUp } from './workspaces/folded'
import { groupWorkspaces } from './workspaces/groups'
import { WorkspaceItem } from './workspaces/workspace-item'

const MIN_WIDTH = 50
const MAX_WIDTH = 480

/** The column on the left: every workspace with its sessions. Its rows read the window's model themselves. */
export function Sidebar() {
  const groups = useGroups()
  const width = useWindow(model => model.sidebarWidth)
  const showPlayground = useWindow(model => model.settings.showPlayground ?? true)
  const { anyExpanded, toggleCollapseAll } = useSidebarCollapseAll()
  const templates = useTemplates(false)
  const { notice: copied, copy } = useCopyWithNotice()
  const dropNotice = useDropNotice()
  usePhoneNotices(dropNotice.show)
  useWorkspaceBranches()
  useRenameRequests()
  useEffect(() => forgetSidebarState, [])

  const menu = useSidebar(state => state.menu)
  const [isNamingFolder, setIsNamingFolder] = useState(false)
  const [worktreeParent, setWorktreeParent] = useState<Workspace | null>(null)
  const addWorktree = async (parent: Workspace, branchName: string) => {
    openUp(parent)
    setWorktreeParent(null)
    revealWorkspace(await handleAddWorktreeWorkspace(parent.id, branchName))
  }

  return (
    <>
      <aside
        className={styles.sidebar}
        style={{ width }}
        aria-label="Workspaces"
        onMouseDown={keepKeyboard}
        onContextMenu={event => event.target instanceof HTMLInputElement || event.preventDefault()}
      >
        <SidebarHeader title="Workspaces">
          <SidebarMoreMenu
            anyExpanded={anyExpanded}
            onToggleCollapseAll={toggleCollapseAll}
            onNewFolder={() => setIsNamingFolder(true)}
          />
        </SidebarHeader>
        <SidebarList>
          <FoldersView groups={groups} />
        </SidebarList>
        {showPlayground && (
          <PlaygroundPane isEmpty={groups.playgrounds.length === 0}>
            {groups.playgrounds.map(workspace => (
              <RowBoundary key={workspace.id} of={workspace}>
                <WorkspaceItem workspace={workspace} worktrees={[]} />
              </RowBoundary>
            ))}
          </PlaygroundPane>
        )}
        <CopyNotice notice={copied} />
        <DropNotice text={dropNotice.text} />
        <div
          className={styles.rightEdge}
          {...edgeDrag({
            onMove: ({ clientX }) =>
              clientX >= MIN_WIDTH && clientX <= MAX_WIDTH && changeModel({ sidebarWidth: clientX }),
          })}
        />
      </aside>

      {menu && (
        <SidebarMenus menu={menu} templates={templates} onCopy={copy} onNewWorktree={setWorktreeParent} />
      )}
      {isNamingFolder && (
        <FolderPrompt onCreate={handleCreateFolder} onClose={() => setIsNamingFolder(false)} />
      )}
      {worktreeParent && (
        <BranchPromptModal
          onSubmit={branchName => addWorktree(worktreeParent, branchName)}
          onCancel={() => setWorktreeParent(null)}
        />
      )}
    </>
  )
}

/** The workspaces as they are listed, without the sessions that no list shows unless they are on screen. */
function useGroups() {
  const workspaces = useWindow(sortedWorkspaces)
  const folders = useWindow(model => model.folders)
  const onScreen = useWindow(useShallow(onScreenSessionIds))
  const showWorktrees = useWindow(model => model.settings.showWorktrees ?? true)
  const relations = useSessionRelations()
  return useMemo(() => {
    const listed = withoutThreadSessions(workspaces, unlistedSessionIds(relations, workspaces), onScreen)
    return groupWorkspaces(listed, folders, showWorktrees)
  }, [workspaces, relations, folders, onScreen, showWorktrees])
}

/** The shortcut renames a session in its row, which may have to be unfolded first. */
function useRenameRequests(): void {
  useEffect(() => {
    const rename = (event: Event) => {
      const { sessionId } = (event as CustomEvent<{ sessionId: string }>).detail
      const entry = findSession(readModel().workspaces, sessionId)
      if (!entry) return
      openUp(entry.workspace)
      editName(sessionId)
    }
    window.addEventListener('rename-session-request', rename)
    return () => window.removeEventListener('rename-session-request', rename)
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
function SidebarList({ children }: { children: ReactNode }) {
  const activeSessionId = useWindow(model => model.activeSessionId)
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
