/*
 * Offers two ways back to the person's own messages: dashes for the latest ones, and the last
 * message pinned in short form. Which dash is current and whether anything is pinned comes from
 * the caller, and both components hand the jump back through `onGo`. Their main buttons cancel
 * mousedown, so a click doesn't take the focus from where it was.
 */
import { ArrowUp } from 'lucide-react'
import { useLayoutEffect, useRef, useState } from 'react'
import { classes } from '../../ui/classes'
import over from '../../ui/over-session.module.css'
import { TextButton } from '../text-button'
import styles from './message-rail.module.css'

/** One of the person's messages. */
export interface OwnMessage {
  /** Its place in the whole conversation. */
  place: number
  words: string
}

const RAIL_MIN = 4
/**
 * Of 45 messages, the oldest 5 get no dash. OwnMessages looks for the current message among the
 * same last 40, so the two must share this number.
 */
export const RAIL_LENGTH = 40
/** Free on each side of the text. */
export const RAIL_MARGIN_PX = 32

interface MessageRailProps {
  messages: readonly OwnMessage[]
  current: number | null
  onGo(place: number): void
}

/** A dash for each of the person's messages. */
export function MessageRail({ messages, current, onGo }: MessageRailProps) {
  const rail = useRef<HTMLElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another dash is the current one now
  useLayoutEffect(() => {
    // The person is looking for another one.
    if (rail.current?.matches(':hover')) return
    // With no current dash, the newest one is brought into sight instead.
    const dash = rail.current?.querySelector<HTMLElement>('[aria-current]') ?? rail.current?.lastElementChild
    dash?.scrollIntoView({ block: 'nearest' })
  }, [messages.length, current])
  // Stands below the hooks, which React needs in the same order at each render. With fewer
  // messages the ref stays null and the effect does nothing.
  if (messages.length < RAIL_MIN) return null
  return (
    <nav ref={rail} className={classes(over.rail, styles.rail)} aria-label="Your messages">
      {messages.slice(-RAIL_LENGTH).map(({ place, words }) => (
        <button
          key={place}
          type="button"
          title={words.slice(0, 120)}
          aria-label={`Go to: ${words.slice(0, 60)}`}
          aria-current={place === current || undefined}
          onMouseDown={event => event.preventDefault()}
          onClick={() => onGo(place)}
        />
      ))}
    </nav>
  )
}

const PINNED_OPEN_MAX_LINES = 8
/**
 * Stands in when the computed line height isn't a number, as with 'normal'.
 */
const LINE_HEIGHT_PX = 20

/** The person's last message, once it has gone out of sight above. */
export function PinnedLastMessage({ words, onGo }: { words: string; onGo(): void }) {
  const [isOpen, setIsOpen] = useState(false)
  const text = useRef<HTMLSpanElement>(null)
  // An open message folds. A cut one that is short enough unfolds. Any other, whether wholly
  // visible or too long, leads to its place.
  const press = () => {
    if (isOpen) return setIsOpen(false)
    const { scrollHeight, clientHeight } = text.current!
    const line = Number.parseFloat(getComputedStyle(text.current!).lineHeight) || LINE_HEIGHT_PX
    // Both heights are rounded to whole pixels, so a difference of one doesn't count as cut.
    const isCut = scrollHeight > clientHeight + 1
    // At 20 px a line, 160 px make 8 lines and unfold; 180 px make 9 and go to the message.
    if (isCut && Math.round(scrollHeight / line) <= PINNED_OPEN_MAX_LINES) setIsOpen(true)
    else onGo()
  }
  return (
    <div className={classes(over.pinned, styles.pinned)} data-open={isOpen}>
      <button
        type="button"
        title={isOpen ? 'Fold it' : 'Show your last message'}
        aria-expanded={isOpen}
        onMouseDown={event => event.preventDefault()}
        onClick={press}
      >
        <ArrowUp size={14} />
        <span ref={text}>{words}</span>
      </button>
      {isOpen && (
        <TextButton title="Go to your last message" onClick={onGo}>
          Go to message
        </TextButton>
      )}
    </div>
  )
}
