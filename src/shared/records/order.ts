/** The records that `ids` names, in its order, then all others in theirs. */
export function inGivenOrder<Item extends { id: string }>(
  items: readonly Item[],
  ids: readonly string[],
): Item[] {
  const places = new Map([...new Set(ids)].map((id, place) => [id, place]))
  const placeOf = (item: Item) => places.get(item.id) ?? places.size
  return [...items].sort((a, b) => placeOf(a) - placeOf(b))
}
