import { useEffect, useState } from 'react'
import { flushSync } from 'react-dom'

/** Between two hidden ones. Without it, a person's keys would wait for several of them. */
const REST_MS = 4
/** The others go on without one that takes longer. */
const LONGEST_TURN_MS = 2000

/** How many terminals are being opened. */
let opening = 0
const waiting = new Set<() => void>()

/**
 * Whether a view may open its terminal. Each takes the page's time, and its shell the machine's, so those on screen go
 * first. The others follow one by one, once nobody waits for one that can be seen.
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
export async function holdTurns(attached: Promise<void>): Promise<void> {
  opening++
  await Promise.race([attached, new Promise(resolve => setTimeout(resolve, LONGEST_TURN_MS))])
  opening--
  setTimeout(openNext, REST_MS)
}

function openNext(): void {
  const [open] = waiting
  if (opening > 0 || !open) return
  waiting.delete(open)
  // It counts as being opened before anybody else asks for a turn.
  flushSync(open)
  // One that failed before it could count must not keep the others waiting.
  if (opening === 0) setTimeout(openNext)
}
