/*
 * Draws an icon button that opens a menu below itself and closes it when pressed again. One value
 * holds both the menu's place and whether it is open.
 */
import { type ReactNode, useState } from 'react'
import { IconButton } from '../../ui/button'
import { SUBMENU_ATTRIBUTE } from '../../ui/layers/close-on-outside'
import { Menu, MenuHeading } from '../../ui/layers/menu'
import { type MenuPoint, menuPointBelow } from '../../ui/layers/menu-point'

interface HeadMenuProps {
  title: string
  /** Over its entries, where the button says it in other words. */
  heading?: string
  /**
   * The tooltip; the accessible name is the title in either case.
   */
  hint?: string
  icon: ReactNode
  children: ReactNode
}

const WIDTH_PX = 324
const MARGIN_PX = 8

/** A button in the head of the list, with what it opens. */
export function HeadMenu({ title, heading = title, hint = title, icon, children }: HeadMenuProps) {
  const [at, setAt] = useState<MenuPoint | null>(null)
  // Leaves a margin on both sides of a narrow window: 320 pixels give a menu of 304, and from 340
  // on it has its full 324.
  const width = Math.min(WIDTH_PX, window.innerWidth - 2 * MARGIN_PX)
  return (
    <>
      <IconButton
        title={hint}
        aria-label={title}
        aria-haspopup="menu"
        aria-expanded={at !== null}
        {...{ [SUBMENU_ATTRIBUTE]: '' }}
        onClick={event => setAt(at ? null : menuPointBelow(event))}
      >
        {icon}
      </IconButton>
      {at && (
        <Menu kind="phone-head" label={title} at={at} width={width} onClose={() => setAt(null)}>
          <MenuHeading>{heading}</MenuHeading>
          {children}
        </Menu>
      )}
    </>
  )
}
