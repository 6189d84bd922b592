/** The feedback button, with what may stand beside it. */
const CORNER_WIDTH_PX = 200

/** How far down something may reach that ends so far to the right: where there is a feedback button, it has the corner. */
export function lowerEdgeAt(right: number): number {
  if (right <= window.innerWidth - CORNER_WIDTH_PX) return window.innerHeight
  const room = getComputedStyle(document.documentElement).getPropertyValue('--feedback-room')
  return window.innerHeight - (Number.parseFloat(room) || 0)
}
