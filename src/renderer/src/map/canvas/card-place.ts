const CARD_GAP = 10
/** The card starts so far below the middle of its pill. */
const BELOW_MIDDLE = 4
/** Of a card that says all it can: one that grows must not jump to the other side. */
export const CARD_HEIGHT = 192

interface Size {
  width: number
  height: number
}

/** Where a pill's card stands: right of it if there is room, else left; below its middle if there is room, else above. */
export function placeCard(
  pill: { left: number; right: number; y: number },
  { width, height }: Size,
  view: { left: number; top: number } & Size,
): { left: number; top: number } {
  const lastLeft = view.left + view.width - width
  const atRight = pill.right + CARD_GAP
  const atLeft = pill.left - CARD_GAP - width
  const within = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most))
  const left =
    atRight <= lastLeft ? atRight : atLeft >= view.left ? atLeft : within(atRight, view.left, lastLeft)

  const viewEnd = view.top + view.height
  const start = pill.y + BELOW_MIDDLE
  const fitsBelow = start + Math.max(height, CARD_HEIGHT) <= viewEnd
  return { left, top: within(fitsBelow ? start : start - height, view.top, viewEnd - height) }
}
