/** The first part of a conversation whose edge lies below the line; its parts stand one below another. */
export function firstBelow(column: Element, edge: 'top' | 'bottom', line: number): Element | null {
  const parts = column.children
  let [from, to] = [0, parts.length]
  while (from < to) {
    const middle = (from + to) >> 1
    if (parts[middle]!.getBoundingClientRect()[edge] <= line) from = middle + 1
    else to = middle
  }
  return parts[from] ?? null
}

/** The part itself, or the next turn in that direction. */
export function turnFrom(part: Element | null, direction: 'up' | 'down'): HTMLElement | null {
  let row = part
  while (row && !row.hasAttribute('data-turn-role')) {
    row = direction === 'up' ? row.previousElementSibling : row.nextElementSibling
  }
  return row as HTMLElement | null
}

/** A turn's place in the whole conversation. */
export const placeOf = (row: HTMLElement) => Number(row.dataset['turn'])
