import {
  ArrowDownToLine,
  ChevronsDown,
  ChevronsUp,
  MoveHorizontal,
  WrapText,
  ZoomIn,
  ZoomOut,
} from 'lucide-react'
import {
  type ReactNode,
  type RefObject,
  type TouchEvent,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { screenRowText } from '../../../../shared/emulator/emulator'
import { emulatorInternals } from '../../../../shared/emulator/internals'
import { IconButton } from '../../ui/button'
import { computerWord } from '../../ui/mac'
import styles from './phone-terminal.module.css'
import { PhoneTerminalFold } from './terminal-fold'
import { PhoneTerminalHistory, type Size } from './terminal-history'
import type { TerminalLink, TerminalState } from './terminal-link'
import { keepWraps, keepZoom, MAX_SCALE, readWraps, readZoom, ZOOM_STEP } from './zoom'

/** A finger that goes so far, times the scale, scrolls by a row. */
const SWIPE_ROW_PX = 17
const NO_SIZE: Size = { width: 0, height: 0 }

const NOTHING: Pick<TerminalState, 'status' | 'size'> = { status: 'connecting', size: null }

interface TerminalGridProps {
  /** Null before the terminal has its place. */
  link: TerminalLink | null
  host: RefObject<HTMLDivElement | null>
  children: ReactNode
}

/** The terminal as large as the person wants it, with what changes that. */
export function TerminalGrid({ link, host, children }: TerminalGridProps) {
  const area = useRef<HTMLDivElement>(null)
  const fold = useRef<HTMLDivElement>(null)
  const natural = useNaturalSize(link, host)
  const room = useInnerSize(area)
  const [zoom, setZoom] = useState(readZoom)
  const [wraps, setWraps] = useState(readWraps)
  const { status, size } = useTerminalState(link)
  const isDrawn = status !== 'connecting' || size !== null

  const fitScale = natural.width > 0 && room.width > 0 ? Math.min(1, room.width / natural.width) : 1
  const scale = zoom === null ? fitScale : Math.max(fitScale, zoom)
  const changeZoom = (next: number | null) => {
    setZoom(next)
    keepZoom(next)
  }
  const toggleWraps = () => {
    setWraps(!wraps)
    keepWraps(!wraps)
  }
  const touches = useTouches({
    scale,
    onPinch: wanted => changeZoom(Math.min(MAX_SCALE, Math.max(fitScale, wanted))),
    onScroll: rows => link?.scrollLines(rows),
  })
  useFollowedCursor(link, area, natural, wraps ? null : scale)
  /** A screen that doesn't fit here is read through before the history goes on. */
  const turnPage = (direction: 1 | -1) => {
    const view = fold.current ?? area.current!
    const before = view.scrollTop
    view.scrollTop += direction * view.clientHeight
    if (view.scrollTop !== before || !link) return
    const { buffer, rows } = link.emulator
    const { active } = buffer
    const { viewportY } = active
    link.scrollLines(direction * (rows - 1))
    if (active.viewportY !== viewportY) view.scrollTop = direction < 0 ? view.scrollHeight : 0
  }

  return (
    <>
      <div className={styles.tools}>
        <span title={`The ${computerWord}'s size, shown at ${Math.round(scale * 100)}%`}>
          {size ? `${size.cols}×${size.rows}` : '—'}
        </span>
        <IconButton
          title={
            wraps
              ? `Showing the ${computerWord}’s screen wrapped to this phone — tap for the screen as it is`
              : `Wrap the ${computerWord}’s lines to this phone’s width (read at 13px)`
          }
          aria-label="Wrap to screen"
          aria-pressed={wraps}
          onClick={toggleWraps}
        >
          <WrapText size={20} />
        </IconButton>
        {!wraps && (
          <>
            <IconButton title="Zoom out" onClick={() => changeZoom(Math.max(fitScale, scale / ZOOM_STEP))}>
              <ZoomOut size={20} />
            </IconButton>
            <IconButton title="Fit width" onClick={() => changeZoom(null)}>
              <MoveHorizontal size={20} />
            </IconButton>
            <IconButton title="Zoom in" onClick={() => changeZoom(Math.min(MAX_SCALE, scale * ZOOM_STEP))}>
              <ZoomIn size={20} />
            </IconButton>
          </>
        )}
        <i />
        <IconButton title="Page up" onClick={() => turnPage(-1)}>
          <ChevronsUp size={20} />
        </IconButton>
        <IconButton title="Page down" onClick={() => turnPage(1)}>
          <ChevronsDown size={20} />
        </IconButton>
        <IconButton title="Scroll to the end" onClick={() => link?.scrollToEnd()}>
          <ArrowDownToLine size={20} />
        </IconButton>
      </div>
      <div className={styles.frame}>
        <div ref={area} className={styles.area} data-wraps={wraps || undefined} {...touches}>
          {link && !wraps && isDrawn && natural.width > 0 && (
            <PhoneTerminalHistory link={link} natural={natural} scale={scale} room={room.height} />
          )}
          <div
            className={styles.box}
            style={{ width: natural.width * scale || undefined, height: natural.height * scale || undefined }}
          >
            {/* Before the first screen, there would be a cursor alone. */}
            <div
              ref={host}
              className={styles.host}
              style={{ transform: `scale(${scale})`, visibility: size ? undefined : 'hidden' }}
            />
          </div>
        </div>
        {link && wraps && size && <PhoneTerminalFold area={fold} link={link} />}
        {children}
      </div>
    </>
  )
}

function useTerminalState(link: TerminalLink | null) {
  const [state, setState] = useState(NOTHING)
  useEffect(() => {
    if (!link) return setState(NOTHING)
    const take = ({ status, size }: TerminalState) =>
      setState(before => (before.status === status && before.size === size ? before : { status, size }))
    take(link.state.getState())
    return link.state.subscribe(take)
  }, [link])
  return state
}

/** Of what the emulator draws, before it is scaled. */
function useNaturalSize(link: TerminalLink | null, host: RefObject<HTMLDivElement | null>): Size {
  const [size, setSize] = useState(NO_SIZE)
  useLayoutEffect(() => {
    const screen = link && host.current!.querySelector<HTMLElement>('.xterm-screen')
    if (!screen) return
    const measure = () => {
      const { offsetWidth: width, offsetHeight: height } = screen
      if (width > 0) setSize(before => (isSame(before, { width, height }) ? before : { width, height }))
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(screen)
    return () => observer.disconnect()
  }, [link, host])
  return size
}

function useInnerSize(area: RefObject<HTMLElement | null>): Size {
  const [size, setSize] = useState(NO_SIZE)
  useLayoutEffect(() => {
    const element = area.current!
    const measure = () => {
      const next = { width: element.clientWidth, height: element.clientHeight }
      setSize(before => (isSame(before, next) ? before : next))
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [area])
  return size
}

const isSame = (one: Size, other: Size) => one.width === other.width && one.height === other.height

interface TouchOptions {
  scale: number
  onPinch(scale: number): void
  /** Forward in the history by so many rows. */
  onScroll(rows: number): void
}

/** Two fingers zoom. One moves the terminal in its place, and at the edges scrolls in its history. */
function useTouches({ scale, onPinch, onScroll }: TouchOptions) {
  const pinch = useRef<{ distance: number; scale: number } | null>(null)
  const swipeY = useRef<number | null>(null)
  const distanceOf = ({ touches }: TouchEvent) => {
    const [one, other] = [touches[0]!, touches[1]!]
    return Math.hypot(one.clientX - other.clientX, one.clientY - other.clientY)
  }
  return {
    onTouchStart(event: TouchEvent) {
      pinch.current = event.touches.length === 2 ? { distance: distanceOf(event), scale } : null
      swipeY.current = event.touches.length === 1 ? event.touches[0]!.clientY : null
    },
    onTouchMove(event: TouchEvent) {
      if (pinch.current && event.touches.length === 2) {
        onPinch((pinch.current.scale * distanceOf(event)) / pinch.current.distance)
        return
      }
      if (swipeY.current === null) return
      const { clientY } = event.touches[0]!
      const area = event.currentTarget
      const before = area.scrollTop
      area.scrollTop = before + swipeY.current - clientY
      const rows = Math.trunc((clientY - swipeY.current) / (SWIPE_ROW_PX * scale))
      if (area.scrollTop === before && rows === 0) return
      if (area.scrollTop === before) onScroll(-rows)
      swipeY.current = clientY
    },
    onTouchEnd() {
      pinch.current = null
      swipeY.current = null
    },
  }
}

const CURSOR_MARGIN_CELLS = 4

/** Keeps the cursor in sight when the terminal is larger than its place. A scale of null leaves it alone. */
function useFollowedCursor(
  link: TerminalLink | null,
  area: RefObject<HTMLElement | null>,
  natural: Size,
  scale: number | null,
): void {
  const last = useRef('')
  const follow = useEffectEvent(() => {
    if (!link || scale === null) return
    const { buffer, cols, rows } = link.emulator
    const { viewportY, baseY, cursorX, cursorY } = buffer.active
    const view = area.current!
    const { endings } = link.state.getState()
    // Programs that ask something leave it anywhere. What they ask stands at the end.
    const isHidden = emulatorInternals(link.emulator)?.cursorHidden === true
    const row = isHidden ? lastWrittenRow(link.emulator) : cursorY
    const place = isHidden ? `${row}` : `${row} ${cursorX}`
    const seen = `${place} ${scale} ${view.clientHeight} ${view.scrollHeight} ${endings}`
    if (viewportY !== baseY || seen === last.current) return
    last.current = seen
    const width = (natural.width / cols) * scale
    const height = (natural.height / rows) * scale
    const [x, y] = [cursorX * width, row * height]
    const margin = CURSOR_MARGIN_CELLS * width
    const isBeside = x - view.scrollLeft < margin || x + width > view.scrollLeft + view.clientWidth - margin
    if (isBeside && !isHidden) view.scrollLeft = Math.max(0, x - view.clientWidth / 3)
    if (y < view.scrollTop || y + height > view.scrollTop + view.clientHeight) {
      view.scrollTop = Math.max(0, y - (isHidden ? view.clientHeight - height : view.clientHeight / 2))
    }
  })
  // The phone's keyboard has come, or the person has turned the phone.
  useLayoutEffect(() => follow())
  useEffect(() => link?.state.subscribe(() => follow()), [link])
}

function lastWrittenRow(emulator: TerminalLink['emulator']): number {
  let row = emulator.rows - 1
  while (row > 0 && screenRowText(emulator, row).trim() === '') row--
  return row
}
