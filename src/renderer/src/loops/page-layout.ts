import { createContext, type RefObject, useContext, useLayoutEffect, useState } from 'react'

const LOOP_WIDE_MIN_WIDTH = 720
const LOOP_COMPACT_MIN_WIDTH = 540
const LOOP_LIST_WIDE_WIDTH = 280
const LOOP_LIST_COMPACT_WIDTH = 200

/** How a list stands beside what it opens. In a narrow page it comes as a drawer. */
export interface LoopLayout {
  mode: 'wide' | 'compact' | 'collapsed'
  listWidth: number
}

const WIDE: LoopLayout = { mode: 'wide', listWidth: LOOP_LIST_WIDE_WIDTH }
const COMPACT: LoopLayout = { mode: 'compact', listWidth: LOOP_LIST_COMPACT_WIDTH }
const COLLAPSED: LoopLayout = { mode: 'collapsed', listWidth: 0 }

/** A page that wasn't measured yet has no width. */
export function computeLoopLayout(width: number): LoopLayout {
  if (width <= 0 || width >= LOOP_WIDE_MIN_WIDTH) return WIDE
  return width >= LOOP_COMPACT_MIN_WIDTH ? COMPACT : COLLAPSED
}

export function useLoopLayout(page: RefObject<HTMLElement | null>): LoopLayout {
  const [layout, setLayout] = useState(WIDE)
  useLayoutEffect(() => {
    const measure = () => setLayout(computeLoopLayout(page.current!.clientWidth))
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(page.current!)
    return () => observer.disconnect()
  }, [page])
  return layout
}

/** Whether the loop page is in front. Nothing on it reads anything while it isn't. */
export const LoopPageActiveContext = createContext(true)
export const useLoopPageActive = () => useContext(LoopPageActiveContext)
