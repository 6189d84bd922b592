import { type KeyboardEvent, type MouseEvent, useLayoutEffect, useRef } from 'react'

/** Nobody reads a question and answers it in less. */
const REST_MS = 400
/** A finger doesn't come down twice on the very same spot. */
const SAME_PLACE_PX = 24

const pointer = { x: Number.NaN, y: Number.NaN, isFinger: false }
const notePointer = ({ clientX, clientY, pointerType }: PointerEvent) => {
  pointer.x = clientX
  pointer.y = clientY
  pointer.isFinger = pointerType === 'touch'
}
if (typeof window !== 'undefined') {
  for (const type of ['pointermove', 'pointerdown'] as const) {
    window.addEventListener(type, notePointer, { capture: true, passive: true })
  }
}

/**
 * For what answers, discards or confirms: one press does one thing. Keys that are held and the second click of a double
 * click do nothing, and neither does anything for a moment after it appeared under the pointer, or after `question`, which
 * says what a press would mean, became another. What `comesByItself` may appear under a finger that is on its way, of which
 * nobody knows where it comes down. Spread the answer on the element that holds the buttons.
 */
export function useOnePress<Holder extends HTMLElement>(question: unknown = null, comesByItself = false) {
  const holder = useRef<Holder>(null)
  const shown = useRef<{ question: unknown } | null>(null)
  const restsUntil = useRef(0)
  const last = useRef({ x: Number.NaN, y: Number.NaN, at: 0 })
  useLayoutEffect(() => {
    const isNew = shown.current
      ? shown.current.question !== question
      : (comesByItself && pointer.isFinger) || isUnderPointer(holder.current)
    if (isNew) restsUntil.current = performance.now() + REST_MS
    shown.current = { question }
  }, [question, comesByItself])

  const isResting = () => performance.now() < restsUntil.current
  const isSecondClick = (event: MouseEvent) => {
    if (event.detail === 0) return false
    const isSecond = isSecondOf(last.current, event)
    last.current = { x: event.clientX, y: event.clientY, at: performance.now() }
    return isSecond
  }
  return {
    ref: holder,
    onClickCapture: (event: MouseEvent) => {
      const isButton = event.target instanceof Element && event.target.closest('button') !== null
      if (isButton && (isSecondClick(event) || isResting())) swallow(event)
    },
    onKeyDownCapture: (event: KeyboardEvent) => {
      if (isPress(event) && (event.repeat || isResting())) swallow(event)
    },
  }
}

/** Answers whether a click belongs to the double click, or double tap, that made the caller appear. */
export function useSecondHalf() {
  const opening = useRef({ x: Number.NaN, y: Number.NaN, at: 0 })
  useLayoutEffect(() => {
    opening.current = { ...pointer, at: performance.now() }
  }, [])
  return (click: MouseEvent) => isSecondOf(opening.current, click)
}

/** Not every phone counts taps. The browser does so for a mouse, with which quick presses also meet neighbouring rows. */
function isSecondOf(
  first: { x: number; y: number; at: number },
  { detail, clientX, clientY }: MouseEvent,
): boolean {
  const isSoon = pointer.isFinger && performance.now() - first.at < REST_MS
  return detail > 1 || (isSoon && Math.hypot(clientX - first.x, clientY - first.y) < SAME_PLACE_PX)
}

/** Whether a key presses a button, or confirms what stands in a field. */
function isPress({ key, target }: Pick<KeyboardEvent, 'key' | 'target'>): boolean {
  if (!(target instanceof Element)) return false
  return key === 'Enter' ? target.localName !== 'textarea' : key === ' ' && target.localName === 'button'
}

/** A key that was pressed before what has the keyboard now was there, and is still held. */
export const isHeldPress = (event: globalThis.KeyboardEvent) => event.repeat && isPress(event as never)

function isUnderPointer(element: Element | null): boolean {
  if (!element) return false
  const { left, right, top, bottom } = element.getBoundingClientRect()
  return pointer.x >= left && pointer.x <= right && pointer.y >= top && pointer.y <= bottom
}

function swallow(event: MouseEvent | KeyboardEvent): void {
  event.preventDefault()
  event.stopPropagation()
}
