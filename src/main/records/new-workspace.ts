import { randomUUID } from 'node:crypto'
import type { Workspace } from '../../shared/records/workspaces'

/** A workspace record as all begin: with one session, "Main", in its folder. */
export function newWorkspace(fields: Omit<Workspace, 'id' | 'sessions' | 'createdAt'>): Workspace {
  return {
    id: randomUUID(),
    ...fields,
    sessions: [{ id: randomUUID(), name: 'Main', cwd: fields.path, type: 'regular' }],
    createdAt: Date.now(),
  }
}
