import { type RefObject, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { DOC_ZOOM_STEPS, nextDocZoom } from '../ui/zoom-steps'

export const MAP_ZOOM_MIN = DOC_ZOOM_STEPS[0]!
export const MAP_ZOOM_MAX = DOC_ZOOM_STEPS.at(-1)!
/** How much one unit of the wheel zooms, as an exponent. */
const WHEEL_RATE = 0.002

export function wheelMapZoom(zoom: number, deltaY: number): number {
  const next = zoom * Math.exp(-deltaY * WHEEL_RATE)
  return Math.round(Math.min(MAP_ZOOM_MAX, Math.max(MAP_ZOOM_MIN, next)) * 1000) / 1000
}

/** How far to scroll after a zoom, so that what was under the pointer still is. */
export const scrollKeepingPoint = (scroll: number, pointer: number, from: number, to: number) =>
  Math.max(0, ((scroll + pointer) / from) * to - pointer)

interface MapZoomTarget {
  root: HTMLElement
  onZoom(key: string): void
}

/** The map in front. */
let target: MapZoomTarget | null = null

/** Offers a zoom key to the map. It takes those that are pressed in it. */
export function zoomFocusedMap(key: string): boolean {
  const focused = document.activeElement
  if (!target || !focused || focused === document.body || !target.root.contains(focused)) return false
  target.onZoom(key)
  return true
}

/** The next map starts with it, for as long as the window's page lives. */
let rememberedZoom = 1

interface Point {
  x: number
  y: number
}

/**
 * The zoom of what scrolls in `area`, by keys, buttons and the wheel. The point under the pointer stays where it is, or
 * else the middle of what is in sight.
 */
export function useMapZoom(area: RefObject<HTMLElement | null>, isShown: boolean) {
  const [zoom, setZoom] = useState(rememberedZoom)
  /** Of the last drawing, and of the latest wish: several can come before one drawing. */
  const shown = useRef(zoom)
  const asked = useRef(zoom)
  const anchor = useRef<Point | null>(null)

  const request = useCallback(
    (next: number, at?: Point) => {
      if (next === asked.current) return
      const { clientWidth, clientHeight } = area.current!
      anchor.current ??= at ?? { x: clientWidth / 2, y: clientHeight / 2 }
      asked.current = next
      rememberedZoom = next
      if (next === shown.current) anchor.current = null
      setZoom(next)
    },
    [area],
  )
  const zoomByKey = useCallback(
    (key: string) => {
      const next = nextDocZoom(asked.current, key)
      if (next !== null) request(next)
    },
    [request],
  )

  useLayoutEffect(() => {
    const from = shown.current
    const at = anchor.current
    const box = area.current
    anchor.current = null
    shown.current = zoom
    asked.current = zoom
    if (!at || !box || from === zoom) return
    const { scrollLeft, scrollTop } = box
    box.scrollLeft = scrollKeepingPoint(scrollLeft, at.x, from, zoom)
    box.scrollTop = scrollKeepingPoint(scrollTop, at.y, from, zoom)
  }, [zoom, area])

  useEffect(() => {
    const box = area.current
    if (!isShown || !box) return
    const turn = (event: WheelEvent) => {
      if (!event.ctrlKey && !event.metaKey) return
      event.preventDefault()
      const { left, top } = box.getBoundingClientRect()
      const at = { x: event.clientX - left, y: event.clientY - top }
      request(wheelMapZoom(asked.current, event.deltaY), at)
    }
    box.addEventListener('wheel', turn, { passive: false })
    target = { root: box.closest<HTMLElement>('[data-map-page]')!, onZoom: zoomByKey }
    return () => {
      box.removeEventListener('wheel', turn)
      target = null
    }
  }, [area, isShown, request, zoomByKey])

  return { zoom, zoomByKey }
}
