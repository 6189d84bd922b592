import { createContext, useContext, useEffect, useState } from 'react'
import { formatElapsed } from '../../../../shared/text/elapsed'

/** When the person wrote what the agent works on. Null when nobody knows, or when the work may have ended meanwhile. */
export const AskedAt = createContext<string | null>(null)

/** How long the agent has been at work. All that show it go on to the next second together. */
export function Elapsed() {
  const start = Date.parse(useContext(AskedAt) ?? '')
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (Number.isNaN(start)) return
    let timer: ReturnType<typeof setTimeout>
    const tick = () => {
      setNow(Date.now())
      timer = setTimeout(tick, 1000 - ((Date.now() - start) % 1000))
    }
    tick()
    return () => clearTimeout(timer)
  }, [start])
  return Number.isNaN(start) ? null : ` ${formatElapsed(now - start)}`
}
