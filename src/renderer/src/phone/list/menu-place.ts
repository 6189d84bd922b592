/** Of the row, below which the menu begins. */
const MENU_OFFSET_PX = 40
const MENU_OVERLAP_PX = 4
const MENU_MARGIN_PX = 8
const MENU_MAX_PX = 480
/** Less of it is no menu. */
const MENU_LEAST_PX = 200

/**
 * Where the menu of a row stands in the list's visible area: below the row, or above it where that has more room. A phone that
 * is held sideways has too little of either, so there it lies over the row, as high as the window lets it.
 */
export function rowMenuPlace(
  area: { top: number; bottom: number },
  rowTop: number,
  height: number,
): { top: number; maxHeight: number } {
  const below = area.bottom - (rowTop + MENU_OFFSET_PX) - MENU_MARGIN_PX
  const above = rowTop + MENU_OVERLAP_PX - area.top - MENU_MARGIN_PX
  const isUp = height > below && above > below
  const maxHeight = Math.min(Math.max(isUp ? above : below, 0), MENU_MAX_PX)
  if (maxHeight < Math.min(height, MENU_LEAST_PX)) {
    const top = Math.max(area.bottom - MENU_MARGIN_PX - Math.min(height, MENU_MAX_PX), MENU_MARGIN_PX)
    return { top, maxHeight: area.bottom - MENU_MARGIN_PX - top }
  }
  const top = isUp ? rowTop + MENU_OVERLAP_PX - Math.min(height, maxHeight) : rowTop + MENU_OFFSET_PX
  return { top, maxHeight }
}
