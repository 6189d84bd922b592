import { Check, Copy, X } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { Button, IconButton } from './button'
import styles from './copy-button.module.css'
import { useCopying } from './copying'

interface CopyButtonProps
  extends Omit<ComponentProps<typeof Button>, 'icon' | 'onClick' | 'value' | 'children'> {
  value: string
  children?: string
  /** Its name and tooltip, where the word alone doesn't say what is copied. */
  label?: string
  /** How long it says what became of the last press. */
  noticeMs?: number
}

const OUTCOMES = { copied: 'Copied', failed: 'Copy failed' }

/** Puts a text on the clipboard, and says so only when the clipboard took it. */
export function CopyButton({ value, label, noticeMs = 1500, children = 'Copy', ...button }: CopyButtonProps) {
  const { notice, copy } = useCopying(noticeMs)
  const outcome = notice && (notice.ok ? 'copied' : 'failed')
  const Icon = outcome === 'copied' ? Check : outcome === 'failed' ? X : Copy
  const color = outcome === 'copied' ? 'var(--success)' : outcome === 'failed' ? 'var(--danger)' : undefined
  const longest = children.length > OUTCOMES.copied.length ? children : OUTCOMES.copied
  return (
    <Button
      size="small"
      icon={<Icon size={14} color={color} />}
      title={label}
      aria-label={outcome ? undefined : label}
      onClick={() => copy(value, label ?? 'the text')}
      {...button}
    >
      <span className={styles.words} data-longest={longest}>
        {outcome ? OUTCOMES[outcome] : children}
      </span>
    </Button>
  )
}

interface CopyIconButtonProps extends Pick<ComponentProps<typeof IconButton>, 'onMouseDown'> {
  label: string
  title?: string
  /** Its name after it has copied, where a reader should hear of it. */
  copiedLabel?: string
  icon?: ReactNode
  textOf(button: Element): string
}

/** The same as a small icon, which becomes a check mark for a moment. */
export function CopyIconButton({
  label,
  copiedLabel,
  icon = <Copy size={14} />,
  textOf,
  title = label,
  ...button
}: CopyIconButtonProps) {
  const { notice, copy } = useCopying()
  const isCopied = notice?.ok === true
  return (
    <IconButton
      size="small"
      data-copies
      {...button}
      title={isCopied && copiedLabel ? 'Copied' : notice?.ok === false ? 'Copy failed' : title}
      aria-label={(isCopied && copiedLabel) || label}
      onClick={({ currentTarget }) => copy(textOf(currentTarget), label)}
    >
      {isCopied ? <Check size={14} /> : icon}
    </IconButton>
  )
}
