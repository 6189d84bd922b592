/*
 * Follows one finger from press to lift and moves the sheet with it, while the scrim fades. The
 * pull lives in a ref, and the styles are written straight to the elements, so moving renders
 * nothing. On lifting, distance and recent speed decide whether the sheet slides out and then
 * closes, or settles back.
 */
import { type PointerEvent, type RefObject, useEffect, useRef } from 'react'
import { type PullSample, pullSpeed, sheetPullCloses } from './pull'

const SLOP_PX = 6
const SETTLE_MS = 180
const MOST_SAMPLES = 12

interface Pull {
  pointer: number
  startY: number
  samples: PullSample[]
  isMoving: boolean
}

interface SheetDragOptions {
  sheet: RefObject<HTMLElement | null>
  scrim: RefObject<HTMLElement | null>
  onClose(): void
  /** While it is off, no pull begins. */
  isEnabled: boolean
}

/** Lets a finger pull a sheet down to send it away. Answers the handlers of the part that it takes hold of. */
export function useSheetDrag({ sheet, scrim, onClose, isEnabled }: SheetDragOptions) {
  const pull = useRef<Pull | null>(null)
  // Holds the timer once the sheet slides out, and from then on no further pull begins. It is
  // cleared on unmount, so that a sheet already gone doesn't call onClose.
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(closing.current), [])

  const place = (distance: number, opacity: number, ms: number) => {
    for (const [element, style] of [
      [sheet.current!, { translate: `0 ${distance}px` }],
      [scrim.current!, { opacity: String(opacity) }],
    ] as const) {
      Object.assign(element.style, { transition: ms ? `all ${ms}ms ease-out` : 'none', ...style })
    }
  }
  const finish = (closes: boolean) => {
    pull.current = null
    if (!closes) return place(0, 1, SETTLE_MS)
    place(sheet.current!.offsetHeight, 0, SETTLE_MS)
    // The sheet has to stay mounted until its way down has been shown, so onClose waits just as
    // long as the transition.
    closing.current = setTimeout(onClose, SETTLE_MS)
  }
  const isOwn = ({ pointerId }: PointerEvent) => pull.current?.pointer === pointerId

  return {
    onPointerDown(event: PointerEvent) {
      const isFree = isEnabled && !pull.current && closing.current === undefined
      if (!isFree || !event.isPrimary || event.button !== 0) return
      // Capturing the pointer for a pull could take the click from a button in the head.
      if ((event.target as Element).closest('button')) return
      const { clientY: y, timeStamp: at, pointerId: pointer } = event
      pull.current = { pointer, startY: y, samples: [{ y, at }], isMoving: false }
    },
    onPointerMove(event: PointerEvent) {
      if (!isOwn(event)) return
      const own = pull.current!
      const { clientY: y, timeStamp: at } = event
      const distance = y - own.startY
      if (!own.isMoving) {
        // Below 6 px it may still be a tap. The first clear move decides: upwards gives the pull
        // up for good, downwards starts it.
        if (Math.abs(distance) < SLOP_PX) return
        if (distance < 0) {
          pull.current = null
          return
        }
        own.isMoving = true
        // From here on the moves arrive even when the finger leaves the head.
        event.currentTarget.setPointerCapture(event.pointerId)
      }
      // Keeps the last 11 samples and adds the new one, so there are never more than 12.
      own.samples = [...own.samples.slice(1 - MOST_SAMPLES), { y, at }]
      // Pulled back above its start, the sheet stays at its place. At 100 px of a 400 px sheet the
      // scrim is at 0.75.
      const shown = Math.max(0, distance)
      place(shown, Math.max(0, 1 - shown / sheet.current!.offsetHeight), 0)
    },
    onPointerUp(event: PointerEvent) {
      if (!isOwn(event)) return
      const { startY, samples, isMoving } = pull.current!
      if (!isMoving) {
        pull.current = null
        return
      }
      // The time of lifting counts too: a finger that rested before it has no speed left.
      const speed = pullSpeed(samples, event.timeStamp)
      finish(sheetPullCloses(event.clientY - startY, speed, sheet.current!.offsetHeight))
    },
    onPointerCancel(event: PointerEvent) {
      if (isOwn(event)) finish(false)
    },
  }
}
