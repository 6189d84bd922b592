/** Between two panes. */
const SPLIT_DIVIDER_PX = 1
const WIDE_PANE_HEADER_MIN_PX = 640

/** The width of a pane in an area of the given width. The third of three has the whole width. */
const splitPaneWidth = (areaWidth: number, count: number, index: number) =>
  count === 1 || (count === 3 && index === 2) ? areaWidth : (areaWidth - SPLIT_DIVIDER_PX) / 2

/** The narrowest pane decides for all, so that their headers stand in one line. */
export const splitHeadersWide = (areaWidth: number, count: number) =>
  areaWidth > 0 && count > 0 && splitPaneWidth(areaWidth, count, 0) >= WIDE_PANE_HEADER_MIN_PX

const HALF = `calc(50% + ${SPLIT_DIVIDER_PX / 2}px)`

interface PaneInsets {
  top: string
  bottom: string
  left: string
  right: string
  /** Only the pane in the lower right corner leaves room for the feedback button. */
  '--corner-room'?: '0px'
}

/** How far a pane's edges are from those of the area. */
export function paneInsets(count: number, index: number): PaneInsets {
  const isWhole = count === 1 || (count === 3 && index === 2)
  const isRight = index % 2 === 1
  const bottom = count > 2 && index < 2 ? HALF : '0px'
  const right = !isWhole && !isRight ? HALF : '0px'
  return {
    top: count > 2 && index > 1 ? HALF : '0px',
    bottom,
    left: !isWhole && isRight ? HALF : '0px',
    right,
    ...((bottom === HALF || right === HALF) && { '--corner-room': '0px' }),
  }
}
