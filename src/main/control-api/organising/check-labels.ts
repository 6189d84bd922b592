import {
  eachLabel,
  type LabelName,
  readLabel,
  type SessionLabelChange,
  type SessionLabels,
} from '../../../shared/records/labels'
import { SESSION_WORK_ROLES } from '../../../shared/records/session-roles'
import { Refusal } from '../../refusal'

/** What is said to who sends something else. */
const REFUSALS: Readonly<Record<LabelName, readonly [code: string, message: string]>> = {
  role: ['bad_role', `role must be one of ${SESSION_WORK_ROLES.join(', ')}, or null to clear it.`],
  tags: ['bad_request', 'tags must be an array of strings.'],
}

/** Reads a label from outside. */
export function checkLabel<Name extends LabelName>(name: Name, value: unknown): SessionLabels[Name] {
  const label = readLabel(name, value)
  if (label !== undefined) return label
  const [code, message] = REFUSALS[name]
  throw new Refusal(code, message)
}

/** Reads the labels among what was sent; those left out stay as they are. */
export const checkLabels = (fields: Readonly<Record<string, unknown>>) =>
  eachLabel(name =>
    fields[name] === undefined ? undefined : checkLabel(name, fields[name]),
  ) as SessionLabelChange
