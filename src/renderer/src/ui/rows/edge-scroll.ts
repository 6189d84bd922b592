const EDGE_PX = 48
const MAX_STEP_PX = 18

/** How far a list scrolls at once while something is dragged near one of its edges: the nearer, the farther. */
export function dragScrollStep(
  pointerY: number,
  top: number,
  bottom: number,
  edge = EDGE_PX,
  maxStep = MAX_STEP_PX,
): number {
  if (bottom - top <= 2 * edge) return 0
  const speed = (depth: number) => Math.ceil(maxStep * Math.min(depth / edge, 1))
  if (pointerY < top + edge) return -speed(top + edge - pointerY)
  if (pointerY > bottom - edge) return speed(pointerY - (bottom - edge))
  return 0
}

/** Scrolls a list while something is dragged near its upper or lower edge, also when the pointer rests there. */
export class EdgeScroll {
  private pointerY: number | null = null
  private frame = 0

  constructor(
    private readonly list: HTMLElement,
    private readonly onScroll = () => {},
  ) {}

  /** Where the pointer is now; null when the list shall rest. */
  follow(pointerY: number | null): void {
    this.pointerY = pointerY
    if (pointerY !== null && this.frame === 0) this.frame = requestAnimationFrame(this.scroll)
  }

  private readonly scroll = () => {
    this.frame = 0
    if (this.pointerY === null) return
    const { top, bottom } = this.list.getBoundingClientRect()
    const before = this.list.scrollTop
    this.list.scrollTop += dragScrollStep(this.pointerY, top, bottom)
    if (this.list.scrollTop === before) return
    this.frame = requestAnimationFrame(this.scroll)
    this.onScroll()
  }
}
