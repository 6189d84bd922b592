import type { SessionRole } from './workspaces'

/** The roles in the order in which they are shown. */
export const SESSION_WORK_ROLES: readonly SessionRole[] = ['lead', 'work', 'talk', 'watch']

export const SESSION_WORK_ROLE_LABELS: Readonly<Record<SessionRole, string>> = {
  lead: 'Lead',
  work: 'Work',
  talk: 'Talk',
  watch: 'Watch',
}

export const SESSION_WORK_ROLE_HINTS: Readonly<Record<SessionRole, string>> = {
  lead: 'Hands out work',
  work: 'Does one piece of work',
  talk: 'You talk here',
  watch: 'Watches other sessions',
}

export function isSessionWorkRole(value: unknown): value is SessionRole {
  return (SESSION_WORK_ROLES as readonly unknown[]).includes(value)
}

/** Reads a role from outside input; null stands for no role. */
export function parseSessionWorkRole(value: unknown): SessionRole | null | 'invalid' {
  return value === null || isSessionWorkRole(value) ? value : 'invalid'
}
