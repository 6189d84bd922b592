/*
 * A button that shows one reply's colour and opens a small radio group to change it. Both the
 * colour and whether it is open belong to the parent and come back as props after onPick and
 * onToggle. Closing has two ways: one returns the keyboard to the button, the other leaves the
 * focus where it has already gone. Arrow keys pick while they move; a click picks and closes.
 */
import { type KeyboardEvent, useEffect, useRef } from 'react'
import { QUICK_REPLY_COLORS, type QuickReplyColor } from '../../../../shared/conversation/preferences'
import { useCloseOnOutside } from '../../ui/layers/close-on-outside'
import styles from './quick-reply-editor.module.css'

/**
 * The buttons are drawn in this order, so a place in this list is also the place of its button;
 * the arrow keys rely on that.
 */
const CHOICES = [null, ...QUICK_REPLY_COLORS]
const nameOf = (color: QuickReplyColor | null) =>
  color ? color[0]!.toUpperCase() + color.slice(1) : 'No colour'

interface ColorDotProps {
  /** What has the colour. */
  label: string
  color: QuickReplyColor | null
  isRepeat: boolean
  isOpen: boolean
  onToggle(isOpen: boolean): void
  onPick(color: QuickReplyColor | null): void
}

/** Shows a reply's colour; pressed, all that it could have. */
export function ColorDot({ label, color, isRepeat, isOpen, onToggle, onPick }: ColorDotProps) {
  const sample = useRef<HTMLButtonElement>(null)
  // The swatches hold the focus and are about to vanish, so it is moved back to the button.
  const close = () => {
    onToggle(false)
    sample.current!.focus()
  }
  return (
    <span className={styles.color}>
      <button
        ref={sample}
        type="button"
        className={styles.sample}
        data-reply={color ?? undefined}
        disabled={isRepeat}
        aria-label={`Colour for “${label}”: ${isRepeat ? 'set on the row above' : nameOf(color)}`}
        title={
          isRepeat ? 'Same text as a reply above: one chip, coloured by that row' : `Colour: ${nameOf(color)}`
        }
        aria-expanded={isOpen}
        onClick={() => onToggle(!isOpen)}
      >
        Aa
      </button>
      {isOpen && !isRepeat && (
        <Swatches
          label={`Colour for “${label}”`}
          color={color}
          onPick={onPick}
          onClose={close}
          onLeave={() => onToggle(false)}
        />
      )}
    </span>
  )
}

interface SwatchesProps extends Pick<ColorDotProps, 'label' | 'color' | 'onPick'> {
  /** The keyboard goes back to what opened them. */
  onClose(): void
  /**
   * The focus has moved on by itself and must not be pulled back.
   */
  onLeave(): void
}

function Swatches({ label, color, onPick, onClose, onLeave }: SwatchesProps) {
  const panel = useRef<HTMLDivElement>(null)
  const around = useCloseOnOutside(onClose)
  useEffect(() => {
    // A press on the sample itself closes them, too.
    around.current = panel.current!.parentElement as HTMLDivElement
    // Arrow keys work only with the focus inside, so it starts on the current colour.
    panel.current!.querySelector<HTMLElement>('[aria-checked="true"]')!.focus()
  }, [around])
  const step = (event: KeyboardEvent) => {
    const by = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }[event.key]
    if (!by) return
    event.preventDefault()
    event.stopPropagation()
    // Adding the length keeps it from going below zero. If there were 7 choices, left from 0 gives
    // (0 - 1 + 7) % 7 = 6, and right from 6 gives 0.
    const next = (CHOICES.indexOf(color) + by + CHOICES.length) % CHOICES.length
    onPick(CHOICES[next]!)
    ;(panel.current!.querySelectorAll('button')[next] as HTMLElement).focus()
  }
  return (
    <div
      ref={panel}
      className={styles.swatches}
      role="dialog"
      aria-label={label}
      onBlur={({ relatedTarget }) => {
        // Without a relatedTarget the focus went to no element of the page, as when the window
        // loses it; the swatches then stay open.
        if (relatedTarget && !panel.current!.parentElement!.contains(relatedTarget)) onLeave()
      }}
    >
      <div role="radiogroup" aria-label={label} onKeyDown={step}>
        {CHOICES.map(choice => (
          // biome-ignore lint/a11y/useSemanticElements: a press takes it and closes the choice
          <button
            key={nameOf(choice)}
            type="button"
            role="radio"
            aria-checked={choice === color}
            aria-label={nameOf(choice)}
            title={nameOf(choice)}
            tabIndex={choice === color ? 0 : -1}
            data-reply={choice ?? undefined}
            onClick={() => {
              onPick(choice)
              onClose()
            }}
          >
            {choice === null && '∅'}
          </button>
        ))}
      </div>
    </div>
  )
}
