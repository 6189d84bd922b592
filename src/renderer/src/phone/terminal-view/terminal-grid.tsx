/*
 * Shows a terminal on the phone, either scaled in an area that scrolls or folded to the phone's
 * width, with the buttons that choose between the two. Measured sizes and the person's kept
 * choices give one scale, which goes to the history, the drawn screen, the touches and `useSight`.
 * A change of zoom has `useSight` note the place first and only then sets the new scale. Swipes
 * and page steps move the view as far as it goes, and after that the terminal's history.
 */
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
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { IconButton } from '../../ui/button'
import { computerWord } from '../../ui/mac'
import styles from './phone-terminal.module.css'
import { useSight } from './sight'
import { PhoneTerminalFold } from './terminal-fold'
import { PhoneTerminalHistory, type Size } from './terminal-history'
import { FONT_SIZE, type TerminalLink, type TerminalState } from './terminal-link'
import { keepFits, keepWraps, keepZoom, MAX_SCALE, readFits, readWraps, readZoom, ZOOM_STEP } from './zoom'

/** A finger that goes so far, times the scale, scrolls by a row. */
const SWIPE_ROW_PX = 17
/** Smaller letters than these can't be read. */
const READABLE_PX = 8
/**
 * Stands for "not measured yet": with a width of 0 on either side, the scale to fit stays 1.
 */
