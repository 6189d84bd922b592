import { GripVertical } from 'lucide-react'
import {
  createContext,
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  useContext,
  useRef,
} from 'react'
import { flushSync } from 'react-dom'
import { isMac } from '../mac'
import { EdgeScroll } from './edge-scroll'
import { placeAt, withMoved } from './place'
import styles from './reorder-list.module.css'

/** Starts dragging the row that holds the pressed handle. */
const GrabContext = createContext<((event: PointerEvent) => void) | null>(null)

interface ReorderListProps<Item> {
  items: readonly Item[]
  /** Called for every step of a drag; the new order must come back as `items`. */
  onReorder(items: Item[]): void
  children(item: Item): ReactNode
}

/** A list whose rows are moved by their handles, or with Alt and an arrow key while the keyboard is in them. */
export function ReorderList<Item extends { id: string }>(props: ReorderListProps<Item>) {
  const latest = useRef(props)
  latest.current = props

  const move = (from: number, to: number) => {
    const { items, onReorder } = latest.current
    if (from !== to && items[to]) flushSync(() => onReorder(withMoved(items, from, to)))
  }
  const grab = (event: PointerEvent) => {
    if (event.button !== 0) return
    event.preventDefault()
    event.stopPropagation()
    const row = event.currentTarget.closest<HTMLElement>('[data-reorder-row]')
    if (row) drag(row, event.clientY, move)
  }
  const moveByKey = (event: KeyboardEvent<HTMLElement>, index: number) => {
    if (!event.altKey || (event.key !== 'ArrowUp' && event.key !== 'ArrowDown')) return
    event.preventDefault()
    event.stopPropagation()
    move(index, event.key === 'ArrowUp' ? index - 1 : index + 1)
    event.currentTarget.scrollIntoView({ block: 'nearest' })
  }

  return (
    <GrabContext value={grab}>
      <ul className={styles.list}>
        {props.items.map((item, index) => (
          <li
            key={item.id}
            className={styles.row}
            data-reorder-row
            onKeyDown={event => moveByKey(event, index)}
          >
            {props.children(item)}
          </li>
        ))}
      </ul>
    </GrabContext>
  )
}

/** Keeps the row under the pointer until it is let go, and moves it in the list as it passes others. */
function drag(row: HTMLElement, clientY: number, move: (from: number, to: number) => void): void {
  const list = row.parentElement!
  const pointerInList = (y: number) => y - list.getBoundingClientRect().top
  const grabbedAt = pointerInList(clientY) - row.offsetTop
  row.dataset.dragging = 'true'

  let pointerY = clientY
  const place = () => {
    // What the row stands for may end while it is held.
    if (!row.isConnected) return letGo()
    const wanted = pointerInList(pointerY) - grabbedAt
    const top = Math.min(Math.max(wanted, 0), list.offsetHeight - row.offsetHeight)
    const rows = [...list.children] as HTMLElement[]
    const index = rows.indexOf(row)
    const spans = rows.map(({ offsetTop, offsetHeight }) => ({ top: offsetTop, height: offsetHeight }))
    move(index, placeAt(spans, index, top))
    row.style.transform = `translateY(${top - row.offsetTop}px) scale(1.02)`
    // At either end of its own list, there is nowhere to scroll to.
    edges.follow(top === wanted ? pointerY : null)
  }
  const edges = new EdgeScroll(scrollerOf(list), place)
  const follow = (event: globalThis.PointerEvent) => {
    pointerY = event.clientY
    place()
  }
  const letGo = () => {
    edges.follow(null)
    window.removeEventListener('pointermove', follow)
    window.removeEventListener('pointerup', letGo)
    window.removeEventListener('pointercancel', letGo)
    row.style.transform = ''
    delete row.dataset.dragging
  }
  window.addEventListener('pointermove', follow)
  window.addEventListener('pointerup', letGo)
  window.addEventListener('pointercancel', letGo)
}

/** The nearest element around the list that scrolls it. */
function scrollerOf({ parentElement }: HTMLElement): HTMLElement {
  if (!parentElement) return document.documentElement
  const scrolls = /auto|scroll/.test(getComputedStyle(parentElement).overflowY)
  return scrolls ? parentElement : scrollerOf(parentElement)
}

/** For what tells that a row can be dragged. */
export const withMoveKeys = (title: string) =>
  `${title} (${isMac ? '⌥↑ / ⌥↓' : 'Alt+↑ / Alt+↓'} on the keyboard)`

/** The grip that a row is moved by. */
export function ReorderHandle({ title }: { title: string }) {
  const grab = useContext(GrabContext)
  if (!grab) return null
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard moves rows without it
    <span
      className={styles.handle}
      title={withMoveKeys(title)}
      data-reorder-handle
      draggable
      // The row may itself be a source of drags; this is another kind.
      onDragStart={event => {
        event.preventDefault()
        event.stopPropagation()
      }}
      onPointerDown={grab}
    >
      <GripVertical size={10} />
    </span>
  )
}

interface ReorderGripProps {
  title: string
  label: string
  /** Up (-1) and down (1), while the keyboard is on it. */
  onStep(by: -1 | 1): void
}

/** A handle that is always there, and that moves its row by plain arrow keys, too. */
export function ReorderGrip({ title, label, onStep }: ReorderGripProps) {
  const grab = useContext(GrabContext)
  const step = (event: KeyboardEvent) => {
    const by = { ArrowUp: -1 as const, ArrowDown: 1 as const }[event.key]
    if (!by || event.metaKey || event.ctrlKey || event.shiftKey || event.altKey) return
    event.preventDefault()
    event.stopPropagation()
    onStep(by)
  }
  return (
    <button
      type="button"
      className={styles.grip}
      title={title}
      aria-label={label}
      onPointerDown={grab ?? undefined}
      onKeyDown={step}
    >
      <GripVertical size={14} />
    </button>
  )
}
