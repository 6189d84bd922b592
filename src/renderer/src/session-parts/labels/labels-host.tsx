import { useMemo } from 'react'
import { create } from 'zustand'
import { labelChange, labelsOf, type SessionLabels } from '../../../../shared/records/labels'
import { findSession } from '../../../../shared/records/lists'
import { tagsInUse } from '../../../../shared/records/tags'
import { handleSetSessionLabels } from '../../model/edits/sessions'
import { readModel, useWindow } from '../../model/model'
import { SessionLabelsDialog } from './labels-dialog'

interface Request {
  sessionId: string
  /** What its labels were when the dialog opened. */
  labels: SessionLabels
}

const useRequested = create<{ request: Request | null }>(() => ({ request: null }))

/** Opens the dialog for a session's role and tags, from wherever in the window. */
export function requestEditSessionLabels(sessionId: string): void {
  const session = findSession(readModel().workspaces, sessionId)?.session
  if (session) useRequested.setState({ request: { sessionId, labels: labelsOf(session) } })
}

const close = () => useRequested.setState({ request: null })

/** Shows that dialog. The window has one of these, also while the sidebar is closed. */
export function SessionLabelsHost() {
  const request = useRequested(state => state.request)
  const workspaces = useWindow(model => model.workspaces)
  const knownTags = useMemo(
    () => (request === null ? [] : tagsInUse(workspaces.flatMap(({ sessions }) => sessions))),
    [request, workspaces],
  )
  const session = request && findSession(workspaces, request.sessionId)?.session
  if (!session) return null
  const save = async (edited: SessionLabels) => {
    const change = labelChange(request.labels, edited, labelsOf(session))
    const isSaved = await handleSetSessionLabels(session.id, change)
    if (isSaved) close()
    return isSaved
  }
  return (
    <SessionLabelsDialog
      key={session.id}
      sessionName={session.name}
      labels={request.labels}
      knownTags={knownTags}
      onSave={save}
      onCancel={close}
    />
  )
}
