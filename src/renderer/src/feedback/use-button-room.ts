import { useEffect } from 'react'

/** From the lower edge of the page to above the button. */
const BUTTON_ROOM = '78px'

/** The feedback button lies above everything in its corner. What can be pressed there ends above it (`--feedback-room`). */
export function useButtonRoom(): void {
  useEffect(() => {
    const { style } = document.documentElement
    style.setProperty('--feedback-room', BUTTON_ROOM)
    return () => void style.removeProperty('--feedback-room')
  }, [])
}
