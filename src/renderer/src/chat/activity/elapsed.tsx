import { formatElapsed } from '../../../../shared/text/elapsed'
import { useNow } from '../../ui/use-now'

/** How long ago something began, second by second. Nothing when that isn't known. */
export function Elapsed({ since }: { since: string | null }) {
  const now = useNow(true, 1000)
  const start = Date.parse(since ?? '')
  return Number.isNaN(start) ? null : ` ${formatElapsed(now - start)}`
}
