import { useCallback } from 'react'
import { FAILURE_SHOWN_MS, useMoment } from './use-moment'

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
    if (copyFromField(value)) return true
    console.error(`Failed to copy ${label}:`, error)
    return false
  }
}

/** The old way, for browsers that keep the clipboard from a page. */
function copyFromField(value: string): boolean {
  const holder = document.activeElement
  const field = document.createElement('textarea')
  Object.assign(field, { value, readOnly: true, className: 'visually-hidden' })
  document.body.append(field)
  field.select()
  const isCopied = document.execCommand('copy')
  field.remove()
  if (holder instanceof HTMLElement) holder.focus({ preventScroll: true })
  return isCopied
}

/** Copies texts, and tells for a moment what became of the last one. */
export function useCopying(shownMs = 1500) {
  const [notice, show] = useMoment<CopyOutcome>(shownMs)
  const copy = useCallback(
    async (value: string, label: string) => {
      const ok = await copyText(value, label)
      show({ ok, label, value }, ok ? shownMs : FAILURE_SHOWN_MS)
      return ok
    },
    [show, shownMs],
  )
  return { notice, copy }
}
