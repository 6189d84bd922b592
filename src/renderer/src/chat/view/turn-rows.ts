/** The last turn that begins above the line. */
export function lastAbove(column: Element, line: number): HTMLElement | undefined {
  const isAbove = (row: Element) => row.getBoundingClientRect().top <= line
  return rowsOf(groupsOf(column).findLast(isAbove)).findLast(isAbove)
}

/** The first turn that ends below the line. */
export function firstBelow(column: Element, line: number): HTMLElement | undefined {
  const isBelow = (row: Element) => row.getBoundingClientRect().bottom > line
  return rowsOf(groupsOf(column).find(isBelow)).find(isBelow)
}

/** A turn's place in the whole conversation. */
export const placeOf = (row: HTMLElement) => Number(row.dataset['turn'])

export const groupsOf = (column: Element) =>
  [...column.children].filter(child => child.hasAttribute('data-turn-group'))

export const rowsOf = (group: Element | undefined) => [...(group?.children ?? [])] as HTMLElement[]
