import {
  type MouseEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
} from 'react'
import { createPortal } from 'react-dom'
import { classes } from '../classes'
import { isHeldPress, useOnePress, useSecondHalf } from '../one-press'
import styles from './dialog.module.css'
import { isInKit, returnKeyboardFrom, useKeyLayer } from './keyboard'
import { swallowSecondClick } from './swallow-press'

interface DialogProps {
  /** Its accessible name. */
  label: string
  role?: 'dialog' | 'alertdialog'
  /** Escape, and a click beside the box. Without it the dialog stays until one of its buttons is pressed. */
  onDismiss?(): void
  /** Hears each key before the dialog does, and answers whether it is dealt with. */
  onKey?(event: KeyboardEvent): boolean
  /** A click beside the box does nothing: much would be lost by it. */
  ignoresPressBeside?: boolean
  /** A panel along the right edge, as high as the window, in place of the box. */
  isAtEdge?: boolean
  /** In pixels. */
  width?: number
  /** Marks the element that covers the window. */
  testId?: string
  /** For a box that arranges its parts itself. */
  className?: string
  children: ReactNode
}

/**
 * A box in the middle of the window. Its host shows it and takes it away. Until then everything behind it is out of
 * reach, for the mouse, the keyboard and for code that would give the keyboard to a terminal.
 *
 * The keyboard starts on the element with `data-autofocus`, else in the first field, else on the first button.
 */
export function Dialog({
  label,
  role = 'dialog',
  onDismiss,
  onKey,
  ignoresPressBeside,
  isAtEdge,
  width,
  testId,
  className,
  children,
}: DialogProps) {
  const cover = useRef<HTMLDivElement>(null)
  const box = useRef<HTMLDialogElement>(null)
  useOwnKeyboard(cover, box)
  const isCovered = useKeyLayer(event => {
    if (isHeldPress(event)) return true
    if (onKey?.(event)) return true
    if (event.key === 'Tab') return turnAround(event, box.current!)
    if (event.key !== 'Escape' || event.isComposing || hasOwnEscape(event.target)) return false
    onDismiss?.()
    return true
  })
  const isPressBeside = usePressBeside(cover, isCovered)
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard leaves the box with Escape or its buttons
    // biome-ignore lint/a11y/useKeyWithClickEvents: the same
    <div
      ref={cover}
      className={classes(styles.cover, isAtEdge && styles.atEdge)}
      data-window-overlay
      data-testid={testId}
      onMouseDown={keepKeyboard}
      onClick={event => !ignoresPressBeside && isPressBeside(event) && onDismiss?.()}
    >
      <dialog
        ref={box}
        open
        className={classes(styles.box, className)}
        style={{ width }}
        role={role}
        aria-modal
        aria-label={label}
      >
        {children}
      </dialog>
    </div>,
    document.body,
  )
}

/** Marks a field that Escape empties first. */
export const CLEARS_ITSELF = { 'data-clears-itself': true }

const hasOwnEscape = (target: EventTarget | null) =>
  target instanceof HTMLInputElement && target.value !== '' && target.matches('[data-clears-itself]')

/** Marks what screen readers read also while a dialog is open. It holds nothing that can be pressed. */
export const ALWAYS_READ = 'data-always-read'

const FIELDS = 'input, textarea, select, [role="combobox"]'
const STOPS = `:is(${FIELDS}, button, a[href], [tabindex]):not(:disabled, [tabindex="-1"])`

const dialogsOver = new WeakMap<Element, number>()

/** An element is out of reach for as long as any dialog lies over it. */
function putBehind(element: Element, dialogs: number): void {
  const count = (dialogsOver.get(element) ?? 0) + dialogs
  dialogsOver.set(element, count)
  element.toggleAttribute('inert', count > 0)
}

