import { type RefObject, useEffect, useEffectEvent, useState } from 'react'
import { MessageRail, type OwnMessage, PinnedLastMessage, RAIL_LENGTH, RAIL_MARGIN_PX } from './message-rail'
import { firstBelow, lastAbove, placeOf } from './turn-rows'

/** In less, the pinned message would cover most of what there is to read, or the question below. */
const PINNED_ROOM_PX = 160

interface OwnMessagesProps {
  messages: readonly OwnMessage[]
  scroller: RefObject<HTMLElement | null>
  column: RefObject<HTMLElement | null>
  /** The last one stays in sight when it has gone above. */
  pinsLast: boolean
  onGo(place: number): void
}

interface Passed {
  /** The message that the person has read down to. */
  current: number | null
  /** The last message has gone above, and there is room to pin it. */
  canPinLast: boolean
  hasRoom: boolean
}

/** The way back to what the person wrote. */
export function OwnMessages({ messages, scroller, column, pinsLast, onGo }: OwnMessagesProps) {
  const [{ current, canPinLast, hasRoom }, setPassed] = useState<Passed>({
    current: null,
    canPinLast: false,
    hasRoom: false,
  })
  const last = messages.at(-1)
  const measure = useEffectEvent(() => {
    const area = scroller.current!
    const { top, left, height } = area.getBoundingClientRect()
    const text = column.current!
    const reached = lastAbove(text, top + height / 2)
    const firstInSight = firstBelow(text, top)
    const now: Passed = {
      current:
        (reached && messages.slice(-RAIL_LENGTH).findLast(({ place }) => place <= placeOf(reached))?.place) ??
        null,
      canPinLast:
        last !== undefined &&
        height >= PINNED_ROOM_PX &&
        !(firstInSight && placeOf(firstInSight) <= last.place),
      // At the right, a narrow chat keeps its text clear of the buttons, but not its message box.
      hasRoom: text.getBoundingClientRect().left - left - area.clientLeft >= RAIL_MARGIN_PX,
    }
    setPassed(before =>
      Object.entries(now).every(([key, value]) => before[key as keyof Passed] === value) ? before : now,
    )
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: what stands where has changed
  useEffect(() => measure(), [messages])
  useEffect(() => {
    const area = scroller.current!
    const listen = () => measure()
    const sizes = new ResizeObserver(listen)
    sizes.observe(area)
    area.addEventListener('scroll', listen, { passive: true })
    return () => {
      sizes.disconnect()
      area.removeEventListener('scroll', listen)
    }
  }, [scroller])
  return (
    <>
      {hasRoom && <MessageRail messages={messages} current={current} onGo={onGo} />}
      {pinsLast && canPinLast && last && (
        <PinnedLastMessage key={last.place} words={last.words} onGo={() => onGo(last.place)} />
      )}
    </>
  )
}
