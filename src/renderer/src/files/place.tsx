/*
 * Draws what stands in a file's place: a problem in words, or a spinner that comes only after 200
 * ms, so a quick read doesn't flash one.
 */
import { CircleAlert } from 'lucide-react'
import { useEffect, useState } from 'react'
import { Spinner } from '../ui/measures'
import styles from './place.module.css'

/** What stands where a file would. */

export const Problem = ({ children }: { children: string }) => (
  <div className={styles.place} role="alert">
    <p className={styles.problem}>
      <CircleAlert size={16} />
      {children}
    </p>
  </div>
)

const PATIENCE_MS = 200

export function Waiting() {
  const [isLong, setIsLong] = useState(false)
  useEffect(() => {
    // setTimeout passes its third argument on, so this calls setIsLong with true.
    const timer = setTimeout(setIsLong, PATIENCE_MS, true)
    return () => clearTimeout(timer)
  }, [])
  return <div className={styles.place}>{isLong && <Spinner />}</div>
}
