import { randomUUID } from 'node:crypto'
import { newSessionFolder } from '../../shared/records/lists'
import type { Workspace } from '../../shared/records/workspaces'

/** A workspace record as all begin: with one session, "Main", in its folder. */
export function newWorkspace(fields: Omit<Workspace, 'id' | 'sessions' | 'createdAt'>): Workspace {
  return {
    id: randomUUID(),
    ...fields,
    sessions: [{ id: randomUUID(), name: 'Main', cwd: newSessionFolder(fields), type: 'regular' }],
    createdAt: Date.now(),
  }
}
