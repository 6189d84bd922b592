import {
  type ComponentProps,
  type CSSProperties,
  type ReactNode,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { classes } from '../../ui/classes'
import { useCloseOnOutside } from '../../ui/layers/close-on-outside'
import { returnKeyboardFrom } from '../../ui/layers/keyboard'
import { MenuRow } from '../../ui/layers/menu'
import styles from './chip-panel.module.css'

const POPOVER_GAP_PX = 6

interface ChipPanelProps {
  label: string
  open: boolean
  /** The edge that it has in common with its chip. */
  align: 'start' | 'end'
  onClose(): void
  children: ReactNode
}

/** More about a chip, over it. It stands beside the chip in one element: a press there doesn't close it. */
export const ChipPanel = ({ open, ...props }: ChipPanelProps) => (open ? <OpenPanel {...props} /> : null)

function OpenPanel({ label, align, onClose, children }: Omit<ChipPanelProps, 'open'>) {
  const around = useCloseOnOutside(onClose)
  const close = useEffectEvent(onClose)
  const panel = useRef<HTMLDivElement>(null)
  const [place, setPlace] = useState<CSSProperties>()
  // Before anything in the panel takes it.
  const [holder] = useState(() => document.activeElement)
  useLayoutEffect(() => {
    const element = panel.current!
    const chip = element.previousElementSibling!
    const container = element.offsetParent ?? document.body
    around.current = element.parentElement as HTMLDivElement
    const put = () => {
      // Out of sight with its row, it would still take the next press.
      if (chip.getClientRects().length === 0) return close()
      setPlace(
        placeOverChip(
          container.getBoundingClientRect(),
          chip.getBoundingClientRect(),
          element.offsetWidth,
          align,
        ),
      )
    }
    put()
    // Whoever goes on writing needs what it lies over.
    const hearTyping = ({ target }: Event) => element.contains(target as Node) || close()
    window.addEventListener('input', hearTyping)
    const sizes = new ResizeObserver(put)
    sizes.observe(container)
    sizes.observe(element)
    container.addEventListener('scroll', put, true)
    return () => {
      sizes.disconnect()
      container.removeEventListener('scroll', put, true)
      window.removeEventListener('input', hearTyping)
      // A button that is disabled once it was pressed has let go of it.
      returnKeyboardFrom(element, holder)
    }
  }, [align, around, holder])
  return (
    <div ref={panel} className={styles.popover} role="dialog" aria-label={label} style={place}>
      {children}
    </div>
  )
}

type Box = Pick<DOMRect, 'left' | 'right' | 'top' | 'bottom'>

/** Within the container, which is more than the row of chips: that would cut the panel off. */
export function placeOverChip(container: Box, chip: Box, width: number, align: 'start' | 'end') {
  const room = Math.max(0, container.right - container.left - width)
  const offset = align === 'start' ? chip.left - container.left : container.right - chip.right
  const inside = Math.min(Math.max(offset, 0), room)
  const bottom = container.bottom - chip.top + POPOVER_GAP_PX
  return align === 'start' ? { bottom, left: inside } : { bottom, right: inside }
}

export const PanelTitle = ({ children }: { children: ReactNode }) => (
  <div className={styles.title}>{children}</div>
)

export const PanelText = ({ children }: { children: ReactNode }) => <p className={styles.text}>{children}</p>

export const PanelButtons = ({ children }: { children: ReactNode }) => (
  <div className={styles.buttons}>{children}</div>
)

interface PanelRowProps extends ComponentProps<'button'> {
  icon?: ReactNode
  /** More about it, at its end. */
  detail?: ReactNode
  hasBadDetail?: boolean
}

/** Something to press in a panel; it fills a line. */
export const PanelRow = ({ detail, hasBadDetail, ...props }: PanelRowProps) => (
  <MenuRow
    role="button"
    end={detail && <span className={classes(styles.detail, hasBadDetail && styles.bad)}>{detail}</span>}
    {...props}
  />
)
