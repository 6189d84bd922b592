import { useMemo } from 'react'
import { create } from 'zustand'
import { findSession } from '../../../../shared/records/lists'
import { tagsInUse } from '../../../../shared/records/tags'
import { handleSetSessionLabels } from '../../model/edits/sessions'
import { useWindow } from '../../model/model'
import { SessionLabelsDialog } from './labels-dialog'

const useRequested = create<{ sessionId: string | null }>(() => ({ sessionId: null }))

/** Opens the dialog for a session's role and tags, from wherever in the window. */
export const requestEditSessionLabels = (sessionId: string) => useRequested.setState({ sessionId })

const close = () => useRequested.setState({ sessionId: null })

/** Shows that dialog. The window has one of these, also while the sidebar is closed. */
export function SessionLabelsHost() {
  const sessionId = useRequested(state => state.sessionId)
  const workspaces = useWindow(model => model.workspaces)
  const knownTags = useMemo(
    () => (sessionId === null ? [] : tagsInUse(workspaces.flatMap(({ sessions }) => sessions))),
    [sessionId, workspaces],
  )
  const session = findSession(workspaces, sessionId)?.session
  if (!session) return null
  return (
    <SessionLabelsDialog
      key={session.id}
      sessionName={session.name}
      role={session.role ?? null}
      tags={session.tags ?? []}
      knownTags={knownTags}
      onSave={async (role, tags) => {
        const isSaved = await handleSetSessionLabels(session.id, { role, tags })
        if (isSaved) close()
        return isSaved
      }}
      onCancel={close}
    />
  )
}
