/** A suggestion: a short label, and the sentence that it puts into the comment. */
export interface Hint {
  id: string
  label: string
  draft: string
  /** Whether it is offered with a picked element, without one, or both. */
  scope: 'screen' | 'element' | 'both'
  /**
   * At least one, and only these names: one unknown name drops the whole hint.
   */
  platforms: readonly ('web' | 'app')[]
  /** Where it is offered; empty for everywhere. */
  paths: readonly string[]
  /**
   * Null when no rule was given; the hint then fits any element.
   */
  element: ElementRule | null
  /**
   * Only an explicit false turns a hint off; a missing value counts as true.
   */
  active: boolean
}

/** Any one that fits is enough. */
export interface ElementRule {
  /**
   * Tags and roles are compared whole, the two `Includes` lists as parts of a text.
   */
  tags?: readonly string[]
  roles?: readonly string[]
  classIncludes?: readonly string[]
  componentIncludes?: readonly string[]
  testIds?: readonly string[]
}

export interface HintCatalog {
  /**
   * Null if the service sent no whole number.
   */
  version: number | null
  /** How many to show at once. */
  maxDisplay: number
  hints: readonly Hint[]
}

const HINT_DISPLAY_MIN = 3
const HINT_DISPLAY_MAX = 6
export const HINT_DISPLAY_DEFAULT = 4
const HINT_MAX_ITEMS = 300
const SCOPES = ['screen', 'element', 'both']
const PLATFORMS = ['web', 'app']
const AXES = ['tags', 'roles', 'classIncludes', 'componentIncludes', 'testIds'] as const

type Fields = Record<string, unknown>

/**
 * Arrays are objects too, so they are ruled out by name.
 */
const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
const isFilled = (value: unknown): value is string => typeof value === 'string' && value !== ''
const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter(item => typeof item === 'string') : []

/** Reads what the service answered. Null for anything else than a catalogue. */
export function parseHintCatalog(raw: unknown): HintCatalog | null {
  if (!isRecord(raw) || raw['ok'] !== true || !Array.isArray(raw['hints'])) return null
  const { version, maxDisplay, hints } = raw as Fields & { hints: unknown[] }
  // Outside of 3 to 6, or with a fraction, the default is taken instead of the nearest bound: 7
  // and 4.5 both give 4.
  const isCount =
    Number.isInteger(maxDisplay) &&
    (maxDisplay as number) >= HINT_DISPLAY_MIN &&
    (maxDisplay as number) <= HINT_DISPLAY_MAX
  // One malformed hint is left out without losing the others. The cut to 300 comes after that, so
  // dropped hints take up no room.
  return {
    version: Number.isInteger(version) ? (version as number) : null,
    maxDisplay: isCount ? (maxDisplay as number) : HINT_DISPLAY_DEFAULT,
    hints: hints.flatMap(item => parseHintItem(item) ?? []).slice(0, HINT_MAX_ITEMS),
  }
}

function parseHintItem(item: unknown): Hint | null {
  if (!isRecord(item)) return null
  const { id, label, draft, scope, platforms, paths, active } = item
  if (!isFilled(id) || !isFilled(label) || !isFilled(draft) || !SCOPES.includes(scope as string)) return null
  // `every` is true for an empty list, hence the check of the length.
  const fitsPlatforms =
    Array.isArray(platforms) && platforms.length > 0 && platforms.every(name => PLATFORMS.includes(name))
  if (!fitsPlatforms) return null
  const element = parseElementRule(item['element'])
  // A broken rule drops the hint, since without its rule it would fit every element.
  if (element === 'malformed') return null
  return {
    id,
    label,
    draft,
    scope: scope as Hint['scope'],
    platforms,
    paths: textsOf(paths),
    element,
    active: active !== false,
  }
}

/**
 * Null means no rule, and 'malformed' a rule that cannot be read. Anything but a plain object,
 * such as [], counts as no rule.
 */
function parseElementRule(value: unknown): ElementRule | null | 'malformed' {
  if (!isRecord(value)) return null
  // Lists that are missing are skipped, while one that is present must be an array: { tags:
  // 'button' } is malformed.
  const axes = AXES.filter(axis => value[axis] !== undefined)
  if (!axes.every(axis => Array.isArray(value[axis]))) return 'malformed'
  return Object.fromEntries(axes.map(axis => [axis, textsOf(value[axis])]))
}
