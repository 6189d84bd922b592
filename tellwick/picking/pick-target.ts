import type { Point } from '../report/report'
import { isOwnUi } from './describe-element'

const PICK_TARGET_SNAP_PX = 24

/** The smallest element at the point: inside the one that was hit, or close by in it. */
export function resolvePickTarget(target: Element, point: Point): Element {
  const own = boxOf(target)
  const children = [...target.children].flatMap(child => {
    const box = isOwnUi(child) ? null : boxOf(child)
    return box ? [{ child, area: areaOf(box), distance: distanceTo(box, point) }] : []
  })
  const hit = smallest(
    children.filter(({ distance }) => distance === 0),
    ({ area }) => area,
  )
  if (hit) return resolvePickTarget(hit.child, point)
  const near = smallest(children, ({ distance }) => distance)
  const isBetter = near && near.distance <= PICK_TARGET_SNAP_PX && (own === null || near.area < areaOf(own))
  return isBetter ? near.child : target
}

/** Null for what takes no room. */
function boxOf(element: Element): DOMRect | null {
  const box = element.getBoundingClientRect()
  return box.width > 0 && box.height > 0 ? box : null
}

const areaOf = ({ width, height }: DOMRect) => width * height

function distanceTo({ left, right, top, bottom }: DOMRect, { x, y }: Point): number {
  return Math.hypot(Math.max(left - x, 0, x - right), Math.max(top - y, 0, y - bottom))
}

/** The first of those that are equal. */
const smallest = <Item>(items: readonly Item[], size: (item: Item) => number): Item | undefined =>
  items.reduce<Item | undefined>(
    (best, item) => (best === undefined || size(item) < size(best) ? item : best),
    undefined,
  )
