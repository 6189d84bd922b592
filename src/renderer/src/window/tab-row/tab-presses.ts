import type { KeyboardEvent, MouseEvent } from 'react'

/** What every tab answers alike: a press chooses it, the middle button closes it. */
export const tabPresses = (choose: () => void, close: () => void) => ({
  onClick: choose,
  onKeyDown: (event: KeyboardEvent) => {
    if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return
    event.preventDefault()
    choose()
  },
  onAuxClick: ({ button }: MouseEvent) => {
    if (button === 1) close()
  },
  onMouseDown: (event: MouseEvent) => {
    // Only a press of the tab itself takes the keyboard. The middle button would begin to scroll.
    const isOnButton = event.target instanceof Element && event.target.closest('button')
    if (event.button !== 0 || isOnButton) event.preventDefault()
  },
})
