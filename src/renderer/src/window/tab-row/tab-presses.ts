import type { KeyboardEvent, MouseEvent } from 'react'

/** What every tab answers alike: a press chooses it, the middle button closes it. */
export const tabPresses = (choose: () => void, close: () => void) => ({
  onClick: choose,
  onKeyDown: (event: KeyboardEvent) => {
    if (!(event.target as Element).matches('[role="tab"]') || !['Enter', ' '].includes(event.key)) return
    event.preventDefault()
    choose()
  },
  onAuxClick: ({ button }: MouseEvent) => {
    if (button === 1) close()
  },
  onMouseDown: (event: MouseEvent) => {
    // It takes the keyboard with the first button only. The middle one would begin to scroll.
    if (event.button !== 0) event.preventDefault()
  },
})
