import { ChevronDown } from 'lucide-react'
import { type MouseEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { Button, IconButton } from '../ui/button'
import { SUBMENU_ATTRIBUTE } from '../ui/layers/close-on-outside'
import { Menu, MenuHeading, MenuRow, MenuRule, useCloseMenu } from '../ui/layers/menu'
import type { MenuPoint } from '../ui/layers/menu-point'
import styles from './board-menu.module.css'

const GAP_PX = 6

interface BoardMenuItem<Key extends string = string> {
  key: Key
  label: string
  hint?: string
  checked: boolean
  disabled?: boolean
}

interface BoardMenuSection<Key extends string> {
  title?: string
  items: readonly BoardMenuItem<Key>[]
}

interface BoardMenuButtonProps<Key extends string> {
  /** Finds the menu in the page. */
  id: string
  /** An icon, for a button without words. */
  icon?: ReactNode
  label?: ReactNode
  ariaLabel: string
  sections: readonly BoardMenuSection<Key>[]
  /** One of them, after which the menu closes, or any number. */
  kind: 'radio' | 'check'
  width: number
  alignRight?: boolean
  /** Something is chosen in it that narrows the board. */
  active?: boolean
  footer?: ReactNode
  onToggle(key: Key): void
}

/** A button in the board's bar with what can be chosen there. */
export function BoardMenuButton<Key extends string>({
  icon,
  label,
  ariaLabel,
  width,
  alignRight = false,
  active = false,
  ...menu
}: BoardMenuButtonProps<Key>) {
  const [at, setAt] = useState<MenuPoint | null>(null)
  const toggle = ({ currentTarget }: MouseEvent<HTMLElement>) => {
    const { left, right, bottom } = currentTarget.getBoundingClientRect()
    setAt(at ? null : { x: alignRight ? right - width : left, y: bottom + GAP_PX })
  }
  const button = {
    title: ariaLabel,
    'aria-label': ariaLabel,
    'aria-haspopup': 'menu',
    'aria-expanded': at !== null,
    // A press on it closes the menu by its own click, not as one outside.
    [SUBMENU_ATTRIBUTE]: menu.id,
    onClick: toggle,
  } as const
  return (
    <>
      {icon ? (
        <IconButton {...button}>{icon}</IconButton>
      ) : (
        <Button kind="quiet" size="small" className={styles.button} data-lit={active} {...button}>
          {label}
          <ChevronDown size={12} />
        </Button>
      )}
      {at && (
        <Menu kind={menu.id} label={ariaLabel} at={at} width={width} onClose={() => setAt(null)}>
          <BoardMenuList {...menu} />
        </Menu>
      )}
    </>
  )
}

const ENABLED_ITEM = '[data-board-menu-item]:not(:disabled)'

type BoardMenuListProps<Key extends string> = Pick<
  BoardMenuButtonProps<Key>,
  'sections' | 'kind' | 'footer' | 'onToggle'
>

function BoardMenuList<Key extends string>({ sections, kind, footer, onToggle }: BoardMenuListProps<Key>) {
  const close = useCloseMenu()
  const list = useRef<HTMLDivElement>(null)
  const unavailable = sections.flatMap(({ items }) =>
    items.filter(item => item.disabled).map(({ key }) => key),
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: an entry that can't be chosen any more loses the keyboard
  useEffect(() => {
    const holder = document.activeElement
    const isHeld = list.current!.contains(holder) && !holder!.matches(':disabled')
    if (!isHeld) list.current!.querySelector<HTMLElement>(ENABLED_ITEM)?.focus()
  }, [unavailable.join()])
  const choose = (key: Key) => {
    onToggle(key)
    if (kind === 'radio') close()
  }
  return (
    <div ref={list}>
      {sections.map(({ title, items }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they never change places
        <div key={index}>
          {index > 0 && <MenuRule />}
          {title && <MenuHeading>{title}</MenuHeading>}
          {items.map(({ key, label, hint, checked, disabled }) => (
            <MenuRow
              key={key}
              data-board-menu-item={key}
              role={kind === 'radio' ? 'menuitemradio' : 'menuitemcheckbox'}
              aria-checked={checked}
              disabled={disabled}
              icon={<i className={styles.box} data-kind={kind} data-checked={checked} />}
              end={hint && <span className={styles.hint}>{hint}</span>}
              onClick={() => choose(key)}
            >
              {label}
            </MenuRow>
          ))}
        </div>
      ))}
      {footer}
    </div>
  )
}