const NO_SIZE: Size = { width: 0, height: 0 }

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
  const [wantsWraps, setWantsWraps] = useState(readWraps)
  const [fits, setFits] = useState(readFits)
  const size = useMacSize(link)

  // Fits the width by shrinking, never by enlarging: 1000 pixels of terminal in 390 of room give
  // 0.39.
  const fitScale = natural.width > 0 && room.width > 0 ? Math.min(1, room.width / natural.width) : 1
  // A kept zoom can be smaller than what fits now, as after the phone was turned. Then the fitting
  // scale wins.
  const scale = zoom === null ? fitScale : Math.max(fitScale, zoom)
  // At 0.39 the 13 pixel letters would be about 5 high, under the 8 that can be read. A zoom or a
  // tap on "Fit width" counts as the person's own choice and rules this out.
  const isTooSmall = size !== null && zoom === null && !fits && FONT_SIZE * scale < READABLE_PX
  const wraps = wantsWraps ?? isTooSmall
  // Null turns the following of the cursor off while the folded view, which scrolls by itself, is
  // shown.
  const sight = useSight({ link, area, natural, scale: wraps ? null : scale })
  const changeZoom = (next: number | null, spot: { x: number; y: number } | null = null) => {
    // Has to come before the new zoom: it reads the scroll place under the old scale, and the
    // layout effect in `useSight` restores it under the new one.
    sight.keep(spot)
    setZoom(next)
    keepZoom(next)
  }
  const toggleWraps = () => {
    // Left at true, this would keep the view that comes next from following the end.
    if (link) link.isReading = false
    // Negates what is shown, not what was chosen, so the first tap also works where the view came
    // from the size of the letters.
    setWantsWraps(!wraps)
    keepWraps(!wraps)
  }
  const fitWidth = () => {
    changeZoom(null)
    // Without this, a zoom of null with small letters would fold the screen at once instead of
    // fitting it.
    setFits(true)
    keepFits()
  }
  const touches = useTouches({
    scale,
    onPinch: (wanted, spot) => changeZoom(Math.min(MAX_SCALE, Math.max(fitScale, wanted)), spot),
    onScroll: rows => link?.scrollLines(rows),
    onMoved: sight.noteMove,
  })
  /** A screen that doesn't fit here is read through before the history goes on. */
  const turnPage = (direction: 1 | -1) => {
    // The fold's ref is set only while the fold is mounted, so this is the view that the person
    // sees.
    const view = fold.current ?? area.current!
    const before = view.scrollTop
    view.scrollTop += direction * view.clientHeight
    sight.noteMove()
    // The browser keeps `scrollTop` within its range, so an unchanged value means that the view
    // was already at that edge.
    if (view.scrollTop !== before || !link) return
    const { buffer, rows } = link.emulator
    const { active } = buffer
    const { viewportY } = active
    // One row of the page before stays in sight: a screen of 24 rows moves by 23.
    link.scrollLines(direction * (rows - 1))
    // Going back, one reads on from the bottom of the earlier page; going forward, from the top. A
    // program with its own history is only sent a wheel message, which leaves `viewportY` and so
    // the view where they are.
    if (active.viewportY !== viewportY) view.scrollTop = direction < 0 ? view.scrollHeight : 0
  }

  // The host stays mounted while the fold is shown, since the natural size is measured in it. Its
  // box gets the scaled size because a CSS transform doesn't change the room an element takes in
  // the layout.
  return (
    <>
      {/* The keyboard stays up. */}
      <div
        className={styles.tools}
        role="toolbar"
        aria-label="Size and place"
        onMouseDown={event => event.preventDefault()}
      >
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
            <IconButton title="Fit width" onClick={fitWidth}>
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
        <div
          ref={area}
          className={styles.area}
          data-wraps={wraps || undefined}
          onScroll={sight.noteScroll}
          {...touches}
        >
          {link && !wraps && size && natural.width > 0 && (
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

function useMacSize(link: TerminalLink | null) {
  const [size, setSize] = useState<TerminalState['size']>(null)
  useEffect(() => {
    if (!link) return setSize(null)
    const take = (state: TerminalState) => setSize(state.size)
    // A subscription reports only later changes, so a size that is already there is taken here.
    take(link.state.getState())
    return link.state.subscribe(take)
  }, [link])
  return size
}

/** Of what the emulator draws, before it is scaled. */
function useNaturalSize(link: TerminalLink | null, host: RefObject<HTMLDivElement | null>): Size {
  const [size, setSize] = useState(NO_SIZE)
  useLayoutEffect(() => {
    const screen = link && host.current!.querySelector<HTMLElement>('.xterm-screen')
    if (!screen) return
    const measure = () => {
      // Offset sizes leave out CSS transforms, so the scale that is derived from them can't feed
      // back into them.
      const { offsetWidth: width, offsetHeight: height } = screen
      // A width of 0 means that it isn't laid out, and the last size stays. Handing back the same
      // object for equal sizes spares a render.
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
  /** `spot` is between the fingers, in the area. */
  onPinch(scale: number, spot: { x: number; y: number }): void
  /** Forward in the history by so many rows. */
  onScroll(rows: number): void
  /** It stands elsewhere in its place. */
  onMoved(): void
}

/** Two fingers zoom. One moves the terminal in its place, and at the edges scrolls in its history. */
function useTouches({ scale, onPinch, onScroll, onMoved }: TouchOptions) {
  // Each move is reckoned from the start of the pinch, so no error adds up: fingers 100 pixels
  // apart at 0.5 that spread to 150 ask for 0.75.
  const pinch = useRef<{ distance: number; scale: number } | null>(null)
  const swipeY = useRef<number | null>(null)
  const distanceOf = ({ touches }: TouchEvent) => {
    const [one, other] = [touches[0]!, touches[1]!]
    return Math.hypot(one.clientX - other.clientX, one.clientY - other.clientY)
  }
  return {
    onTouchStart(event: TouchEvent) {
      // Any other number of fingers ends the pinch, and a swipe needs exactly one.
      pinch.current = event.touches.length === 2 ? { distance: distanceOf(event), scale } : null
      swipeY.current = event.touches.length === 1 ? event.touches[0]!.clientY : null
    },
    onTouchMove(event: TouchEvent) {
      if (pinch.current && event.touches.length === 2) {
        const { left, top } = event.currentTarget.getBoundingClientRect()
        const [one, other] = [event.touches[0]!, event.touches[1]!]
        const spot = {
          x: (one.clientX + other.clientX) / 2 - left,
          y: (one.clientY + other.clientY) / 2 - top,
        }
        onPinch((pinch.current.scale * distanceOf(event)) / pinch.current.distance, spot)
        return
      }
      if (swipeY.current === null) return
      const { clientY } = event.touches[0]!
      const area = event.currentTarget
      const before = area.scrollTop
      area.scrollTop = before + swipeY.current - clientY
      // Smaller letters need a shorter way: at a scale of 0.5, a row takes 8.5 pixels, so 20
      // pixels downwards are two rows back.
      const rows = Math.trunc((clientY - swipeY.current) / (SWIPE_ROW_PX * scale))
      // At an edge, `swipeY` stays until the way makes a whole row. Otherwise a slow finger would
      // never scroll the history.
      if (area.scrollTop === before && rows === 0) return
      if (area.scrollTop === before) onScroll(-rows)
      else onMoved()
      swipeY.current = clientY
    },
    onTouchEnd() {
      pinch.current = null
      swipeY.current = null
    },
  }
}
