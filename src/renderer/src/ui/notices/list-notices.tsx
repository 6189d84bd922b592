import { useCallback, useEffect, useRef, useState } from 'react'
import { Toast } from './toast'
import styles from './toast.module.css'

/** Notices of a list, along its lower edge. */

const COPY_NOTICE_MS = 1800
const DROP_NOTICE_MS = 2200

/** One notice at a time, each for its full time. */
function useNotice<Value>(visibleMs: number) {
  const [notice, setNotice] = useState<Value | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  const show = useCallback(
    (value: Value) => {
      clearTimeout(timer.current)
      setNotice(value)
      timer.current = setTimeout(setNotice, visibleMs, null)
    },
    [visibleMs],
  )
  return { notice, show }
}

interface CopyOutcome {
  ok: boolean
  /** What was copied, in words. */
  label: string
  value: string
}

export function useCopyWithNotice() {
  const { notice, show } = useNotice<CopyOutcome>(COPY_NOTICE_MS)
  const copy = useCallback(
    async (value: string, label: string) => {
      try {
        await navigator.clipboard.writeText(value)
        show({ ok: true, label, value })
      } catch (error) {
        console.error(`Failed to copy ${label}:`, error)
        show({ ok: false, label, value })
      }
    },
    [show],
  )
  return { notice, copy }
}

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
  const { notice: text, show } = useNotice<string>(DROP_NOTICE_MS)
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
