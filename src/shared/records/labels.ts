import { normalizeTags } from './tags'
import type { SessionRole, TerminalSession } from './workspaces'

export type Labelled = Pick<TerminalSession, 'role' | 'tags'>

/** Fields left out stay as they are; a role of null clears it. */
export interface SessionLabelChange {
  role?: SessionRole | null
  tags?: string[]
}

export interface SessionLabels {
  role: SessionRole | null
  tags: string[]
}

export function labelsOf({ role, tags }: Labelled): SessionLabels {
  return { role: role ?? null, tags: tags ?? [] }
}

/** What was changed from `before` on. Of what others have set meanwhile, which is `now`, everything else stays. */
export function labelChange(
  before: SessionLabels,
  edited: SessionLabels,
  now: SessionLabels,
): SessionLabelChange {
  const added = edited.tags.filter(tag => !before.tags.includes(tag))
  const removed = before.tags.filter(tag => !edited.tags.includes(tag))
  return {
    ...(edited.role !== before.role && { role: edited.role }),
    ...(added.length + removed.length > 0 && {
      tags: [...now.tags.filter(tag => !removed.includes(tag)), ...added],
    }),
  }
}

/** Changes the session's role and tags in place; answers whether anything is different now. */
export function applySessionLabels(session: Labelled, change: SessionLabelChange): boolean {
  let changed = false
  if (change.role !== undefined && change.role !== (session.role ?? null)) {
    if (change.role === null) delete session.role
    else session.role = change.role
    changed = true
  }
  if (change.tags) {
    const tags = normalizeTags(change.tags)
    const before = session.tags ?? []
    if (tags.length !== before.length || tags.some((tag, index) => tag !== before[index])) {
      if (tags.length === 0) delete session.tags
      else session.tags = tags
      changed = true
    }
  }
  return changed
}

/** Whether the session is for that and about that, as far as either is asked for. */
export function matchesSessionLabels(
  session: Labelled,
  { role, tag }: { role: SessionRole | null; tag: string | null },
): boolean {
  const wanted = tag?.toLowerCase()
  return (
    (role === null || session.role === role) &&
    (wanted === undefined || (session.tags ?? []).some(other => other.toLowerCase() === wanted))
  )
}
