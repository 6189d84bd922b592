/*
 * Turns what the main process pushes into changes of the window's model. Each exported function
 * takes its notice apart and answers a function which looks at the model only when it runs, so one
 * change can be applied to whichever model is current then. Lists are edited through the shared
 * helpers; what goes away passes through ./records, which also clears the statuses and the active
 * session that hang on it.
 */
import type { CliSessionNotice } from '../../../shared/agent-links'
import type { ControlApiSessionEvent } from '../../../shared/control-api/session-event'
import { findWorkspace, withNewSession, withRecord, withSession } from '../../../shared/records/lists'
import type { RemoteConversationNotice } from '../../../shared/remote/connection'
import type { WindowModel } from './model'
import { withoutSessions, withoutWorkspace } from './records'

/**
 * What a pushed event makes of the model. Applying a change twice gives the same model, because those that arrive
 * during the first load are applied again after it.
 */
export type ModelChange = (model: WindowModel) => Partial<WindowModel>

export function sessionEventChange(event: ControlApiSessionEvent): ModelChange {
  switch (event.type) {
    case 'opened':
      return model => openedSession(model, event)
    case 'updated':
      // The whole record, so that a field which it lacks disappears here too.
      return ({ workspaces }) => ({
        workspaces: withSession(workspaces, event.sessionId, session => event.session ?? session),
      })
    case 'closed':
      return model => withoutSessions(model, new Set([event.sessionId]))
    // The callback ignores the old record, so nothing of it is merged into the event's workspace.
    case 'workspaceMoved':
      return ({ workspaces }) => ({
        workspaces: withRecord(workspaces, event.workspaceId, () => event.workspace),
      })
    case 'workspaceRemoved':
      return model => withoutWorkspace(model, event.workspaceId)
    // Focus alters no record, so its patch is empty.
    case 'focus':
      return () => ({})
  }
}

function openedSession(
  { workspaces, folders }: WindowModel,
  { workspaceId, session, workspace, folder }: ControlApiSessionEvent & { type: 'opened' },
): Partial<WindowModel> {
  // Without a session nothing is taken over, not even a folder that came along.
  if (!session) return {}
  // A known workspace gains the session. An unknown one is appended as the event carries it, with
  // no separate step for the session; if the event carries none, the list stays as it is.
  const isKnown = findWorkspace(workspaces, workspaceId) !== undefined
  const isNewFolder = folder && folders.every(({ id }) => id !== folder.id)
  return {
    folders: isNewFolder ? [...folders, folder] : folders,
    workspaces: isKnown
      ? withNewSession(workspaces, workspaceId, session)
      : workspace
        ? [...workspaces, workspace]
        : workspaces,
  }
}

/** A session's agent conversation was found. */
export function conversationLinkChange(link: CliSessionNotice): ModelChange {
  // Only these three fields are copied, so anything else in the notice stays out of the session
  // record.
  const { sessionId, cliToolName, cliSessionId, cliCommand } = link
  return ({ workspaces }) => ({
    workspaces: withSession(workspaces, sessionId, session => ({
      ...session,
      cliToolName,
      cliSessionId,
      cliCommand,
    })),
  })
}

/**
 * Replaces the conversation inside the session's remote part and keeps the rest of that part. A
 * session without one is handed back unchanged.
 */
export function remoteConversationChange(notice: RemoteConversationNotice): ModelChange {
  return ({ workspaces }) => ({
    workspaces: withSession(workspaces, notice.sessionId, session =>
      session.remote
        ? { ...session, remote: { ...session.remote, conversation: notice.conversation } }
        : session,
    ),
  })
}
