import { type RefObject, useEffect, useEffectEvent, useState } from 'react'
import { MessageRail, type OwnMessage, PinnedLastMessage, RAIL_LENGTH, RAIL_MARGIN_PX } from './message-rail'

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
  isLastAbove: boolean
  hasRoom: boolean
}

/** The way back to what the person wrote. */
export function OwnMessages({ messages, scroller, column, pinsLast, onGo }: OwnMessagesProps) {
  const [{ current, isLastAbove, hasRoom }, setPassed] = useState<Passed>({
    current: null,
    isLastAbove: false,
    hasRoom: false,
  })
  const last = messages.at(-1)
  const measure = useEffectEvent(() => {
    const area = scroller.current!
    const { top, height } = area.getBoundingClientRect()
    const boxOf = ({ place }: OwnMessage) =>
      area.querySelector(`[data-turn="${place}"]`)?.getBoundingClientRect()
    const isPassed = (message: OwnMessage) =>
      (boxOf(message)?.top ?? Number.POSITIVE_INFINITY) < top + height / 2
    const next: Passed = {
      current: messages.slice(-RAIL_LENGTH).findLast(isPassed)?.place ?? null,
      isLastAbove: last !== undefined && (boxOf(last)?.bottom ?? Number.POSITIVE_INFINITY) <= top,
      hasRoom: (area.clientWidth - column.current!.offsetWidth) / 2 >= RAIL_MARGIN_PX,
    }
    setPassed(now =>
      Object.entries(next).every(([key, value]) => now[key as keyof Passed] === value) ? now : next,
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
      {pinsLast && isLastAbove && last && (
        <PinnedLastMessage key={last.place} words={last.words} onGo={() => onGo(last.place)} />
      )}
    </>
  )
}
