import { useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'

/** What lies over the page and hears keys before it, the newest last. */
const layers: object[] = []
let hearLayers = () => {}

/** Called whenever something comes that Back closes on a phone, or goes. */
export function onLayersChange(listener: () => void): void {
  hearLayers = listener
}

/**
 * Hands every key to `take` before any element of the page gets it, for as long as the component is shown and nothing
 * newer lies above it. `take` answers whether the key is dealt with. Gives a function that tells whether anything lies
 * above.
 */
export function useKeyLayer(take: (event: KeyboardEvent) => boolean): () => boolean {
  const own = useRef({})
  const offer = useEffectEvent(take)
  useLayoutEffect(() => {
    const layer = own.current
    const hear = (event: KeyboardEvent) => {
      if (layers.at(-1) !== layer || isElsewhere(event.target) || !offer(event)) return
      event.preventDefault()
      event.stopPropagation()
    }
    layers.push(layer)
    hearLayers()
    window.addEventListener('keydown', hear, true)
    return () => {
      layers.splice(layers.indexOf(layer), 1)
      hearLayers()
      window.removeEventListener('keydown', hear, true)
    }
  }, [])
  return () => layers.at(-1) !== own.current
}

/** Whether anything lies over the page that has the keys first: a menu, a panel, a dialog. */
export const isCovered = () => layers.length > 0

interface Bar {
  /** Where in the page's history it was opened: what was opened later lies above it. */
  entry: string | undefined
  close(): void
}

/** Parts of the page that leave the rest in use, the newest last. */
const bars: Bar[] = []
const historyEntry = () => window.navigation?.currentEntry?.key

/** For a search, or a name that is being changed: a phone's own Back closes it, and doesn't leave the page below it. */
export function useClosedByBack(close: () => void, isOpen = true): void {
  const closeNow = useEffectEvent(close)
  useEffect(() => {
    if (!isOpen) return
    const bar = { entry: historyEntry(), close: () => closeNow() }
    bars.push(bar)
    hearLayers()
    return () => {
      bars.splice(bars.indexOf(bar), 1)
      hearLayers()
    }
  }, [isOpen])
}

export const topBar = () => bars.findLast(({ entry }) => entry === historyEntry())

/** Marks the feedback kit, which lies over the page and all its layers: people report on those, too. */
const KIT = '[data-tellwick]'
const KIT_FORM = `${KIT}:has([aria-modal="true"])`

/** What is pressed while nothing has the keyboard is meant for the kit's form, as long as that is open. */
export const isInKit = (target: EventTarget | null) =>
  target instanceof Element &&
  (target === document.body
    ? [...target.children].some(layer => layer.matches(KIT_FORM))
    : target.closest(KIT) !== null)

/** Message boxes of the desktop lie above the page, in an element of their own kind, and keep their keys. */
const isElsewhere = (target: EventTarget | null) =>
  (target instanceof Element && target.localName.includes('-')) || isInKit(target)

let giveBack = (holder: Element | null, _layer?: Element | null) => {
  if (holder instanceof HTMLElement) holder.focus({ preventScroll: true })
}

/** Says where the keyboard goes when what had it is gone. Each page has its own place for that. */
export function setKeyboardHome(give: typeof giveBack): void {
  giveBack = give
}

/**
 * Puts the keyboard back where it was; when that can't have it any more, into its place in this page. Whoever does so because a
 * layer goes, names that: others may have taken it away.
 */
export const returnKeyboard = (holder: Element | null, layer?: Element | null) => giveBack(holder, layer)

/** The same when a layer goes that has it, or in which it was lost together with the button that had it. */
export function returnKeyboardFrom(layer: Element | null, holder: Element | null): void {
  const { activeElement } = document
  if (activeElement === document.body || layer?.contains(activeElement)) returnKeyboard(holder, layer)
}

const DIALOG = `[data-file-preview], [aria-modal="true"], ${KIT_FORM}`

/**
 * Whether a dialog keeps the keyboard from everything behind it. Dialogs lie beside the page: to look for one inside, among
 * the rows of hundreds of terminals, would hold up every shortcut.
 */
export const dialogInFront = () =>
  [...document.body.children].some(
    layer => layer.matches(DIALOG) || layer.firstElementChild?.matches(DIALOG) === true,
  )