/** Nothing but a layer can be reached until the answered function is called. */
export function putRestBehind(layer: Element): () => void {
  const behind = [...document.body.children].filter(
    element => element !== layer && !isInKit(element) && !element.hasAttribute(ALWAYS_READ),
  )
  for (const element of behind) putBehind(element, 1)
  return () => {
    for (const element of behind) putBehind(element, -1)
  }
}

/** Takes the keyboard from the page while the dialog is shown, and gives it back. */
function useOwnKeyboard(cover: RefObject<HTMLElement | null>, box: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const holder = document.activeElement
    const bringBack = putRestBehind(cover.current!)
    const start = ['[data-autofocus]', FIELDS, STOPS].map(kind =>
      box.current!.querySelector<HTMLElement>(kind),
    )
    start.find(Boolean)?.focus()
    return () => {
      bringBack()
      swallowSecondClick()
      // A dialog that opened later may still have it.
      returnKeyboardFrom(cover.current, holder)
    }
  }, [cover, box])
}

/**
 * A click counts when it began beside the box, did not close a menu over the dialog, and isn't the second of the double click that
 * opened it.
 */
function usePressBeside(cover: RefObject<HTMLElement | null>, isCovered: () => boolean) {
  const beganBeside = useRef(false)
  const note = useEffectEvent(({ target }: PointerEvent) => {
    beganBeside.current = target === cover.current && !isCovered()
  })
  useEffect(() => {
    const listen = (event: PointerEvent) => note(event)
    window.addEventListener('pointerdown', listen, true)
    return () => window.removeEventListener('pointerdown', listen, true)
  }, [])
  const isSecondHalf = useSecondHalf()
  return (event: MouseEvent) =>
    event.target === event.currentTarget &&
    (event.detail === 0 || (beganBeside.current && !isSecondHalf(event)))
}

/** Tab goes round inside the box, and into it when nothing in it has the keyboard. */
export function turnAround({ shiftKey }: KeyboardEvent, box: HTMLElement): boolean {
  const stops = [...box.querySelectorAll<HTMLElement>(STOPS)].filter(stop => stop.checkVisibility())
  const focused = document.activeElement
  if (box.contains(focused) && focused !== (shiftKey ? stops[0] : stops.at(-1))) return false
  const next = shiftKey ? stops.at(-1) : stops[0]
  next?.focus()
  return true
}

/** A press on something that is no field leaves the keyboard where it is. */
function keepKeyboard(event: MouseEvent): void {
  if (
    event.target instanceof Element &&
    !event.target.closest('input, textarea, select, [contenteditable]')
  ) {
    event.preventDefault()
  }
}

/** The question that the dialog asks, or the name of its form. */
export const DialogTitle = ({ children }: { children: ReactNode }) => (
  <h2 className={styles.title}>{children}</h2>
)

/** What happens then, and what is lost. */
export const DialogText = ({ children }: { children: ReactNode }) => (
  <div className={styles.text}>{children}</div>
)

interface DialogButtonsProps {
  note?: ReactNode
  /** What they answer, in a dialog that can go on to another question. */
  question?: string
  children: ReactNode
}

/** Cancel, then the main button at the right. A note stands at the left. */
export function DialogButtons({ note, question, children }: DialogButtonsProps) {
  return (
    <div className={styles.buttons} {...useOnePress<HTMLDivElement>(question)}>
      {note && <p className={styles.note}>{note}</p>}
      {children}
    </div>
  )
}

/** Fields below each other, all at one edge, with their labels beside them. */
export const FormRows = ({ children }: { children: ReactNode }) => (
  <div className={styles.rows}>{children}</div>
)

interface FormRowProps {
  label: string
  /** The id of the field. */
  htmlFor: string
  children: ReactNode
}

export function FormRow({ label, htmlFor, children }: FormRowProps) {
  return (
    <>
      <label className={styles.label} htmlFor={htmlFor}>
        {label}
      </label>
      <div className={styles.field}>{children}</div>
    </>
  )
}
