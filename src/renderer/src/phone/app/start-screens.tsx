/*
 * Two screens for the time before the Mac has said who this phone is: one while its answer is
 * awaited, one when it can't be reached.
 */
import { useEffect, useState } from 'react'
import { Button } from '../../ui/button'
import { computerWord } from '../../ui/mac'
import { APP_LOGO } from './list-column'
import styles from './start-screens.module.css'

const SLOW_CONNECT_MS = 4000

export function ConnectingScreen() {
  const [isSlow, setIsSlow] = useState(false)
  useEffect(() => {
    // The timer hands its third argument to `setIsSlow`, as `setIsSlow(true)` would. An answer
    // within the 4000 ms unmounts the screen, and the cleanup drops the timer.
    const timer = setTimeout(setIsSlow, SLOW_CONNECT_MS, true)
    return () => clearTimeout(timer)
  }, [])
  return (
    <main className={styles.screen} role="status">
      <img src={APP_LOGO} alt="" width={48} height={48} />
      <strong>Connecting to the {computerWord}…</strong>
      {isSlow && <p>Taking longer than usual — the {computerWord} may be busy with other work.</p>}
    </main>
  )
}

export function UnreachableScreen({ onRetry }: { onRetry(): void }) {
  return (
    <main className={styles.screen}>
      <img src={APP_LOGO} alt="" width={48} height={48} />
      <strong>The {computerWord} is not answering. Is Orvane running, with Settings › Phone on?</strong>
      <p>Trying again by itself.</p>
      <Button onClick={onRetry}>Retry now</Button>
    </main>
  )
}
