import { useEffect, useState } from 'react'
import { formatElapsed } from '../../../../shared/text/elapsed'

/** How long ago something began, second by second. Nothing when that isn't known. */
export function Elapsed({ since }: { since: string | null }) {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [])
  const start = Date.parse(since ?? '')
  return Number.isNaN(start) ? null : ` ${formatElapsed(now - start)}`
}
