/*
 * Draws a finished layout as lines, notes and pills, and sets a card beside the hovered pill.
 * Everything inside the drawing uses layout units and is enlarged by one CSS transform, while the
 * outer box takes the enlarged size itself, since a transform doesn't change the room an element
 * takes up. The card stands outside the drawing, so it keeps its size at any zoom and its pill's
 * position is multiplied by the zoom first. Hovering renders the canvas again, but not the
 * memoized lines.
 */
import { memo, type ReactNode, useCallback, useLayoutEffect, useMemo, useRef } from 'react'
import type { BoardState } from '../../../../shared/organisation/board'
import {
  AROUND_NODE_HEIGHT,
  type AroundMapLayout,
  FOREST_NODE_HEIGHT,
  type ForestMapLayout,
  MAP_PADDING,
} from '../../../../shared/organisation/map'
import type { SessionEntry } from '../../../../shared/records/lists'
import { placeCard } from './card-place'
import { type MapLine, mapLines } from './edge-paths'
import styles from './map-canvas.module.css'
import { type FindMark, MapPill } from './map-pill'
import { type NodeActions, usePresses } from './presses'

interface MapCanvasProps extends NodeActions {
  /** The page is in front. */
  active: boolean
  layout: ForestMapLayout | AroundMapLayout
  sessions: ReadonlyMap<string, SessionEntry>
  /** Which session each of them stands under, in words. */
  parents: ReadonlyMap<string, string>
  stateOf(id: string): BoardState
  zoom: number
  hoverId: string | null
  /** About the session under the pointer. */
  card: ReactNode
  /** The session that is shown beside the map. */
  openId: string | null
  /** What a search found; null without one. */
  found: ReadonlySet<string> | null
  currentFound: string | null
}

/** Draws a layout: a pill for each session, and who belongs to whom. */
export function MapCanvas(props: MapCanvasProps) {
  const { active, layout, sessions, stateOf, zoom, hoverId, card, openId, found, currentFound } = props
  const shownIds = useMemo(() => new Set(layout.nodes.map(node => node.id)), [layout])
  // True only for sessions of the present layout, and only while the page is in front. The
  // function stays the same until one of the two changes.
  const isPressable = useCallback((id: string) => active && shownIds.has(id), [active, shownIds])
  const { pill, dropWaiting } = usePresses(props, isPressable)
  // The same array has to come back while the layout stays the same object, or the memo of Lines
  // would be of no use.
  const lines = useMemo(() => mapLines(layout), [layout])
  const centerId = 'centerId' in layout ? layout.centerId : null
  // Pills are centred on their y, and the paths were reckoned with the height for their kind of
  // layout, so the two must agree for lines to meet the edges of pills.
  const height = centerId === null ? FOREST_NODE_HEIGHT : AROUND_NODE_HEIGHT
  const markOf = (id: string): FindMark => {
    // A search that found nothing marks no pill; otherwise each pill would count as 'other'.
    if (!found || found.size === 0) return 'none'
    if (id === currentFound) return 'current'
    return found.has(id) ? 'match' : 'other'
  }
  // The hovered session may have left the layout meanwhile; then there is neither a card nor a hot
  // line. Hot lines are drawn a second time, over the plain ones, which stay untouched.
  const hovered = hoverId === null ? undefined : layout.nodes.find(node => node.id === hoverId)
  return (
    <div
      className={styles.canvas}
      data-around={centerId !== null}
      style={{ width: layout.width * zoom, height: layout.height * zoom }}
      onContextMenuCapture={dropWaiting}
    >
      <div
        className={styles.drawing}
        style={{ width: layout.width, height: layout.height, transform: `scale(${zoom})` }}
      >
        <svg className={styles.lines} width={layout.width} height={layout.height} aria-hidden>
          <Lines lines={lines} />
          {lines
            .filter(({ from, to }) => hovered && (from === hoverId || to === hoverId))
            .map(line => (
              <path key={keyOf(line)} data-kind={line.kind} data-hot d={line.path} />
            ))}
        </svg>
        <Notes layout={layout} />
        {layout.nodes.map(({ id, x, y, width }) => {
          // A node can be there without its entry; its pill then shows the id as its name.
          const session = sessions.get(id)?.session
          return (
            <MapPill
              key={id}
              id={id}
              x={x}
              y={y}
              width={width}
              height={height}
              name={session?.name ?? id}
              state={stateOf(id)}
              remoteHost={session?.remote?.host}
              remoteCwd={session?.remote?.cwd}
              parent={props.parents.get(id)}
              isCenter={id === centerId}
              isOpen={id === openId}
              findMark={markOf(id)}
              {...pill}
            />
          )
        })}
      </div>
      {hovered && card && (
        <CardBeside left={hovered.x * zoom} right={(hovered.x + hovered.width) * zoom} y={hovered.y * zoom}>
          {card}
        </CardBeside>
      )}
    </div>
  )
}

/**
 * The kind belongs to the key because two sessions can be joined by lines of different kinds.
 */
const keyOf = ({ from, to, kind }: MapLine) => `${from} ${to} ${kind}`

/** They are many, and stay as they are while the pointer goes from pill to pill. */
const Lines = memo(function Lines({ lines }: { lines: readonly MapLine[] }) {
  return lines.map(line => <path key={keyOf(line)} data-kind={line.kind} d={line.path} />)
})

function Notes({ layout }: { layout: ForestMapLayout | AroundMapLayout }) {
  // Only a layout around a session has a centerId. In the other kind, looseTop is compared with
  // null because 0 would be a valid height.
  if (!('centerId' in layout)) {
    return (
      layout.looseTop !== null && (
        <span className={styles.note} style={{ left: MAP_PADDING, top: layout.looseTop - 18 }}>
          Not in a tree
        </span>
      )
    )
  }
  const { aboveNote, belowNotes } = layout
  return (
    <>
      {aboveNote && (
        <span
          className={`${styles.note} ${styles.centered}`}
          style={{ left: aboveNote.x, top: aboveNote.y - 8 }}
        >
          +{aboveNote.count} above
        </span>
      )}
      {belowNotes.map(({ id, count, x, y }) => (
        <span key={id} className={styles.note} style={{ left: x, top: y - 7 }}>
          +{count} below
        </span>
      ))}
    </>
  )
}

/**
 * Already multiplied by the zoom: a pill at x 20 with a width of 160 has left 40 and right 360 at
 * zoom 2, and its card starts at 370 if there is room.
 */
interface CardBesideProps {
  /** The ends and the middle of its pill. */
  left: number
  right: number
  y: number
  children: ReactNode
}

/** Stands beside its pill, within what is in sight. */
function CardBeside({ left, right, y, children }: CardBesideProps) {
  const card = useRef<HTMLDivElement>(null)
  // What it says grows after it has come.
  useLayoutEffect(() => {
    // Without a dependency list this measures after each render, and before the browser paints, so
    // the card isn't seen in its old place. Writing the style directly avoids another render.
    const { style, offsetWidth: width, offsetHeight: height, offsetParent } = card.current!
    // The parent of the box that the card is positioned in is taken as the area that scrolls. An
    // element put between the two would yield the wrong scroll offsets and size.
    const area = offsetParent!.parentElement!
    const view = {
      left: area.scrollLeft,
      top: area.scrollTop,
      width: area.clientWidth,
      height: area.clientHeight,
    }
    const place = placeCard({ left, right, y }, { width, height }, view)
    style.left = `${place.left}px`
    style.top = `${place.top}px`
  })
  return (
    <div ref={card} className={styles.card} role="tooltip">
      {children}
    </div>
  )
}
