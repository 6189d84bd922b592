import type { MemoEdit } from '../../../../shared/memo'
import { pinnedSession, renamed, sessionWithMemo } from '../../../../shared/records/changes'
import { applySessionLabels, type SessionLabelChange } from '../../../../shared/records/labels'
import { findSession, findWorkspace, withNewSession, withSession } from '../../../../shared/records/lists'
import type { CustomTemplate, TerminalSession } from '../../../../shared/records/workspaces'
import { showToast } from '../../ui/notices/toast'
import { changeModel, readModel } from '../model'
import { onScreenSessionIds, viewedSessionId } from '../on-screen'
import { chooseSession, handleSelect } from '../select-session'
import { focusSessionInput } from '../session-view/input-focus'
import { keepPageDuring } from '../tabs/page-tabs'

/**
 * Adds a session and shows it: in the active pane of a split, and behind the page in front if that is to stay. Null when the main
 * process refuses; telling the person is the caller's part.
 */
export async function handleAddSession(
  workspaceId: string,
  type = 'regular',
  branchName?: string,
  initialCommand?: string,
  sessionName?: string,
  templateId?: string,
  remote?: unknown,
  keepPage = false,
): Promise<TerminalSession | null> {
  const answer = await window.api.addSession(
    workspaceId,
    type,
    branchName,
    initialCommand,
    sessionName,
    templateId,
    remote,
  )
  if (!answer?.success) return null
  const session = answer.data
  changeModel(({ workspaces }) => ({ workspaces: withNewSession(workspaces, workspaceId, session) }))
  const showBehindPage = () => changeModel({ activeWorkspaceId: workspaceId, activeSessionId: session.id })
  if (keepPage) keepPageDuring(showBehindPage)
  else handleSelect({ id: workspaceId }, session)
  // A terminal that is shown from its beginning doesn't ask for the keyboard.
  if (!keepPage && viewedSessionId(readModel()) === session.id) focusSessionInput(session.id)
  if (!keepPage && !onScreenSessionIds(readModel()).includes(session.id)) offerToShow(workspaceId, session)
  return session
}

/** Opens a terminal, perhaps with a template's command. A notice says when there is none. */
export async function openTerminal(
  workspaceId: string,
  { id, name, command }: Partial<CustomTemplate> = {},
): Promise<TerminalSession | null> {
  const session = await handleAddSession(workspaceId, 'regular', undefined, command, name, id)
  if (session) return session
  const place = findWorkspace(readModel().workspaces, workspaceId)?.name ?? 'this workspace'
  showToast({ tone: 'failed', text: `No terminal could be opened in ${place}.` })
  return null
}

/** A pane with something unsaved in it may stay, and without a word the person would type on into it. */
function offerToShow(workspaceId: string, { id, name }: TerminalSession): void {
  showToast({
    tone: 'done',
    text: `“${name}” is open behind the split view.`,
    action: { label: 'Show Session', onPress: () => chooseSession(workspaceId, id) },
  })
}

/** Answers whether the session has the new name. */
export async function handleRenameSession(
  workspaceId: string,
  sessionId: string,
  name: string,
): Promise<boolean> {
  const isRenamed = await window.api.renameSession(workspaceId, sessionId, name)
  if (isRenamed) changeSession(sessionId, session => renamed(session, name))
  return isRenamed
}

export async function renameSessionById(sessionId: string, name: string): Promise<boolean> {
  const entry = findSession(readModel().workspaces, sessionId)
  return entry ? handleRenameSession(entry.workspace.id, sessionId, name) : false
}

export async function handleToggleSessionPin(workspaceId: string, sessionId: string): Promise<void> {
  const isPinned = await window.api.togglePinSession(workspaceId, sessionId)
  changeSession(sessionId, session => pinnedSession(session, isPinned))
}

/** Answers false when the labels were refused. */
export async function handleSetSessionLabels(
  sessionId: string,
  change: SessionLabelChange,
): Promise<boolean> {
  const labels = await window.api.setSessionLabels(sessionId, change)
  if (!labels) return false
  changeSession(sessionId, session => {
    const labelled = { ...session }
    applySessionLabels(labelled, labels)
    return labelled
  })
  return true
}

/** What others have written meanwhile is in the model afterwards, too. */
export async function handleUpdateSessionMemo(
  workspaceId: string,
  sessionId: string,
  { base, mine }: MemoEdit,
): Promise<void> {
  const [first = '', ...others] = mine
  const stored = await window.api.updateSessionMemo(workspaceId, sessionId, first, others, [...base])
  if (!stored) return
  const [memo = '', ...morePages] = stored === true ? mine : stored
  changeSession(sessionId, session => sessionWithMemo(session, memo, morePages))
}

export function handleClearSession(sessionId: string): void {
  window.api.clearTerminal(sessionId)
}

function changeSession(sessionId: string, change: (session: TerminalSession) => TerminalSession): void {
  changeModel(({ workspaces }) => ({ workspaces: withSession(workspaces, sessionId, change) }))
}
