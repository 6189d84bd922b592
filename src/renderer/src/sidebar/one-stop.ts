import { type RefObject, useEffect } from 'react'
import { rowsIn } from '../ui/rows/row'

export const ROW = ':has(> [data-row-button])'

/**
 * The Tab key stops once at all rows of the sidebar: at the one that had the keyboard last, and at its buttons; before that, at the
 * session on screen, or else at the first row. React knows nothing of it, or each step would draw hundreds of rows anew.
 */
export function useOneStop(sidebar: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = sidebar.current!
    let last: Element | null = null
    let stop: Element | null = null
    const setOrder = (isStop: boolean) => {
      for (const control of stop?.querySelectorAll<HTMLElement>('[data-row-button], button, input') ?? []) {
        // A name that is being changed lies in what is pressed otherwise.
        control.tabIndex = isStop && !control.querySelector('input') ? 0 : -1
      }
    }
    const look = () => {
      const next = last?.isConnected ? last : usualStop(element)
      if (next !== stop) setOrder(false)
      stop = next
      setOrder(true)
    }
    const note = ({ target }: FocusEvent) => {
      last = (target as Element).closest(ROW) ?? last
      look()
    }
    look()
    const observer = new MutationObserver(look)
    observer.observe(element, { childList: true, subtree: true, attributeFilter: ['aria-current'] })
    element.addEventListener('focusin', note)
    return () => {
      observer.disconnect()
      element.removeEventListener('focusin', note)
    }
  }, [sidebar])
}

function usualStop(sidebar: HTMLElement): Element | null {
  const rows = rowsIn(sidebar)
  return (rows.find(row => row.ariaCurrent === 'true') ?? rows[0])?.parentElement ?? null
}
