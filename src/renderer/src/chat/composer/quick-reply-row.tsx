/*
 * Shows quick answers in a sideways-scrolling row and marks which ends have more to show. The row
 * measures itself after renders, scrolls and size changes, and hands the result to the stylesheet
 * as `data-hides`. The buttons hold no state: the caller says which one is sending and which are
 * disabled.
 */
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react'
import type { QuickReplyColor } from '../../../../shared/conversation/preferences'
import { Spinner } from '../../ui/measures'
import styles from './quick-reply-row.module.css'

/** Offsets are rounded. */
const SLACK_PX = 1

type HiddenEnds = 'none' | 'start' | 'end' | 'both'

function hiddenEndsOf({ scrollLeft, clientWidth, scrollWidth }: Element): HiddenEnds {
  const hidesStart = scrollLeft > SLACK_PX
  // With scrollLeft 0, clientWidth 300 and scrollWidth 500, 300 < 499 gives 'end'; at 199.5, 499.5
  // is no longer below 499, so 'start'.
  const hidesEnd = scrollLeft + clientWidth < scrollWidth - SLACK_PX
  if (hidesStart) return hidesEnd ? 'both' : 'start'
  return hidesEnd ? 'end' : 'none'
}

/** Answers that are sent with one press: a line that scrolls sideways. */
export function QuickReplyRow({ busy, children }: { busy: boolean; children: ReactNode }) {
  const row = useRef<HTMLFieldSetElement>(null)
  const [hides, setHides] = useState<HiddenEnds>('none')
  const measure = () => setHides(hiddenEndsOf(row.current!))
  // Without a dependency list this runs after every render, so changed replies are measured too.
  // An unchanged string sets off no endless rendering.
  useLayoutEffect(measure)
  useEffect(() => {
    const element = row.current!
    const watch = new ResizeObserver(() => setHides(hiddenEndsOf(element)))
    watch.observe(element)
    // React's own listener can't keep the page from scrolling.
    const turn = (event: WheelEvent) => {
      if (Math.abs(event.deltaY) <= Math.abs(event.deltaX) || element.scrollWidth <= element.clientWidth)
        return
      const before = element.scrollLeft
      element.scrollLeft += event.deltaY
      // The browser clamps scrollLeft, so at either end nothing moves and the wheel scrolls the
      // page as usual.
      if (element.scrollLeft !== before) event.preventDefault()
    }
    element.addEventListener('wheel', turn, { passive: false })
    return () => {
      watch.disconnect()
      element.removeEventListener('wheel', turn)
    }
  }, [])
  return (
    <fieldset
      ref={row}
      className={styles.row}
      aria-label="Quick replies"
      aria-busy={busy}
      data-hides={hides}
      onScroll={measure}
    >
      {children}
    </fieldset>
  )
}

interface QuickReplyProps {
  /** As it goes out. */
  reply: string
  color?: QuickReplyColor
  isSending: boolean
  disabled: boolean
  onSend(): void
}

export const QuickReply = ({ reply, color, isSending, disabled, onSend }: QuickReplyProps) => (
  <button
    type="button"
    className={styles.reply}
    data-reply={color}
    title={isSending ? 'Sending…' : `Send “${reply}”`}
    disabled={disabled}
    onMouseDown={event => event.preventDefault()}
    onClick={onSend}
  >
    {isSending && <Spinner label="Sending" />}
    {reply}
  </button>
)
