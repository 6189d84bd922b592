import { nextDocZoom } from '../../ui/zoom-steps'

/** Marks an element in which the zoom keys zoom the document that it shows. */
export const ZOOM_SCOPE = { 'data-zoom-scope': true }

/** Of the documents that aren't shown in their own size, by path, for as long as the page lives. */
const zoomByPath = new Map<string, number>()
/** The documents on screen, by what holds their frames. */
const zoomTargets = new Map<Element, (key: string) => void>()

export const zoomOf = (path: string) => zoomByPath.get(path) ?? 1

export function keepZoom(path: string, zoom: number): void {
  if (zoom === 1) zoomByPath.delete(path)
  else zoomByPath.set(path, zoom)
}

/** Answers a function that ends it. */
export function takeZoomKeys(place: Element, take: (key: string) => void): () => void {
  zoomTargets.set(place, take)
  return () => void zoomTargets.delete(place)
}

/** Zooms the document that has the keyboard. Answers false when none has, and for other keys. */
export function zoomFocusedDocument(key: string): boolean {
  const focused = document.activeElement
  if (!focused || focused === document.body || nextDocZoom(1, key) === null) return false
  for (const [place, take] of zoomTargets) {
    if (!(place.closest('[data-zoom-scope]') ?? place).contains(focused)) continue
    take(key)
    return true
  }
  return false
}
