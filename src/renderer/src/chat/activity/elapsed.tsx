import { createContext, useContext } from 'react'
import { formatElapsed } from '../../../../shared/text/elapsed'
import { useNow } from '../../ui/use-now'

/** What is shown may have ended meanwhile. */
export const ClocksStand = createContext(false)

/** How long ago something began, second by second. Nothing when that isn't known. */
export function Elapsed({ since }: { since: string | null }) {
  const isUnknown = useContext(ClocksStand)
  const now = useNow(true, 1000)
  const start = Date.parse(since ?? '')
  return isUnknown || Number.isNaN(start) ? null : ` ${formatElapsed(now - start)}`
}
