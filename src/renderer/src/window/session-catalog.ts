import { useEffect } from 'react'
import { setSessionCatalog } from '../../../shared/organisation/session-catalog'
import { useWindow } from '../model/model'
import { useSessionRelations } from '../model/pushed/session-relations'

/** Keeps the list of sessions that can be named in messages. It draws nothing. */
export function SessionCatalog(): null {
  const workspaces = useWindow(model => model.workspaces)
  const relations = useSessionRelations()
  useEffect(() => setSessionCatalog({ workspaces, relations }), [workspaces, relations])
  return null
}
