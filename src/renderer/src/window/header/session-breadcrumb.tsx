import { ChevronRight, House } from 'lucide-react'
import { Fragment, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import type { BreadcrumbSegment } from './breadcrumb'
import styles from './session-breadcrumb.module.css'

const HOME_LABEL = '~'

/** A name with less room gets that of the sign for what is left out. */
const SHORT_NAME_PX = 100

interface SessionBreadcrumbProps {
  segments: readonly BreadcrumbSegment[]
  fontSize?: number
  /** What it leads to is what the window is about, and no page lies over it. */
  isHeading?: boolean
}

/** The path of a session on one line. What doesn't fit goes from the front, at last also the sign for it; the last part stays. */
export function SessionBreadcrumb({ segments, fontSize, isHeading }: SessionBreadcrumbProps) {
  const line = useRef<HTMLElement>(null)
  const dropped = useDroppedSegments(line, segments, fontSize)
  if (segments.length === 0) return null

  const Last = isHeading ? 'h1' : 'span'
  const path = segments.map(segment => segment.label).join(' > ')
  const hasSign = dropped > 0 && dropped < segments.length
  return (
    <nav ref={line} className={styles.line} style={{ fontSize }} aria-label="Session path">
      {hasSign && <span title={path}>…</span>}
      {segments.slice(Math.min(dropped, segments.length - 1)).map((segment, index, shown) => {
        const Part = index === shown.length - 1 ? Last : 'span'
        return (
          <Fragment key={segment.kind}>
            {(index > 0 || hasSign) && <ChevronRight size={14} className={styles.chevron} />}
            <Part className={styles.segment} title={segment.label}>
              {segment.isHome ? (
                <span className={styles.home}>
                  <House size={14} />
                  {HOME_LABEL}
                </span>
              ) : (
                segment.label
              )}
            </Part>
          </Fragment>
        )
      })}
    </nav>
  )
}

/**
 * How many leading segments to leave out, and one more when the sign for them takes room that the name needs: found by laying
 * the line out with one fewer until it fits. It is measured when the page has been laid out and before it is drawn: at any other
 * time, asking would have all of it laid out once more.
 */
function useDroppedSegments(
  line: React.RefObject<HTMLElement | null>,
  segments: readonly BreadcrumbSegment[],
  fontSize: number | undefined,
): number {
  const [dropped, setDropped] = useState(0)
  const latest = useRef(0)
  const key = JSON.stringify([segments, fontSize])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another path is another length
  useLayoutEffect(() => {
    const element = line.current
    if (!element) return
    const drop = (count: number) => {
      latest.current = count
      flushSync(() => setDropped(count))
    }
    const observer = new ResizeObserver(() => {
      if (latest.current > 0) drop(0)
      while (latest.current < segments.length - 1 && isCut(element)) drop(latest.current + 1)
      if (latest.current > 0 && isCut(element) && element.lastElementChild!.clientWidth < SHORT_NAME_PX) {
        drop(segments.length)
      }
    })
    observer.observe(element)
    return () => observer.disconnect()
  }, [line, key])

  return Math.min(dropped, segments.length)
}

function isCut(line: HTMLElement): boolean {
  const last = line.lastElementChild!
  return line.scrollWidth > line.clientWidth || last.scrollWidth > last.clientWidth + 1
}
