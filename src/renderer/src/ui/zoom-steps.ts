/** The levels that zoomed content steps through. A pinch may leave it between two of them. */
export const DOC_ZOOM_STEPS = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3]

/** So little isn't a level of its own. */
const TOLERANCE = 0.001

/** The zoom after one of the zoom keys; null for any other key. */
export function nextDocZoom(zoom: number, key: string): number | null {
  if (key === '0') return 1
  if (key === '=' || key === '+') return DOC_ZOOM_STEPS.find(step => step > zoom + TOLERANCE) ?? zoom
  if (key === '-') return DOC_ZOOM_STEPS.findLast(step => step < zoom - TOLERANCE) ?? zoom
  return null
}
