import { parseSessionWorkRole } from './session-roles'
import { normalizeTags } from './tags'
import type { SessionRole, TerminalSession } from './workspaces'

/**
 * What people and agents can write on a session. For each that is added here, the type checker asks for its rules, for what the
 * Control API and its tools say of it, for its words and for its field in the dialog.
 */
export interface SessionLabels {
  role: SessionRole | null
  tags: string[]
}

export type LabelName = keyof SessionLabels
export type Labelled = Pick<TerminalSession, LabelName>
/** Fields left out stay as they are. */
export type SessionLabelChange = Partial<SessionLabels>

interface LabelRules<Value> {
  /** What a session has on which nobody wrote. It isn't stored. */
  none: Value
  /** What is stored of a value from outside; undefined when it can't be used. */
  read(value: unknown): Value | undefined
  /** Keeps what others have set since the dialog opened. Without this, what was edited takes its place. */
  merge?(before: Value, edited: Value, now: Value): Value
}

const LABELS: { readonly [Name in LabelName]: LabelRules<SessionLabels[Name]> } = {
  role: {
    none: null,
    read: value => {
      const role = parseSessionWorkRole(value)
      return role === 'invalid' ? undefined : role
    },
  },
  tags: {
    none: [],
    read: value => (Array.isArray(value) ? normalizeTags(value) : undefined),
    merge: (before, edited, now) => [
      ...now.filter(tag => edited.includes(tag) || !before.includes(tag)),
      ...edited.filter(tag => !before.includes(tag)),
    ],
  },
}

export const LABEL_NAMES = Object.keys(LABELS) as readonly LabelName[]

export const readLabel = <Name extends LabelName>(
  name: Name,
  value: unknown,
): SessionLabels[Name] | undefined => LABELS[name].read(value)

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

/** An object with what `answer` tells for each label, save undefined. */
export const eachLabel = <Value>(answer: (name: LabelName) => Value | undefined) =>
  Object.fromEntries(
    LABEL_NAMES.map(name => [name, answer(name)]).filter(([, value]) => value !== undefined),
  ) as { [Name in LabelName]?: Value }

export const labelsOf = (session: Labelled): SessionLabels =>
  eachLabel(name => session[name] ?? LABELS[name].none) as SessionLabels

/** What was changed from `before` on. Of what others have set meanwhile, which is `now`, everything else stays. */
export function labelChange(
  before: SessionLabels,
  edited: SessionLabels,
  now: SessionLabels,
): SessionLabelChange {
  const changed = <Name extends LabelName>(name: Name) => {
    if (isSame(before[name], edited[name])) return undefined
    const rules = LABELS[name]
    const merged = rules.merge?.(before[name], edited[name], now[name]) ?? edited[name]
    return isSame(merged, now[name]) ? undefined : merged
  }
  return eachLabel(changed) as SessionLabelChange
}

/** Changes the session's labels in place; answers whether anything is different now. */
export function applySessionLabels(session: Labelled, change: SessionLabelChange): boolean {
  const before = labelsOf(session)
  const stored: { [Name in LabelName]?: unknown } = session
  for (const name of LABEL_NAMES) {
    const value = readLabel(name, change[name])
    if (value === undefined || isSame(value, before[name])) continue
    if (isSame(value, LABELS[name].none)) delete stored[name]
    else stored[name] = value
  }
  return !isSame(labelsOf(session), before)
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
