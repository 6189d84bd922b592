/*
 * Draws a button that shows the current choice and opens a menu of all the choices. A click on the
 * button stores a menu point in state, which mounts the menu; a second click, or the menu's own
 * request to close, clears it. Choosing an entry hands its value to the caller and then closes the
 * menu. The shown value comes from the caller alone, so the field changes only once a new value is
 * passed in.
 */
import { ChevronsUpDown } from 'lucide-react'
import { type MouseEvent, useRef, useState } from 'react'
import type { Choice } from '../choices'
import { classes } from '../classes'
import { SUBMENU_ATTRIBUTE } from './close-on-outside'
import { Menu, MenuItem } from './menu'
import { type MenuPoint, menuPointBelow } from './menu-point'
import styles from './select.module.css'

interface SelectProps<Value extends string> {
  id?: string
  label: string
  choices: readonly Choice<Value>[]
  value: Value
  /** Stands in it while the value is none of the choices. */
  placeholder?: string
  disabled?: boolean
  size?: 'small' | 'medium'
  /** In pixels; else it takes all the room there is. */
  width?: number
  /**
   * Called before the menu closes, and also when the entry that is already checked is chosen
   * again.
   */
  onChange(value: Value): void
}

/** One of many. */
export function Select<Value extends string>({
  label,
  choices,
  value,
  placeholder,
  size = 'medium',
  width,
  onChange,
  ...button
}: SelectProps<Value>) {
  // Both the open flag and the position. The menu's layout effects depend on this object, so it
  // must stay the same one while the menu is open; a new point on each render would run their
  // cleanup and move the keyboard.
  const [at, setAt] = useState<MenuPoint | null>(null)
  const field = useRef<HTMLButtonElement>(null)
  // Undefined when no choice has the value: the placeholder is then drawn and the accessible name
  // is the label alone.
  const chosen = choices.find(choice => choice.value === value)
  const toggle = (event: MouseEvent<HTMLElement>) => setAt(at ? null : menuPointBelow(event))
  return (
    <>
      <button
        ref={field}
        type="button"
        className={classes(styles.select, size === 'small' && styles.small)}
        style={{ width }}
        aria-label={chosen ? `${label}: ${chosen.label}` : label}
        aria-haspopup="menu"
        aria-expanded={at !== null}
        // A press on it closes the menu by its own click, not as one outside.
        {...{ [SUBMENU_ATTRIBUTE]: 'select' }}
        onClick={toggle}
        {...button}
      >
        {chosen ? <ChoiceText {...chosen} /> : <span className={styles.detail}>{placeholder}</span>}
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

/**
 * The detail is for the eye only, since the aria-label of the button replaces its content.
 */
const ChoiceText = ({ icon, label, detail }: Choice<string>) => (
  <>
    {icon}
    <span className="truncate">{label}</span>
    {detail && (
      <span className={`truncate ${styles.detail}`}>
        — <code>{detail}</code>
      </span>
    )}
  </>
)
