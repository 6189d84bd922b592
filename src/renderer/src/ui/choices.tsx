import { ChevronsUpDown } from 'lucide-react'
import { type ComponentProps, type MouseEvent, type ReactNode, useRef, useState } from 'react'
import styles from './choices.module.css'
import { classes } from './classes'
import { SUBMENU_ATTRIBUTE } from './close-on-outside'
import { Menu, MenuItem } from './menu'
import { type MenuPoint, menuPointBelow } from './menu-point'

/** Fields in which something is chosen instead of typed. */

type TickProps = Omit<ComponentProps<'input'>, 'type' | 'role' | 'onChange'> & {
  onChange?(isOn: boolean): void
}

/** On or off, at once. */
export const Switch = ({ onChange, className, ...props }: TickProps) => (
  <input
    type="checkbox"
    role="switch"
    aria-checked={props.checked}
    className={classes(styles.switch, className)}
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
  /** Beside the label: the command that it runs. */
  detail?: string
  disabled?: boolean
}

interface SegmentsProps<Value extends string> {
  label: string
  choices: readonly Choice<Value>[]
  value: Value
  size?: 'small' | 'medium'
  onChange(value: Value): void
}

/** Two to four ways to see the same thing. */
export function Segments<Value extends string>(props: SegmentsProps<Value>) {
  const { label, choices, value, size = 'medium', onChange } = props
  return (
    <fieldset className={classes(styles.segments, styles[size])} aria-label={label}>
      {choices.map(choice => (
        <button
          key={choice.value}
          type="button"
          aria-pressed={choice.value === value}
          disabled={choice.disabled}
          onClick={() => onChange(choice.value)}
        >
          {choice.icon}
          {choice.label}
        </button>
      ))}
    </fieldset>
  )
}

interface SelectProps<Value extends string> {
  id?: string
  label: string
  choices: readonly Choice<Value>[]
  value: Value
  disabled?: boolean
  onChange(value: Value): void
}

/** One of many. */
export function Select<Value extends string>({
  label,
  choices,
  value,
  onChange,
  ...button
}: SelectProps<Value>) {
  const [at, setAt] = useState<MenuPoint | null>(null)
  const field = useRef<HTMLButtonElement>(null)
  const chosen = choices.find(choice => choice.value === value)
  const toggle = (event: MouseEvent<HTMLElement>) => setAt(at ? null : menuPointBelow(event))
  return (
    <>
      <button
        ref={field}
        type="button"
        className={styles.select}
        aria-label={chosen ? `${label}: ${chosen.label}` : label}
        aria-haspopup="menu"
        aria-expanded={at !== null}
        // A press on it closes the menu by its own click, not as one outside.
        {...{ [SUBMENU_ATTRIBUTE]: 'select' }}
        onClick={toggle}
        {...button}
      >
        {chosen && <ChoiceText {...chosen} />}
        <ChevronsUpDown size={14} className={styles.arrows} />
      </button>
      {at && (
        <Menu
          kind="select"
          label={label}
          at={at}
          width={field.current!.offsetWidth}
          onClose={() => setAt(null)}
        >
          {choices.map(choice => (
            <MenuItem
              key={choice.value}
              icon={choice.icon}
              hint={choice.detail && <code>{choice.detail}</code>}
              checked={choice.value === value}
              disabled={choice.disabled}
              onChoose={() => onChange(choice.value)}
            >
              {choice.label}
            </MenuItem>
          ))}
        </Menu>
      )}
    </>
  )
}

const ChoiceText = ({ icon, label, detail }: Choice<string>) => (
  <>
    {icon}
    <span className="truncate">{label}</span>
    {detail && <code className={`truncate ${styles.detail}`}>{detail}</code>}
  </>
)
