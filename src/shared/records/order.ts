/** The whole order after some of its ids were arranged among themselves: these share the places that they had. */
export function arrangedWithin(all: readonly string[], arranged: readonly string[]): string[] {
  const next = arranged.filter(id => all.includes(id))
  const isMoved = new Set(next)
  return all.map(id => (isMoved.has(id) ? next.shift()! : id))
}

/** The records that `ids` names, in its order, then all others in theirs. */
export function inGivenOrder<Item extends { id: string }>(
  items: readonly Item[],
  ids: readonly string[],
): Item[] {
  const places = new Map([...new Set(ids)].map((id, place) => [id, place]))
  const placeOf = (item: Item) => places.get(item.id) ?? places.size
  return [...items].sort((a, b) => placeOf(a) - placeOf(b))
}
