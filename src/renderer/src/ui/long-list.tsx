import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'

interface LongListProps {
  count: number
  /** All rows are equally high. */
  rowHeight: number
  children(index: number): ReactNode
}

/** Rows are drawn in groups of this many, so that a small way scrolls without any drawing. */
const GROUP = 32

/** A list of any length, of which only the rows in sight are in the page, and some around them. */
export function LongList({ count, rowHeight, children }: LongListProps) {
  const place = useRef<HTMLDivElement>(null)
  const [first, setFirst] = useState(0)
  const [groups, setGroups] = useState(2)
  const look = useEffectEvent(() => {
    const groupHeight = GROUP * rowHeight
    const above = -place.current!.getBoundingClientRect().top
    setFirst(Math.max(0, Math.floor(above / groupHeight)))
    setGroups(Math.ceil(window.innerHeight / groupHeight) + 1)
  })
  // What stands above it may have changed.
  useLayoutEffect(() => look())
  useEffect(() => {
    const listen = () => look()
    // Whatever scrolls around it.
    document.addEventListener('scroll', listen, { capture: true, passive: true })
    window.addEventListener('resize', listen)
    return () => {
      document.removeEventListener('scroll', listen, true)
      window.removeEventListener('resize', listen)
    }
  }, [])
  const start = Math.min(first * GROUP, Math.floor(Math.max(0, count - 1) / GROUP) * GROUP)
  const end = Math.min(count, start + groups * GROUP)
  return (
    <div ref={place} style={{ height: count * rowHeight, paddingTop: start * rowHeight }}>
      {Array.from({ length: end - start }, (_, index) => children(start + index))}
    </div>
  )
}
