import { type RefObject, useEffect, useEffectEvent } from 'react'

/** Open layers that take Escape before the page behind them does. */
const ESCAPE_LAYERS = [
  '[aria-modal="true"]',
  '[role="dialog"]',
  '[role="alertdialog"]',
  '[role="menu"]',
  '[data-sidebar-menu]',
  '[data-file-preview]',
  '[data-inbox-popover]',
  '[data-testid="checklist-panel"]',
  '[data-window-overlay]',
].join(', ')

/** Whether something lies open beside or over the page. */
export const otherLayerOpen = (page: Element | null) =>
  [...document.querySelectorAll(ESCAPE_LAYERS)].some(layer => !layer.contains(page) && !page?.contains(layer))

/** What uses Escape itself. */
const OWN_ESCAPE = '.xterm, .chat-view'

/** Whether the element is a text field with something in it, which Escape may clear. */
export function holdsText(target: EventTarget | null): boolean {
  if (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement) return target.value !== ''
  return target instanceof HTMLElement && target.isContentEditable && target.textContent !== ''
}

type Root = RefObject<HTMLElement | null>

/** Keeps the keyboard in a page while it is in front: what lies behind it could be typed into unseen. */
export function usePageTabFocus(root: Root, active: boolean): void {
  useEffect(() => {
    const page = root.current
    if (!active || !page) return
    page.focus({ preventScroll: true })
    const pullBack = ({ target }: FocusEvent) => {
      const isBehind =
        target instanceof Node && page.parentElement?.contains(target) && !page.contains(target)
      if (isBehind) page.focus({ preventScroll: true })
    }
    document.addEventListener('focusin', pullBack)
    return () => document.removeEventListener('focusin', pullBack)
  }, [root, active])
}

/** Escape goes back from a page, unless something on it or over it has a use for the key. */
export function usePageTabEscape(root: Root, active: boolean, onBack: () => void): void {
  const goBack = useEffectEvent(onBack)
  useEffect(() => {
    if (!active) return
    let isTaken = false
    // The layer that closes on this very press is gone when the key comes back up.
    const noteLayers = ({ key }: KeyboardEvent) => {
      const layers = key === 'Escape' ? [...document.querySelectorAll(ESCAPE_LAYERS)] : []
      isTaken = layers.some(layer => !layer.contains(root.current))
    }
    const answer = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || isTaken || event.defaultPrevented || event.isComposing) return
      const { target } = event
      const isElsewhere =
        target instanceof Element && target !== document.body && !root.current?.contains(target)
      if (isElsewhere || holdsText(target) || (target instanceof Element && target.closest(OWN_ESCAPE)))
        return
      event.preventDefault()
      goBack()
    }
    window.addEventListener('keydown', noteLayers, true)
    window.addEventListener('keydown', answer)
    return () => {
      window.removeEventListener('keydown', noteLayers, true)
      window.removeEventListener('keydown', answer)
    }
  }, [root, active])
}
