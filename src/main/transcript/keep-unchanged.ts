import type { ConversationTurn } from '../../shared/conversation/turns'

/**
 * The newer turns, with the very objects of the older ones wherever nothing changed, also within a turn. So whoever did
 * something with a turn or a part can tell that it is done.
 */
export function keepUnchanged(
  older: readonly ConversationTurn[],
  newer: readonly ConversationTurn[],
): readonly ConversationTurn[] {
  return keepItems(older, newer, (old, turn) => ({
    ...turn,
    parts: keepItems(old.parts, turn.parts, (_, part) => part),
  }))
}

function keepItems<Item>(
  older: readonly Item[],
  newer: readonly Item[],
  keepWithin: (old: Item, item: Item) => Item,
): Item[] {
  const items = newer.map((item, index) => {
    const old = older[index]
    if (old === undefined) return item
    return areEqual(old, item) ? old : keepWithin(old, item)
  })
  const isSame = items.length === older.length && items.every((item, index) => item === older[index])
  return isSame ? (older as Item[]) : items
}

/** For plain data. Equal texts are mostly one and the same, which makes this quick. */
function areEqual(a: unknown, b: unknown): boolean {
  if (a === b) return true
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null) return false
  if (Array.isArray(a)) {
    return Array.isArray(b) && a.length === b.length && a.every((item, index) => areEqual(item, b[index]))
  }
  const keys = Object.keys(a)
  if (keys.length !== Object.keys(b).length) return false
  return keys.every(key => areEqual((a as Record<string, unknown>)[key], (b as Record<string, unknown>)[key]))
}
