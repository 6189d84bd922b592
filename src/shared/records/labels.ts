import type { SessionRole } from './workspaces'

/** Fields left out stay as they are; a role of null clears it. */
export interface SessionLabelChange {
  role?: SessionRole | null
  tags?: string[]
}

export interface SessionLabels {
  role: SessionRole | null
  tags: string[]
}
