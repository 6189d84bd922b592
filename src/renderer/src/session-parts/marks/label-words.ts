import type { Labelled } from '../../../../shared/records/labels'
import { SESSION_WORK_ROLE_LABELS } from '../../../../shared/records/session-roles'

/** A session's role and tags in words; empty when it has neither. */
export function describeLabels({ role, tags = [] }: Labelled): string {
  return [role && SESSION_WORK_ROLE_LABELS[role], tags.map(tag => `#${tag}`).join(' ')]
    .filter(Boolean)
    .join(' · ')
}

/** The first tag, and how many more there are. */
export function tagsText(tags: readonly string[] = []): string {
  const [first, ...others] = tags
  if (!first) return ''
  return others.length > 0 ? `#${first} +${others.length}` : `#${first}`
}
