import { useEffect, useState } from 'react'

/** How often words such as "5m" move on by themselves. */
const AGO_REFRESH_MS = 30_000

/** The time, which moves on for as long as something shows it. */
export function useNow(isShown = true, everyMs = AGO_REFRESH_MS): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (!isShown) return
    const tick = () => setNow(Date.now())
    tick()
    const timer = setInterval(tick, everyMs)
    return () => clearInterval(timer)
  }, [isShown, everyMs])
  return now
}
