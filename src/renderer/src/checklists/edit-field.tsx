import { type ComponentProps, type KeyboardEvent, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { TextField } from '../ui/field'

interface EditFieldProps extends ComponentProps<typeof TextField> {
  value: string
  onSave(value: string): void
  /** It was left, and may go. */
  onLeave(): void
}

/**
 * Edits something in its place. Leaving the field keeps what was typed, also when it is taken away with all around it; only
 * Escape drops it.
 */
export function EditField({ value, onSave, onLeave, ...props }: EditFieldProps) {
  const field = useRef<HTMLInputElement>(null)
  const isSettled = useRef(false)
  // An agent may have changed the same thing meanwhile. Who typed nothing takes nothing of that back.
  const hasTyped = useRef(false)
  const save = useEffectEvent((typed: string) => hasTyped.current && onSave(typed))
  useLayoutEffect(() => {
    const input = field.current!
    input.focus()
    if (input.type === 'text') input.select()
    return () => {
      if (!isSettled.current) save(input.value)
    }
  }, [])

  const settle = (isKept: boolean) => {
    if (isSettled.current) return
    isSettled.current = true
    if (isKept && hasTyped.current) onSave(field.current!.value)
    onLeave()
  }
  const handleKey = (event: KeyboardEvent<HTMLElement>) => {
    event.stopPropagation()
    if (event.nativeEvent.isComposing) return
    if (event.key !== 'Enter' && event.key !== 'Escape') return
    focusSuccessor(event.currentTarget)
    settle(event.key === 'Enter')
  }
  return (
    <TextField
      ref={field}
      size="small"
      type="text"
      defaultValue={value}
      onInput={() => {
        hasTyped.current = true
      }}
      onBlur={() => settle(true)}
      onKeyDown={handleKey}
      {...props}
    />
  )
}

/** What is shown in the field's place afterwards keeps the keyboard there. */
function focusSuccessor(field: HTMLElement): void {
  const around = field.parentElement!
  const place = [...around.children].indexOf(field)
  requestAnimationFrame(() => (around.children[place] as HTMLElement | undefined)?.focus())
}
