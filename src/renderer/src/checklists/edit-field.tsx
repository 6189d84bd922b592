import {
  type ComponentProps,
  type KeyboardEvent,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { draftAt, writeDraft } from '../ui/drafts'
import { putCaretAtEnd, TextField } from '../ui/field'

interface EditFieldProps extends ComponentProps<typeof TextField> {
  value: string
  /** Where the text is kept until it is saved: Orvane may end meanwhile. */
  place?: string
  onSave(value: string): void
  /** It was left, and may go. */
  onLeave(): void
}

/**
 * Edits something in its place. Leaving the field keeps what was typed, also when it is taken away with all around it; only
 * Escape drops it.
 */
export function EditField({ value, place, onSave, onLeave, ...props }: EditFieldProps) {
  const field = useRef<HTMLInputElement>(null)
  const [kept] = useState(() => (place ? draftAt(place) : null))
  const isSettled = useRef(false)
  // An agent may have changed the same thing meanwhile. Who typed nothing takes nothing of that back.
  const hasTyped = useRef(kept !== null)
  /** A date that is half typed has no value, and isn't empty either. */
  const typedIn = (input: HTMLInputElement) => (input.validity.badInput ? null : input.value)
  /** Null drops what was typed. */
  const end = (typed: string | null) => {
    if (typed !== null && hasTyped.current) onSave(typed)
    if (place) writeDraft(place, null)
  }
  const endWithField = useEffectEvent((input: HTMLInputElement) => end(typedIn(input)))
  useLayoutEffect(() => {
    const input = field.current!
    input.focus()
    if (kept !== null) putCaretAtEnd(input)
    else if (input.type === 'text') input.select()
    return () => {
      if (!isSettled.current) endWithField(input)
    }
  }, [kept])

  const settle = (isKept: boolean) => {
    if (isSettled.current) return
    isSettled.current = true
    end(isKept ? typedIn(field.current!) : null)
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
      defaultValue={typeof kept === 'string' ? kept : value}
      onInput={({ currentTarget }) => {
        hasTyped.current = true
        if (place) writeDraft(place, currentTarget.value)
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
