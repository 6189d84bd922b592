import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { Keys } from '../marks/labels'
import styles from './tooltips.module.css'

const DELAY_MS = 500
/** From one tooltip straight to the next. */
const NEXT_DELAY_MS = 60
const GAP_PX = 6
const MARGIN_PX = 8

interface Tip {
  text: string
  owner: Element
  /** Of the pointer: a wide row has its tooltip there. */
  x: number
}

/**
 * Draws the `title` of whatever the pointer rests on as the rest of the window looks. The browser would draw its own
 * as well, so the attribute is away for as long as the pointer is there and nothing was pressed.
 */
export function Tooltips() {
  const [tip, setTip] = useState<Tip | null>(null)
  useEffect(() => followPointer(setTip), [])
  return tip && createPortal(<PlacedTooltip key={tip.text} {...tip} />, document.body)
}

function followPointer(show: (tip: Tip | null) => void): () => void {
  let owner: Element | null = null
  let text = ''
  let isShown = false
  let timer: ReturnType<typeof setTimeout>
  /** Where something was pressed: until the pointer moves on, nothing that appears under it is explained. */
  let pressedAt = ''

  const letGo = () => {
    clearTimeout(timer)
    // It may have got another one meanwhile.
    if (owner && !owner.hasAttribute('title')) owner.setAttribute('title', text)
    owner = null
    if (isShown) show(null)
    isShown = false
  }
  const placeOf = ({ clientX, clientY }: PointerEvent) => `${clientX} ${clientY}`
  const press = (event: PointerEvent) => {
    letGo()
    pressedAt = placeOf(event)
  }
  const enter = (event: PointerEvent) => {
    const { target, clientX, pointerType, buttons } = event
    if (!(target instanceof Element) || pointerType === 'touch' || placeOf(event) === pressedAt) return
    // Whoever drags something knows what it is.
    if (buttons !== 0) return
    const next = target.closest('[title]:not([title=""])')
    // Something inside may have a title of its own.
    if (owner?.contains(target) && !owner.contains(next)) return
    const delay = isShown ? NEXT_DELAY_MS : DELAY_MS
    letGo()
    if (!next) return
    owner = next
    text = next.getAttribute('title')!
    next.removeAttribute('title')
    timer = setTimeout(() => {
      // A menu that opened beside its entry says more, and is in use.
      isShown = next.isConnected && !next.matches('[role="menuitem"][aria-expanded="true"]')
      if (isShown) show({ text, owner: next, x: clientX })
    }, delay)
  }
  const leave = ({ relatedTarget }: PointerEvent) => relatedTarget === null && letGo()

  const ends = ['keydown', 'wheel', 'blur'] as const
  for (const end of ends) window.addEventListener(end, letGo, { capture: true, passive: true })
  document.addEventListener('pointerdown', press, true)
  document.addEventListener('pointerover', enter)
  document.addEventListener('pointerout', leave)
  return () => {
    letGo()
    for (const end of ends) window.removeEventListener(end, letGo, true)
    document.removeEventListener('pointerdown', press, true)
    document.removeEventListener('pointerover', enter)
    document.removeEventListener('pointerout', leave)
  }
}

function PlacedTooltip({ text, owner, x }: Tip) {
  const box = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const { offsetWidth: width, offsetHeight: height, style } = box.current!
    const around = owner.getBoundingClientRect()
    const middle = around.width > width ? x : around.left + around.width / 2
    const lowest = window.innerHeight - height - MARGIN_PX
    const below = around.bottom + GAP_PX
    style.left = `${Math.max(MARGIN_PX, Math.min(middle - width / 2, window.innerWidth - width - MARGIN_PX))}px`
    style.top = `${below <= lowest ? below : around.top - height - GAP_PX}px`
  }, [owner, x])
  return (
    <div ref={box} className={styles.place}>
      <Tooltip text={text} />
    </div>
  )
}

/** The keys of an action, as they stand in brackets after its name. */
const KEYS = /^(.*) \(((?:[⌘⇧⌥⌃]|(?:Ctrl|Alt|Shift|Meta)\+).*)\)$/

/** Its first line may end in keys; the others are second to it. */
export function Tooltip({ text }: { text: string }) {
  const [first = '', ...others] = text.split('\n')
  const [, label = first, keys] = KEYS.exec(first) ?? []
  return (
    <div className={styles.tooltip} role="tooltip">
      {label}
      {keys && <Keys>{keys}</Keys>}
      {others.length > 0 && <small>{others.join('\n')}</small>}
    </div>
  )
}
