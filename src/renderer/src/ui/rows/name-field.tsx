import { type KeyboardEvent, useEffect, useRef } from 'react'
import { trimName } from '../../../../shared/text/clean-line'
import { returnKeyboard } from '../layers/keyboard'
import styles from './name-field.module.css'

interface NameFieldProps {
  name: string
  label: string
  /** What was typed already, where the field has taken the place of another one. */
  typed?: string | null
  onType?(text: string): void
  /** Null when the name stays as it is. */
  onFinish(name: string | null): void
}

/** What the press that began it gives the keyboard to, such as a session that it shows, may take it for a moment. */
const RENAME_FOCUS_GRACE_MS = 600

/** Renames something in its place. Enter and leaving the field keep the new name, Escape the old one. */
export function NameField({ name, label, typed = null, onType, onFinish }: NameFieldProps) {
  const field = useRef<HTMLInputElement>(null)
  const isFinished = useRef(false)
  const openedAt = useRef(0)
  // Somebody else may give it another name meanwhile, which stays when nothing was typed here.
  const oldName = useRef(name).current
  const typedBefore = useRef(typed).current
  useEffect(() => {
    openedAt.current = performance.now()
    field.current?.focus()
    if (typedBefore === null) field.current?.select()
  }, [typedBefore])

  const finish = (text: string) => {
    // Taking the field away takes the keyboard from it once more.
    if (isFinished.current) return
    isFinished.current = true
    const newName = trimName(text)
    onFinish(newName && newName !== oldName ? newName : null)
    returnKeyboard(null)
  }
  const handleKey = (event: KeyboardEvent<HTMLInputElement>) => {
    event.stopPropagation()
    if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
    finish(event.key === 'Enter' ? event.currentTarget.value : oldName)
  }
  const leave = () => {
    if (performance.now() - openedAt.current < RENAME_FOCUS_GRACE_MS) setTimeout(() => field.current?.focus())
    else finish(field.current!.value)
  }
  return (
    <input
      ref={field}
      className={styles.field}
      defaultValue={typedBefore ?? name}
      aria-label={label}
      spellCheck={false}
      onChange={event => onType?.(event.target.value)}
      onKeyDown={handleKey}
      onBlur={leave}
      onClick={event => event.stopPropagation()}
    />
  )
}
