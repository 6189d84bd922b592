/*
 * Chooses which hints to offer for a platform, path and picked element, and in what order. Hints
 * that do not fit are filtered out first; the rest are scored by path and element, grouped by
 * score, and joined from the highest score down. Within a group the path decides who begins, so
 * the same page gives the same order each time. Nothing is kept between calls.
 */
import { COMPONENTS, type ElementDescription } from '../picking/describe-element'
import type { ElementRule, Hint } from './catalog'

interface RankInput {
  platform: Hint['platforms'][number]
  /** Null where the host has none: then no hint fits that asks for one. */
  path: string | null
  /**
   * Null when nothing is picked, which leaves out hints of scope 'element' and gives no points for
   * elements.
   */
  element: ElementDescription | null
}

const HINT_LABEL_MAX_CHARS = 12
const HINT_DRAFT_MAX_CHARS = 200
/**
 * A pattern with a fitting element makes 55 and beats an exact path alone with 40.
 */
const SCORE_PATH_EXACT = 40
const SCORE_PATH_PATTERN = 25
const SCORE_ELEMENT = 30

/** What fits best comes first. Among equals, each page begins with another one. */
export function rankHints(hints: readonly Hint[], input: RankInput, limit: number): Hint[] {
  const groups = new Map<number, Hint[]>()
  for (const hint of hints.filter(hint => passesHardFilter(hint, input))) {
    const score = scoreHint(hint, input)
    // Hints are added in the order of the catalogue, which the groups therefore keep.
    groups.set(score, [...(groups.get(score) ?? []), hint])
  }
  return [...groups]
    .sort(([one], [other]) => other - one)
    .flatMap(([, group]) => rotateGroup(group, input.path))
    .slice(0, Math.max(0, limit))
}

/**
 * With an element, scope 'screen' is ruled out; without one, 'element' is. 'both' passes either
 * way. The element rule is not asked here, as it only affects the score.
 */
function passesHardFilter(hint: Hint, { platform, path, element }: RankInput): boolean {
  return (
    hint.active &&
    hint.platforms.includes(platform) &&
    hint.scope !== (element ? 'screen' : 'element') &&
    (hint.paths.length === 0 || (path !== null && hint.paths.some(pattern => matchPath(pattern, path)))) &&
    lengthOf(hint.label) <= HINT_LABEL_MAX_CHARS &&
    lengthOf(hint.draft) <= HINT_DRAFT_MAX_CHARS
  )
}

/**
 * Composes the text and counts code points: a Korean syllable stored as three letters counts as
 * one, and so does an emoji made of two UTF-16 units.
 */
const lengthOf = (text: string) => [...text.normalize('NFC')].length

function scoreHint({ paths, element: rule }: Hint, { path, element }: RankInput): number {
  // Only the best match counts, so several fitting paths do not add up.
  const matches = path === null ? [] : paths.map(pattern => matchPath(pattern, path))
  const pathScore = matches.includes('exact')
    ? SCORE_PATH_EXACT
    : matches.includes('pattern')
      ? SCORE_PATH_PATTERN
      : 0
  return pathScore + (element && matchElement(rule, element) ? SCORE_ELEMENT : 0)
}

/** "*" stands for one part of the path, "**" for any number of them. */
export function matchPath(pattern: string, path: string): 'exact' | 'pattern' | null {
  // Null when a text does not begin with "/" or has an empty part, so "/a//b" does not even match
  // itself.
  const parts = splitSegments(pattern)
  const segments = splitSegments(path)
  if (!parts || !segments || !matchesFrom(parts, segments)) return null
  return parts.some(part => part === '*' || part === '**') ? 'pattern' : 'exact'
}

function splitSegments(text: string): string[] | null {
  if (!text.startsWith('/')) return null
  // Only one slash at the end is dropped. "/" is handled apart because splitting an empty text
  // gives one empty part instead of none.
  const inside = text.slice(1).replace(/\/$/, '')
  const segments = text === '/' ? [] : inside.split('/')
  return segments.includes('') ? null : segments
}

/** A pattern may hold many "**", so each pair of places is looked at once. */
function matchesFrom(parts: readonly string[], segments: readonly string[]): boolean {
  // Whether the parts so far match the first so many segments.
  let reached = segments.map(() => false)
  // Index 0 stands for no segments at all, which no parts match. The list is thus one longer than
  // the segments.
  reached = [true, ...reached]
  for (const part of parts) {
    const next = reached.map(() => false)
    for (const index of next.keys()) {
      if (part === '**') next[index] = reached[index]! || (next[index - 1] ?? false)
      else if (index > 0) next[index] = reached[index - 1]! && (part === '*' || part === segments[index - 1])
    }
    reached = next
  }
  return reached.at(-1)!
}

/** Without a rule, any element fits. */
export function matchElement(rule: ElementRule | null, element: ElementDescription): boolean {
  const { tags = [], roles = [], classIncludes = [], componentIncludes = [], testIds = [] } = rule ?? {}
  // A rule whose lists are all empty counts as none.
  if ([tags, roles, classIncludes, componentIncludes, testIds].every(axis => axis.length === 0)) return true
  const { tag, className, attributes } = element
  const { role, type, [COMPONENTS]: components, 'data-testid': testId } = attributes
  const isOneOf = (axis: readonly string[], value: string | undefined) =>
    value !== undefined && axis.some(entry => entry.toLowerCase() === value.toLowerCase())
  // One list that fits is enough. Roles are also compared with the `type` attribute. Case is
  // ignored for tags, roles and classes, but counts for components and test ids.
  return (
    isOneOf(tags, tag) ||
    isOneOf(roles, role) ||
    isOneOf(roles, type) ||
    classIncludes.some(entry => className?.toLowerCase().includes(entry.toLowerCase())) ||
    componentIncludes.some(entry => components?.includes(entry)) ||
    testIds.some(entry => entry === testId)
  )
}

function rotateGroup(group: readonly Hint[], path: string | null): Hint[] {
  // A group holds at least one hint, so this never divides by zero. Offset 2 turns a, b, c into c,
  // a, b.
  const offset = path === null ? 0 : fnv1a32(path) % group.length
  return [...group.slice(offset), ...group.slice(0, offset)]
}

function fnv1a32(text: string): number {
  let hash = 2166136261
  for (let index = 0; index < text.length; index++) {
    // Math.imul keeps the low 32 bits exact, where a plain product would lose them to rounding.
    hash = Math.imul(hash ^ text.charCodeAt(index), 16777619)
  }
  // Makes the result unsigned; a negative one would give a negative offset.
  return hash >>> 0
}
