import { Search, X } from 'lucide-react'
import {
  type ComponentProps,
  type ReactNode,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
} from 'react'
import { IconButton } from './button'
import { classes } from './classes'
import styles from './field.module.css'

interface TextFieldProps extends Omit<ComponentProps<'input'>, 'size'> {
  size?: 'small' | 'medium'
  /** What is wrong with what was typed. It stands under the field, and the text stays. */
  problem?: string | null
}

/** One line of text. It needs an `aria-label` where no label names it. */
export function TextField({ size = 'medium', problem, className, ...props }: TextFieldProps) {
  const noteId = useId()
  return (
    <>
      <input
        className={classes(styles.field, styles[size], className)}
        spellCheck={false}
        autoComplete="off"
        aria-invalid={problem ? true : undefined}
        aria-describedby={problem ? noteId : undefined}
        {...props}
      />
      {problem && (
        <FieldNote id={noteId} isProblem>
          {problem}
        </FieldNote>
      )}
    </>
  )
}

/** Whoever comes back to a text goes on at its end. */
export function TextArea({ className, ref, ...props }: ComponentProps<'textarea'>) {
  const field = useRef<HTMLTextAreaElement>(null)
  useImperativeHandle(ref, () => field.current!)
  useLayoutEffect(() => putCaretAtEnd(field.current!), [])
  return <textarea ref={field} className={classes(styles.field, styles.area, className)} {...props} />
}

export const putCaretAtEnd = (field: HTMLInputElement | HTMLTextAreaElement) =>
  field.setSelectionRange(field.value.length, field.value.length)

interface FieldNoteProps {
  id?: string
  isProblem?: boolean
  children: ReactNode
}

/** Under a field: what it does, or what is wrong. */
export const FieldNote = ({ id, isProblem, children }: FieldNoteProps) => (
  <p
    id={id}
    className={classes(styles.note, isProblem && styles.problem)}
    role={isProblem ? 'alert' : undefined}
  >
    {children}
  </p>
)

interface SearchFieldProps extends Omit<ComponentProps<'input'>, 'size' | 'value'> {
  value: string
  clearTitle?: string
  onClear(): void
}

export function SearchField({ value, clearTitle = 'Clear', onClear, className, ...props }: SearchFieldProps) {
  return (
    <div className={classes(styles.search, className)}>
      <Search size={14} />
      <input className={`${styles.field} ${styles.small}`} spellCheck={false} value={value} {...props} />
      {value && (
        <IconButton
          size="tiny"
          title={clearTitle}
          // The keyboard stays in the field.
          onMouseDown={event => event.preventDefault()}
          onClick={onClear}
        >
          <X size={14} />
        </IconButton>
      )}
    </div>
  )
}
