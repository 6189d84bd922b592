/** Where a row of a list lies, from the top of the list. */
export interface Span {
  top: number
  height: number
}

const middle = ({ top, height }: Span) => top + height / 2

/** The place among the rows of one that was dragged to `top`: it passes another when its edge passes the middle. */
export function placeAt(spans: readonly Span[], index: number, top: number): number {
  const bottom = top + spans[index]!.height
  let place = index
  while (place + 1 < spans.length && bottom > middle(spans[place + 1]!)) place++
  if (place > index) return place
  while (place > 0 && top < middle(spans[place - 1]!)) place--
  return place
}

export function withMoved<Item>(items: readonly Item[], from: number, to: number): Item[] {
  const others = items.toSpliced(from, 1)
  return others.toSpliced(to, 0, items[from]!)
}
