import type { Workspace } from '../records/workspaces'
import { type SessionRelation, sessionIndex } from './relations'
import { shortMentionName } from './session-mentions'

/** The sessions that a page knows of, for those who name them in messages. */
export interface SessionCatalog {
  workspaces: readonly Workspace[]
  relations: readonly SessionRelation[]
}

let catalog: SessionCatalog = { workspaces: [], relations: [] }

export function setSessionCatalog(next: SessionCatalog): void {
  catalog = next
}

export const getSessionCatalog = (): SessionCatalog => catalog

/** The name under which the one session that the reference names is mentioned. */
export function mentionNameFor(ref: string): string | null {
  const wanted = ref.toLowerCase()
  const found = [...sessionIndex(catalog.workspaces).values()].filter(({ session }) =>
    session.id.toLowerCase().startsWith(wanted),
  )
  return found.length === 1 ? shortMentionName(found[0]!.session.name) : null
}
