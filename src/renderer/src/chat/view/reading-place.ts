import { groupsOf, rowsOf } from './turn-rows'

const EDGE_PX = 8

interface Held {
  what: Element | Range
  /** How far it begins below the upper edge of the chat. */
  top: number
}

/**
 * Turns out of sight have guessed heights until they are drawn, pictures come late, and folds open. What the person reads,
 * or was led to, stays where it is meanwhile. The browser's own way to do this loses its place among undrawn turns.
 */
export class ReadingPlace {
  private held: Held | null = null
  /** Where it has scrolled to itself: whatever else moves the chat is the person. */
  private ownTop = Number.NaN

  /** Whether it is where it has scrolled to itself, or where its end has become since, when turns turned out shorter. */
  isKept({ scrollTop, scrollHeight, clientHeight }: Element): boolean {
    const isAtEnd = scrollHeight - clientHeight - scrollTop <= 1
    return Math.abs(scrollTop - this.ownTop) <= 1 || (isAtEnd && scrollTop < this.ownTop)
  }

  /** The chat was scrolled: what the person sees now is what stays. */
  note(area: Element, column: Element): void {
    if (this.isKept(area)) return
    this.ownTop = Number.NaN
    // What stands above the turns stays there, also when earlier ones come.
    const what = area.scrollTop <= 0 ? firstRow(column) : firstRead(column, topOf(area))
    this.held = what && { what, top: topOf(what) - topOf(area) }
  }

  /** Brings something to a height below the upper edge. */
  put(area: Element, what: Held['what'], top: number): void {
    this.held = { what, top }
    this.ownTop = area.scrollTop
    this.keep(area)
  }

  /** Heights may have changed. */
  keep(area: Element): void {
    if (!this.held || !isThere(this.held.what)) return
    const moved = topOf(this.held.what) - topOf(area) - inSight(this.held, area)
    if (Math.abs(moved) < 1) return
    area.scrollTop += moved
    this.ownTop = area.scrollTop
  }
}

const topOf = (what: Held['what']) => what.getBoundingClientRect().top

/** Where a phone is turned, or its keyboard comes, a chat may end above the words that somebody was led to. */
const inSight = ({ what, top }: Held, area: Element) =>
  what instanceof Range
    ? Math.min(top, area.clientHeight - what.getBoundingClientRect().height - EDGE_PX)
    : top

const isThere = (what: Held['what']) =>
  what instanceof Range ? what.startContainer.isConnected && !what.collapsed : what.isConnected

const firstRow = (column: Element): Element | null => rowsOf(groupsOf(column)[0])[0] ?? null

/**
 * The first thing below the line that is drawn. Whoever scrolls up comes to turns that aren't yet: those below them, which
 * were read before, are where they belong.
 */
function firstRead(column: Element, line: number): Element | null {
  const isBelow = (element: Element) => element.getBoundingClientRect().bottom > line
  const groups = groupsOf(column)
  const first = groups.findIndex(isBelow)
  if (first < 0) return null
  const rows = groups.slice(first, first + 2).flatMap(rowsOf)
  const start = rows.findIndex(isBelow)
  if (start < 0) return groups[first]!
  const drawn = rows
    .slice(start)
    .find(row => row.firstElementChild?.checkVisibility({ contentVisibilityAuto: true }))
  let found: Element = drawn ?? rows[start]!
  // Something may still grow within a long answer, above the lines that are read.
  while (drawn && topOf(found) < line) {
    const within: Element | undefined = [...found.children].find(isBelow)
    if (!within) break
    found = within
  }
  return found
}
