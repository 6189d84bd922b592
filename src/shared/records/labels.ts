import { normalizeTags } from './tags'
import type { SessionRole, TerminalSession } from './workspaces'

/** Fields left out stay as they are; a role of null clears it. */
export interface SessionLabelChange {
  role?: SessionRole | null
  tags?: string[]
}

export interface SessionLabels {
  role: SessionRole | null
  tags: string[]
}

/** The session with its labels changed; the same object when they are as they were. */
export function labelledSession<Session extends Labelled>(
  session: Session,
  change: SessionLabelChange,
): Session {
  const { role: oldRole, tags: oldTags = [], ...others } = session
  const role = change.role === undefined ? oldRole : (change.role ?? undefined)
  const tags = change.tags ? normalizeTags(change.tags) : oldTags
  const isSame =
    role === oldRole && tags.length === oldTags.length && tags.every((tag, index) => tag === oldTags[index])
  if (isSame) return session
  return { ...others, ...(role && { role }), ...(tags.length > 0 && { tags }) } as Session
}

type Labelled = Pick<TerminalSession, 'role' | 'tags'>
