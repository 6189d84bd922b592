import { useCallback } from 'react'
import { useMoment } from './use-moment'

/** What became of a text that was to be copied. */
export interface CopyOutcome {
  ok: boolean
  /** What was copied, in words. */
  label: string
  value: string
}

/** Answers whether the clipboard took the text. */
export async function copyText(value: string, label: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(value)
    return true
  } catch (error) {
    console.error(`Failed to copy ${label}:`, error)
    return false
  }
}

/** Copies texts, and tells for a moment what became of the last one. */
export function useCopying(shownMs = 1500) {
  const [notice, show] = useMoment<CopyOutcome>(shownMs)
  const copy = useCallback(
    async (value: string, label: string) => {
      const ok = await copyText(value, label)
      show({ ok, label, value })
      return ok
    },
    [show],
  )
  return { notice, copy }
}
