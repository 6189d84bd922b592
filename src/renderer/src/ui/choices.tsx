import type { ComponentProps, ReactNode } from 'react'
import styles from './choices.module.css'
import { classes } from './classes'

/** Fields in which something is chosen instead of typed. */

type TickProps = Omit<ComponentProps<'input'>, 'type' | 'role' | 'onChange'> & {
  onChange?(isOn: boolean): void
}

interface SwitchProps extends Omit<TickProps, 'size'> {
  /** In a menu it is one of the entries. */
  role?: 'menuitemcheckbox'
  /** The small one stands in lists of many, and where it belongs to another switch. */
  size?: 'small' | 'medium'
}

/** On or off, at once. */
export const Switch = ({ onChange, className, size = 'medium', ...props }: SwitchProps) => (
  <input
    type="checkbox"
    role="switch"
    aria-checked={props.checked}
    className={classes(styles.switch, size === 'small' && styles.smallSwitch, className)}
    onChange={event => onChange?.(event.target.checked)}
    {...props}
  />
)

/** One of several that are picked, or a choice that counts when the form is sent. */
export const Checkbox = ({ onChange, className, ...props }: TickProps) => (
  <input
    type="checkbox"
    className={classes(styles.check, className)}
    onChange={event => onChange?.(event.target.checked)}
    {...props}
  />
)

export interface Choice<Value extends string> {
  value: Value
  label: string
  icon?: ReactNode
  title?: string
  /** Beside the label: the command that it runs, how many there are. */
  detail?: string
  disabled?: boolean
}

interface SegmentGroupProps extends Omit<ComponentProps<'fieldset'>, 'aria-label'> {
  label: string
  size?: 'small' | 'medium'
}

/** Buttons in a row that belong together; the pressed one says what is shown. */
export const SegmentGroup = ({ label, size = 'medium', className, ...props }: SegmentGroupProps) => (
  <fieldset className={classes(styles.segments, styles[size], className)} aria-label={label} {...props} />
)

interface SegmentsProps<Value extends string> {
  label: string
  choices: readonly Choice<Value>[]
  value: Value
  size?: 'small' | 'medium'
  onChange(value: Value): void
}

/** Two to four ways to see the same thing. */
export function Segments<Value extends string>(props: SegmentsProps<Value>) {
  const { label, choices, value, size, onChange } = props
  return (
    <SegmentGroup label={label} size={size}>
      {choices.map(choice => (
        <button
          key={choice.value}
          type="button"
          title={choice.title}
          aria-label={choice.label}
          aria-pressed={choice.value === value}
          disabled={choice.disabled}
          onClick={() => onChange(choice.value)}
        >
          {choice.icon}
          <span>{choice.label}</span>
          {choice.detail && <span className={styles.detail}>{choice.detail}</span>}
        </button>
      ))}
    </SegmentGroup>
  )
}
