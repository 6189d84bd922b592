import type { ConversationTurn } from './turns'

/**
 * The newer turns, with the very objects of the older ones wherever nothing changed, also within a turn. So whoever did
 * something with a turn or a part can tell that it is done. `take` makes what is new the caller's own.
 */
export function keepUnchanged(
  older: readonly ConversationTurn[],
  newer: readonly ConversationTurn[],
  take = <Item>(item: Item): Item => item,
): readonly ConversationTurn[] {
  return keepItems(older, newer, (turn, old) => {
    if (!old) return take(turn)
    const { parts, ...rest } = turn
    return { ...take(rest), parts: keepItems(old.parts, parts, take) }
  })
}

function keepItems<Item>(
  older: readonly Item[],
  newer: readonly Item[],
  takeChanged: (item: Item, old: Item | undefined) => Item,
): Item[] {
  const items = newer.map((item, index) => {
    const old = older[index]
    return old !== undefined && areEqual(old, item) ? old : takeChanged(item, old)
  })
  const isSame = items.length === older.length && items.every((item, index) => item === older[index])
  return isSame ? (older as Item[]) : items
}

/** For plain data. Long conversations are compared again and again: most texts are one and the same, and nothing is made. */
function areEqual(a: unknown, b: unknown): boolean {
  if (a === b) return true
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null) return false
  const one = a as Record<string, unknown>
  const other = b as Record<string, unknown>
  let surplus = 0
  for (const key in one) {
    if (!(key in other) || !areEqual(one[key], other[key])) return false
    surplus++
  }
  for (const _ in other) surplus--
  return surplus === 0
}
