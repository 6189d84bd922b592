import { useEffect, useState } from 'react'
import { flushSync } from 'react-dom'

/** While one starts its shell, the page makes the next. */
const MOST_HIDDEN = 3

/** How many terminals are being opened. */
const opening = { shown: 0, hidden: 0 }
const waiting = new Set<() => void>()

/**
 * Whether a view may open its terminal. Each takes the page's time, and its shell the machine's, so those on screen go
 * first. The others follow a few at a time, once nobody waits for one that can be seen.
 */
export function useTurnToOpen(visible: boolean): boolean {
  const [isDue, setDue] = useState(visible)
  if (visible && !isDue) setDue(true)
  useEffect(() => {
    if (isDue) return
    const open = () => setDue(true)
    waiting.add(open)
    // The views that come on screen together with this one may still be about to open theirs.
    setTimeout(openNext)
    return () => void waiting.delete(open)
  }, [isDue])
  return isDue
}

/** Lets the others wait until the terminal is attached, or can't be. */
export async function holdTurns(attached: Promise<void>, visible: boolean): Promise<void> {
  const kind = visible ? 'shown' : 'hidden'
  opening[kind]++
  setTimeout(openNext)
  await attached
  opening[kind]--
  openNext()
}

function openNext(): void {
  const [open] = waiting
  if (opening.shown > 0 || opening.hidden >= MOST_HIDDEN || !open) return
  waiting.delete(open)
  // It counts as being opened before anybody else asks for a turn.
  flushSync(open)
}
