import type { SessionLabelChange } from '../../../shared/records/labels'
import { parseSessionWorkRole, SESSION_WORK_ROLES } from '../../../shared/records/session-roles'
import type { SessionRole } from '../../../shared/records/workspaces'
import { Refusal } from '../../refusal'

/** Reads a role from outside; null stands for none. */
export function checkRole(value: unknown): SessionRole | null {
  const role = parseSessionWorkRole(value)
  if (role !== 'invalid') return role
  const message = `role must be one of ${SESSION_WORK_ROLES.join(', ')}, or null to clear it.`
  throw new Refusal('bad_role', message)
}

/** Reads the labels among what was sent; those left out stay as they are. */
export function checkLabels({ role, tags }: Readonly<Record<string, unknown>>): SessionLabelChange {
  const checked = role === undefined ? {} : { role: checkRole(role) }
  if (tags === undefined) return checked
  if (Array.isArray(tags)) return { ...checked, tags }
  throw new Refusal('bad_request', 'tags must be an array of strings.')
}
