/**
 * Agents open, show, close and move things while somebody works in the same window. So what a hand aimed at may have made way for
 * something else when its press comes.
 */

/** For so long after a change, a press may be meant for what stood there before. */
const MEMORY_MS = 1000
/** The same for presses that only show a session. Whoever has answered one agent goes on to the next in little more. */
const SHOWING_MEMORY_MS = 600
/** What changes so soon after a press was its doing. */
const OWN_DOING_MS = 300
/** What was pressed may work for so long before it goes. */
const WORK_MS = 30_000
/** Nobody has aimed at what was there for less, and each look at all that can be pressed takes a few milliseconds. */
const LOOKS_APART_MS = 100

const PRESSED =
  'button, a, input, textarea, select, .xterm-screen, [role="button"], [role="tab"], [role="option"]'
/** What a press only points at. */
const TEXTS = 'input, textarea, .xterm-screen'
/** Rows, tabs and cards. */
const SHOWING = '[data-row-button], [role="tab"], [data-board-card]'
/** What lies over something else: menus, dialogs, pages. */
const LAYERS = '[role="menu"], [role="dialog"], [aria-modal="true"], section[data-active]'

/** What stood where, shortly before others changed something. */
let sights: { at: number; places: Map<Element, DOMRect> }[] = []
let handUsedAt = Number.NEGATIVE_INFINITY
const NO_PRESS = { element: null as Element | null, at: Number.NEGATIVE_INFINITY }
/** What the hand did last, if that was a press. */
let lastPress = NO_PRESS

const since = (moment: number) => performance.now() - moment

/** To be called right before the page hears of something that others did. */
export function noteSight(): void {
  if (since(handUsedAt) < OWN_DOING_MS || since(sights.at(-1)?.at ?? 0) < LOOKS_APART_MS) return
  const places = new Map<Element, DOMRect>()
  for (const element of document.querySelectorAll(`${PRESSED}, ${LAYERS}`)) {
    if (isDrawn(element)) places.set(element, element.getBoundingClientRect())
  }
  sights = [...sights.filter(({ at }) => since(at) < MEMORY_MS), { at: performance.now(), places }]
}

const isDrawn = (element: Element) =>
  element.checkVisibility({ visibilityProperty: true, contentVisibilityAuto: true })

/**
 * Has a press do nothing where, a moment ago, the same button of something else stood, or a menu, dialog or page that isn't there any
 * more. Keys, screen readers and scripts press without a pointer, and aren't held up.
 */
export function guardAim(): void {
  let isMissed = false
  const hear = (event: MouseEvent) => {
    const { type, detail } = event
    if (type === 'pointerdown') isMissed = isMeantForOther(event)
    if (isMissed && !(type === 'click' && detail === 0)) {
      event.stopImmediatePropagation()
      // Without its own end, this one would go on to take the keyboard.
      if (type !== 'pointerdown') event.preventDefault()
      return
    }
    if (type === 'pointerdown' || type === 'click') lastPress = pressOf(event)
    noteHand()
  }
  for (const type of PRESS_EVENTS) window.addEventListener(type, hear, true)
  for (const type of ['wheel', 'dragend'])
    window.addEventListener(type, noteHand, { capture: true, passive: true })
  window.addEventListener(
    'keydown',
    event => {
      isMissed = false
      noteHand()
      // What had the keyboard has just gone: this was meant for it, and presses nothing.
      if (event.target === document.body && ['Enter', ' '].includes(event.key)) return
      lastPress = isPress(event) ? pressOf(event) : NO_PRESS
    },
    true,
  )
}

const PRESS_EVENTS = [
  ...(['pointerdown', 'mousedown', 'pointerup', 'mouseup'] as const),
  ...(['click', 'auxclick', 'dblclick', 'contextmenu'] as const),
]

const isPress = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) =>
  ctrlKey || metaKey || altKey || ['Enter', ' ', 'Escape', 'Delete', 'Backspace'].includes(key)

const pressOf = ({ target }: Event) => ({
  element: target instanceof Element ? target : null,
  at: performance.now(),
})

function noteHand(): void {
  handUsedAt = performance.now()
  sights = []
}

/** Whether something goes, or has gone, because the person pressed it, or something in it or beside it that goes, too. */
export function wentByPress(lost: Element): boolean {
  const { element, at } = lastPress
  const isPart =
    element !== null &&
    (lost.contains(element) || (!element.isConnected && element.getRootNode() === lost.getRootNode()))
  return since(at) < (isPart ? WORK_MS : OWN_DOING_MS)
}

function isMeantForOther({ target, clientX: x, clientY: y }: MouseEvent): boolean {
  const pressed = target instanceof Element ? target.closest(PRESSED) : null
  const memory = pressed?.matches(SHOWING) ? SHOWING_MEMORY_MS : MEMORY_MS
  return sights.some(({ at, places }) => {
    if (since(at) > memory) return false
    const there = [...places].flatMap(([element, place]) => (isAt(x, y, place) ? element : []))
    const isMissed = (element: Element) =>
      element.matches(LAYERS)
        ? !isDrawn(element) || !isAt(x, y, element.getBoundingClientRect())
        : pressed !== null &&
          !there.includes(pressed) &&
          // What has moved there, or is of the same kind.
          (places.has(pressed) || isSameKind(element, pressed))
    return there.some(element => isMissed(element) && !wasTakenAway(element))
  })
}

/** Whether the person's own press took it out of the page. Who points at a text, or writes one, takes nothing away. */
function wasTakenAway(lost: Element): boolean {
  const pressed = lastPress.element?.closest(PRESSED) ?? null
  return !lost.isConnected && pressed !== null && !pressed.matches(TEXTS) && wentByPress(lost)
}

const isAt = (x: number, y: number, { left, right, top, bottom }: DOMRect) =>
  x >= left && x < right && y >= top && y < bottom

/** Whether they are drawn by the same piece. */
const isSameKind = (one: Element, other: Element) =>
  one.localName === other.localName && one.classList[0] === other.classList[0]
