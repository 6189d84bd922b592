/*
 * Gives a list short-lived strips that tell how a copy or a drop went. Each hook holds what is to
 * be shown for a limited time; its owner hands that to the matching component, which draws nothing
 * while it is null.
 */
import { useCallback } from 'react'
import { type CopyOutcome, useCopying } from '../copying'
import { FAILURE_SHOWN_MS, useMoment } from '../use-moment'
import { Toast } from './toast'
import styles from './toast.module.css'

/** Notices of a list, along its lower edge. */

const COPY_NOTICE_MS = 1800
const DROP_NOTICE_MS = 2200

export const useCopyWithNotice = () => useCopying(COPY_NOTICE_MS)

export function CopyNotice({ notice }: { notice: CopyOutcome | null }) {
  if (!notice) return null
  const { ok, label, value } = notice
  return (
    <Toast className={styles.strip} tone={ok ? 'done' : 'failed'} value={ok ? value : undefined}>
      {ok ? `Copied ${label}` : `Could not copy ${label}`}
    </Toast>
  )
}

export function useDropNotice() {
  const [text, showFor] = useMoment<string>(DROP_NOTICE_MS)
  // A failure stays for `FAILURE_SHOWN_MS`, other words for 2200 ms. `show` keeps its identity for
  // as long as `showFor` does.
  const show = useCallback(
    (text: string, isFailure?: boolean) => showFor(text, isFailure ? FAILURE_SHOWN_MS : DROP_NOTICE_MS),
    [showFor],
  )
  return { text, show }
}

/** What became of a session that was dropped somewhere, or ended elsewhere. */
export function DropNotice({ text }: { text: string | null }) {
  if (!text) return null
  return (
    <Toast className={styles.strip} tone="related">
      {text}
    </Toast>
  )
}
