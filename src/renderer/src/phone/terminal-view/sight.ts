import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { screenRowText } from '../../../../shared/emulator/emulator'
import { emulatorInternals } from '../../../../shared/emulator/internals'
import type { Size } from './terminal-history'
import type { TerminalLink } from './terminal-link'

const CURSOR_MARGIN_CELLS = 4

/** A place in the area, in pixels from its top left corner. */
interface Spot {
  x: number
  y: number
}

interface SightOptions {
  link: TerminalLink | null
  area: RefObject<HTMLElement | null>
  /** Of the terminal, unscaled. */
  natural: Size
  /** Null while the area isn't in sight. */
  scale: number | null
}

/**
 * What is in sight of a terminal that is larger than its place: the cursor, until a finger goes elsewhere. Whoever types or
 * goes to the end has the cursor again.
 */
export function useSight({ link, area, natural, scale }: SightOptions) {
  const last = useRef('')
  const lastEndings = useRef(0)
  /** Where it has scrolled to itself, from the left. */
  const ownLeft = useRef(0)
  const isReadingAside = useRef(false)
  /** What was at a spot before the size changed, from the terminal's lower left corner. */
  const kept = useRef<(Spot & { spot: Spot; scale: number; isPinched: boolean }) | null>(null)

  /** What two fingers have gone beyond the screen, less than a row. */
  const owedRows = useRef(0)

  const measure = ({ emulator }: TerminalLink, size: number) => {
    const { cursorX, cursorY } = emulator.buffer.active
    const width = (natural.width / emulator.cols) * size
    const height = (natural.height / emulator.rows) * size
    const written = lastWrittenRow(emulator)
    // Programs that ask something leave it anywhere. What they ask stands at the end.
    const isHidden = emulatorInternals(emulator)?.cursorHidden === true
    const row = isHidden ? written : cursorY
    const place = isHidden ? `${row}` : `${row} ${cursorX}`
    return {
      x: cursorX * width,
      y: row * height,
      end: (Math.max(row, written) + 1) * height,
      width,
      height,
      isHidden,
      place,
    }
  }
  const isEndInSight = (end: number, height: number) => {
    const { scrollTop, clientHeight, scrollHeight } = area.current!
    return scrollHeight <= clientHeight || end <= scrollTop + clientHeight + height / 2
  }
  /** A finger has moved it up or down. */
  const noteMove = () => {
    if (!link || scale === null) return
    const { end, height } = measure(link, scale)
    link.isReading = !isEndInSight(end, height)
  }
  const noteScroll = () => {
    const { scrollLeft, clientWidth } = area.current!
    if (!link || scale === null || Math.abs(scrollLeft - ownLeft.current) <= 1) return
    ownLeft.current = scrollLeft
    const { x, width } = measure(link, scale)
    isReadingAside.current = x < scrollLeft || x + width > scrollLeft + clientWidth
  }
  /** Called before the size changes: what is at this spot stays there. */
  const keep = (spot: Spot | null) => {
    if (scale === null) return
    const { scrollTop, scrollLeft, scrollHeight, clientHeight } = area.current!
    const at = spot ?? { x: 0, y: clientHeight / 2 }
    const [x, y] = [scrollLeft + at.x, scrollHeight - scrollTop - at.y]
    kept.current = { x, y, spot: at, scale, isPinched: spot !== null }
  }
  useLayoutEffect(() => {
    const before = kept.current
    kept.current = null
    if (!before || scale === null) return
    const view = area.current!
    const growth = scale / before.scale
    const top = view.scrollHeight - before.y * growth - before.spot.y
    view.scrollTop = top
    view.scrollLeft = before.x * growth - before.spot.x
    if (!before.isPinched || !link) return
    noteMove()
    // Where the screen ends, its history goes on.
    if (link.emulator.buffer.active.type === 'alternate') return
    const end = view.scrollHeight - view.clientHeight
    owedRows.current += (top - Math.min(Math.max(top, 0), end)) / measure(link, scale).height
    const rows = Math.trunc(owedRows.current)
    owedRows.current -= rows
    if (rows !== 0) link.scrollLines(rows)
    const { viewportY, baseY } = link.emulator.buffer.active
    // Whoever goes back to the whole screen from its end has the end again, in spite of parts of rows.
    if (growth < 1 && baseY - viewportY <= 2) link.scrollLines(baseY - viewportY)
  })

  const follow = useEffectEvent(() => {
    if (!link || scale === null || link.isRedrawing) return
    const { viewportY, baseY } = link.emulator.buffer.active
    const view = area.current!
    const { endings } = link.state.getState()
    if (endings !== lastEndings.current) isReadingAside.current = false
    lastEndings.current = endings
    const { x, y, end, width, height, isHidden, place } = measure(link, scale)
    if (link.isReading && isEndInSight(end, height)) link.isReading = false
    const seen = `${place} ${scale} ${view.clientHeight} ${view.scrollHeight} ${endings}`
    if (viewportY !== baseY || link.isReading || seen === last.current) return
    last.current = seen
    const margin = CURSOR_MARGIN_CELLS * width
    const isBeside = x - view.scrollLeft < margin || x + width > view.scrollLeft + view.clientWidth - margin
    if (isBeside && !isHidden && !isReadingAside.current) {
      // Where there is room, the line is in sight from its beginning.
      const isShort = x + width + margin <= view.clientWidth
      view.scrollLeft = isShort ? 0 : x - view.clientWidth / 3
      ownLeft.current = view.scrollLeft
    }
    if (end <= view.clientHeight) view.scrollTop = 0
    else if (y < view.scrollTop || y + height > view.scrollTop + view.clientHeight) {
      view.scrollTop = Math.max(0, y - (isHidden ? view.clientHeight - height : view.clientHeight / 2))
    }
  })
  // The phone's keyboard has come, or the person has turned the phone.
  useLayoutEffect(() => follow())
  useEffect(() => link?.state.subscribe(() => follow()), [link])
  return { noteMove, noteScroll, keep }
}

function lastWrittenRow(emulator: TerminalLink['emulator']): number {
  let row = emulator.rows - 1
  while (row > 0 && screenRowText(emulator, row).trim() === '') row--
  return row
}
