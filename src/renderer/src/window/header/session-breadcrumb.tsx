import { ChevronRight, House } from 'lucide-react'
import { Fragment, useEffect, useLayoutEffect, useRef, useState } from 'react'
import type { BreadcrumbSegment } from './breadcrumb'
import styles from './session-breadcrumb.module.css'

export const HOME_LABEL = '~'

/** The path of a session on one line. What doesn't fit goes from the front; the last part always stays. */
export function SessionBreadcrumb({
  segments,
  fontSize,
}: {
  segments: readonly BreadcrumbSegment[]
  fontSize?: number
}) {
  const line = useRef<HTMLElement>(null)
  const dropped = useDroppedSegments(line, segments, fontSize)
  if (segments.length === 0) return null

  const path = segments.map(segment => segment.label).join(' > ')
  return (
    <nav ref={line} className={styles.line} style={{ fontSize }} aria-label="Session path">
      {dropped > 0 && <span title={path}>…</span>}
      {segments.slice(dropped).map((segment, index) => (
        <Fragment key={segment.kind}>
          {index + dropped > 0 && <ChevronRight size={14} className={styles.chevron} />}
          <span className={styles.segment} title={segment.label}>
            {segment.isHome ? (
              <span className={styles.home}>
                <House size={14} />
                {HOME_LABEL}
              </span>
            ) : (
              segment.label
            )}
          </span>
        </Fragment>
      ))}
    </nav>
  )
}

/** How many leading segments to leave out, found by laying the line out again with one fewer until it fits. */
function useDroppedSegments(
  line: React.RefObject<HTMLElement | null>,
  segments: readonly BreadcrumbSegment[],
  fontSize: number | undefined,
): number {
  const [width, setWidth] = useState(0)
  const key = JSON.stringify([segments, fontSize, width])
  const [state, setState] = useState({ key, dropped: 0 })
  const dropped = state.key === key ? state.dropped : 0

  useLayoutEffect(() => {
    const element = line.current
    if (element && dropped < segments.length - 1 && isCut(element)) setState({ key, dropped: dropped + 1 })
  }, [line, key, dropped, segments.length])

  const isEmpty = segments.length === 0
  useEffect(() => {
    if (!line.current || isEmpty) return
    const observer = new ResizeObserver(([entry]) => setWidth(Math.round(entry!.contentRect.width)))
    observer.observe(line.current)
    return () => observer.disconnect()
  }, [line, isEmpty])

  return dropped
}

function isCut(line: HTMLElement): boolean {
  const last = line.lastElementChild!
  return line.scrollWidth > line.clientWidth || last.scrollWidth > last.clientWidth + 1
}
