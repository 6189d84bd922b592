import { useLayoutEffect } from 'react'

const inSight = new Set<string>()
let isToldSoon = false

/** Tells the main process which terminals can be seen in this window: the output of all others may come later. */
export function useTellSight(id: string, isInSight: boolean): void {
  useLayoutEffect(() => {
    if (!isInSight) return
    inSight.add(id)
    tellSoon()
    return () => {
      inSight.delete(id)
      tellSoon()
    }
  }, [id, isInSight])
}

/** One takes the place of another in the same step. */
function tellSoon(): void {
  if (isToldSoon) return
  isToldSoon = true
  document.addEventListener('visibilitychange', tellSoon)
  queueMicrotask(() => {
    isToldSoon = false
    window.api
      .setTerminalsInSight(document.hidden ? [] : [...inSight])
      .catch(error => console.error('Failed to tell which terminals are in sight:', error))
  })
}
