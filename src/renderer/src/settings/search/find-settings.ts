import { SHORTCUT_ACTIONS, SHORTCUT_GROUP_NAMES, SHORTCUT_LABELS } from '../../shortcuts/bindings'
import type { Category } from '../categories'

interface FoundSettings {
  category: Category
  titles: string[]
}

/** The pages with what matches on them; none at all while the query has no words. */
export function findSettings(query: string, categories: readonly Category[]): FoundSettings[] {
  return categories
    .map(category => ({
      category,
      titles: Object.entries(category.rows)
        .filter(([title, words]) => matches(query, `${title} ${words} ${category.label}`))
        .map(([title]) => title),
    }))
    .filter(({ titles }) => titles.length > 0)
}

export const findShortcuts = (query: string) =>
  SHORTCUT_ACTIONS.filter(action => {
    const { label, description, group } = SHORTCUT_LABELS[action]
    const words = `${label} ${description} ${SHORTCUT_GROUP_NAMES[group]} shortcut shortcuts key keys keyboard`
    return matches(query, words)
  })

export const wordsOf = (text: string) =>
  text
    .toLowerCase()
    .split(/[^\p{L}\p{N}]+/u)
    .filter(Boolean)

/** Each word of the query begins one of the text. */
function matches(query: string, text: string): boolean {
  const asked = wordsOf(query)
  const words = wordsOf(text)
  return asked.length > 0 && asked.every(beginning => words.some(word => word.startsWith(beginning)))
}
