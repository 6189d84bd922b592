import { trimName } from '../text/clean-line'

export const MAX_TAGS_PER_SESSION = 10
const MAX_TAG_CHARACTERS = 40

/** Cuts typed text into tags. A comma always ends a tag, so no tag holds one. */
export function splitTagInput(text: string): string[] {
  return text.split(',').map(cleanTag).filter(Boolean)
}

/**
 * The list of tags to store: single blanks, no tag twice in whatever letter case, and never more than a session
 * may have. Takes whatever a caller from outside sends as a list.
 */
export function normalizeTags(tags: readonly unknown[]): string[] {
  const byLowerCase = new Map<string, string>()
  for (const tag of tags.flatMap(tag => (typeof tag === 'string' ? splitTagInput(tag) : []))) {
    if (!byLowerCase.has(tag.toLowerCase())) byLowerCase.set(tag.toLowerCase(), tag)
  }
  return [...byLowerCase.values()].slice(0, MAX_TAGS_PER_SESSION)
}

function cleanTag(text: string): string {
  const singleBlanks = trimName(text).replace(/\s+/g, ' ')
  return [...singleBlanks].slice(0, MAX_TAG_CHARACTERS).join('').trimEnd()
}

/** Every tag of the sessions once, in whatever letter case; those of most sessions first. */
export function tagsInUse(sessions: readonly { tags?: readonly string[] }[]): string[] {
  const uses = new Map<string, { tag: string; count: number }>()
  for (const tag of sessions.flatMap(session => session.tags ?? [])) {
    const use = uses.get(tag.toLowerCase())
    if (use) use.count++
    else uses.set(tag.toLowerCase(), { tag, count: 1 })
  }
  return [...uses.values()].sort((a, b) => b.count - a.count).map(({ tag }) => tag)
}
