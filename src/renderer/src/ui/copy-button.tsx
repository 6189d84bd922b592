import { Check, Copy, X } from 'lucide-react'
import { type ComponentProps, useEffect, useRef, useState } from 'react'
import { Button } from './button'

interface CopyButtonProps extends Omit<ComponentProps<typeof Button>, 'icon' | 'onClick' | 'value'> {
  value: string
  /** Its name and tooltip, where the word alone doesn't say what is copied. */
  label?: string
  /** How long it says what became of the last press. */
  noticeMs?: number
}

/** Puts a text on the clipboard, and says so only when the clipboard took it. */
export function CopyButton({ value, label, noticeMs = 1500, children = 'Copy', ...button }: CopyButtonProps) {
  const [outcome, setOutcome] = useState<'copied' | 'failed' | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  const copy = async () => {
    clearTimeout(timer.current)
    try {
      await navigator.clipboard.writeText(value)
      setOutcome('copied')
    } catch (error) {
      console.error('The clipboard did not take the text:', error)
      setOutcome('failed')
    }
    timer.current = setTimeout(setOutcome, noticeMs, null)
  }
  const Icon = outcome === 'copied' ? Check : outcome === 'failed' ? X : Copy
  const color = outcome === 'copied' ? 'var(--success)' : outcome === 'failed' ? 'var(--danger)' : undefined
  return (
    <Button
      size="small"
      icon={<Icon size={14} color={color} />}
      title={label}
      aria-label={outcome ? undefined : label}
      onClick={copy}
      {...button}
    >
      {outcome === 'copied' ? 'Copied' : outcome === 'failed' ? 'Copy failed' : children}
    </Button>
  )
}
