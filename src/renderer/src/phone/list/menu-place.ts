/** Of the row, below which the menu begins. */
const MENU_OFFSET_PX = 40
const MENU_OVERLAP_PX = 4
const MENU_MARGIN_PX = 8
const MENU_MAX_PX = 480

/** Where the menu of a row stands in the list's visible area: below the row, or above it where that has more room. */
export function rowMenuPlace(
  area: { top: number; bottom: number },
  rowTop: number,
  height: number,
): { top: number; maxHeight: number } {
  const below = area.bottom - (rowTop + MENU_OFFSET_PX) - MENU_MARGIN_PX
  const above = rowTop + MENU_OVERLAP_PX - area.top - MENU_MARGIN_PX
  const isUp = height > below && above > below
  const maxHeight = Math.min(Math.max(isUp ? above : below, 0), MENU_MAX_PX)
  const top = isUp ? rowTop + MENU_OVERLAP_PX - Math.min(height, maxHeight) : rowTop + MENU_OFFSET_PX
  return { top, maxHeight }
}
