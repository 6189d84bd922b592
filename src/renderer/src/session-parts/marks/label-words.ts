import {
  LABEL_NAMES,
  type Labelled,
  type LabelName,
  labelsOf,
  type SessionLabels,
} from '../../../../shared/records/labels'
import { SESSION_WORK_ROLE_LABELS } from '../../../../shared/records/session-roles'

/** Empty where a session has none. */
const WORDS: { readonly [Name in LabelName]: (value: SessionLabels[Name]) => string } = {
  role: role => (role ? SESSION_WORK_ROLE_LABELS[role] : ''),
  tags: tags => tags.map(tag => `#${tag}`).join(' '),
}

/** A session's labels in words; empty when it has none. */
export function describeLabels(session: Labelled): string {
  const labels = labelsOf(session)
  const words = <Name extends LabelName>(name: Name) => WORDS[name](labels[name])
  return LABEL_NAMES.map(words).filter(Boolean).join(' · ')
}

/** The first tag, and how many more there are. */
export function tagsText(tags: readonly string[] = []): string {
  const [first, ...others] = tags
  if (!first) return ''
  return others.length > 0 ? `#${first} +${others.length}` : `#${first}`
}
