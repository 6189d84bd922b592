/*
 * Joins the parts of the map on one page. `useMap` gives the scope and either a layout to draw or
 * null, which puts the related list in the map's place. Centring a pill, the toolbar and the way
 * back change the scope through `setMapScope`, and the history hook records the change afterwards.
 * The zoom is worked out before the find and scroll hooks, which take it. Hover and the peeked
 * session are kept here and passed down, so that the canvas, the card and the panel agree on them.
 */
import {
  type MouseEvent,
  type RefObject,
  useCallback,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import type { MapNode } from '../../../shared/organisation/map'
import { MAP_TAB_ID } from '../../../shared/organisation/page-tab-ids'
import { entriesForFilter } from '../../../shared/organisation/related-parts'
import { MAX_LINKED_SESSIONS } from '../../../shared/organisation/session-links'
import { readModel, useWindow } from '../model/model'
import { onScreenSessionIds, viewedSessionId } from '../model/on-screen'
import { useAllSessionScreenStatuses } from '../model/pushed/screen-status'
import { setMapScope } from '../model/tabs/map-tab'
import { requestPageSessionMenu } from '../session-parts/menu/page-session-menu'
import { useBoardPeeks } from '../session-parts/peek/peeks'
import { SessionPeekPanel } from '../session-parts/peek/session-peek-panel'
import { usePeekedSession } from '../session-parts/peek/use-peeked-session'
import { menuPointOf } from '../ui/layers/menu-point'
import { Page, type PageProps } from '../ui/page/page'
import { MapCanvas } from './canvas/map-canvas'
import { MapNodeCard } from './canvas/node-card'
import { scrollToMapNode } from './find'
import { useMapHistory } from './history'
import { BESIDE_CLICK, GO_CLICK } from './keys'
import styles from './map-page.module.css'
import { type EscapeStep, RelatedList } from './related/related-list'
import { MapFind } from './toolbar/map-find'
import { MapBack, MapToolbar } from './toolbar/map-toolbar'
import { MapZoomControls } from './toolbar/zoom-controls'
import { useMapFind } from './use-find'
import { useMap } from './use-map'
import { useMapKeys } from './use-map-keys'
import { useNodeCard } from './use-node-card'
import { useMapZoom } from './zoom'

const LIST_HINT = 'Click a session to go there · Esc goes back to the session tab'
const MAP_HINT = `Click a session to open it beside the map · ${GO_CLICK} or Enter to go to session · ${BESIDE_CLICK} to open it side by side · Double-click to center the map on it · Right-click for its menu · Esc goes back to the session tab`

/** How the sessions belong together: all of them, or those around one. */
export function MapPage(props: PageProps) {
  const { active, onBack, onShowSessions } = props
  const area = useRef<HTMLDivElement>(null)
  const findField = useRef<HTMLInputElement>(null)
  // Filled by the related list while it is mounted and null otherwise, so `leave` can ask the list
  // first without knowing what is open in it.
  const escapeStep = useRef<EscapeStep>(null)
  const map = useMap(useViewWidth(area))
  const { scope, index, center, tree, layout, relations, workspaces } = map
  const isMap = layout !== null
  const viewedId = useWindow(viewedSessionId)

  const { statuses } = useAllSessionScreenStatuses(active)
  // A session without a known status counts as idle. The callback changes with the statuses, so
  // whatever depends on it sees new ones.
  const stateOf = useCallback((id: string) => statuses.get(id)?.state ?? 'idle', [statuses])
  const { zoom, zoomByKey } = useMapZoom(area, active && isMap)
  const find = useMapFind(area, layout?.nodes, index, zoom)
  useMiddleInSight(area, layout?.nodes, center?.session.id ?? null, viewedId, zoom)
  const history = useMapHistory(scope, setMapScope, id => index.has(id))

  // Holds an id and not an entry, so a session that has gone since simply yields no entry in the
  // lookup below.
  const [hoverId, setHoverId] = useState<string | null>(null)
  // Nobody tells it when the pointer leaves what can't be seen any more.
  if (!active && hoverId !== null) setHoverId(null)
  const hovered = hoverId === null ? undefined : index.get(hoverId)
  const card = useNodeCard({ active, entry: hovered, relations, workspaces, statuses })
  const [peekedId, setPeekedId] = usePeekedSession(MAP_TAB_ID, active && isMap, id => index.has(id))
  const peeked = peekedId === null ? undefined : index.get(peekedId)

  // Empty while the map is shown. The list needs peeks for every related session, whatever its
  // filter hides, while the map needs them for the open panel at most.
  const listedIds = useMemo(
    () => (isMap ? [] : entriesForFilter(tree, 'all').map(({ session }) => session.id)),
    [isMap, tree],
  )
  const peekedIds = useMemo(() => (peekedId === null ? listedIds : [peekedId]), [peekedId, listedIds])
  const peeks = useBoardPeeks(peekedIds, active)

  const go = (id: string) => {
    // Closes the panel first, so that it isn't still open when the map is shown again.
    setPeekedId(null)
    onShowSessions([id])
  }
  const showBeside = (id: string) => {
    // Reads the model at the moment of the press. Taking the id out first keeps it from appearing
    // twice: A and B on screen with A pressed gives B, A.
    const others = onScreenSessionIds(readModel()).filter(other => other !== id)
    // The pressed session goes last and the cut keeps the end, so when there are too many, the
    // earliest ones on screen give way and never the pressed one.
    onShowSessions([...others, id].slice(-MAX_LINKED_SESSIONS))
  }
  const putInMiddle = (id: string) => {
    // The pills move under a pointer that stays still, so the old hover would point at the wrong
    // place.
    setHoverId(null)
    setMapScope({ around: id, view: 'map' })
  }
  const closePeek = () => {
    setPeekedId(null)
    // Waits a frame so that the panel can go before its pill takes the keyboard. `peekedId` is
    // still the old id in this closure, although the state was just set to null. The id is escaped
    // because it stands inside a selector.
    requestAnimationFrame(() =>
      area.current?.querySelector<HTMLElement>(`[data-map-node="${CSS.escape(peekedId!)}"]`)?.focus(),
    )
  }
  const leave = () => {
    // Leaves in steps: whatever the list can close or clear, then the panel, and the page itself
    // last. With a panel open on the map, the first call closes it and the second goes back.
    if (escapeStep.current?.()) return
    if (peekedId === null) onBack()
    else closePeek()
  }
  const openMenu = (event: MouseEvent) => {
    // The press may land on anything inside a pill, so the search goes upwards. Empty ground has
    // no pill above it and ends here.
    const sessionId = (event.target as Element).closest<HTMLElement>('[data-map-node]')?.dataset['mapNode']
    if (!sessionId) return
    setHoverId(null)
    requestPageSessionMenu({ ...menuPointOf(event), sessionId })
  }
  // What had the keyboard may be gone: a row that was removed, a session that was closed, the last way back.
  useEffect(() => {
    // Runs after every render, as there is no dependency list. It steps in when the focus has
    // fallen back to the body or sits on a disabled control; focus elsewhere stays untouched.
    // Without it, keys would no longer reach the page. `preventScroll` keeps the map where it is.
    const page = area.current!.closest<HTMLElement>('[data-map-page]')!
    const isLost = document.activeElement?.matches('body, :disabled')
    if (active && isLost) page.focus({ preventScroll: true })
  })
  useMapKeys(area, active, {
    onBack: history.goBack,
    // The find field is mounted with the map alone. With the list shown there is nothing to
    // select, and the answer is false.
    onFind() {
      findField.current?.select()
      return findField.current !== null
    },
  })

  // Undefined when there is no way back, and the button then gets no label. Null when the way
  // leads to the whole map, which becomes “All sessions” below.
  const backName =
    history.back?.around && (index.get(history.back.around)?.session.name ?? 'the session before')
  return (
    <Page
      title="Map"
      data-map-page
      style={{ containerType: 'inline-size' }}
      icon={<MapBack label={history.back && (backName || 'All sessions')} onBack={history.goBack} />}
      beside={
        <MapToolbar
          {...map}
          viewedId={viewedId}
          onScope={setMapScope}
          find={isMap && <MapFind field={findField} {...find.field} />}
        />
      }
      {...props}
      onBack={leave}
    >
      <div className={styles.layout}>
        <div className={styles.row}>
          {/* It keeps its place, and with it how far it is scrolled. */}
          {/* biome-ignore lint/a11y/noStaticElementInteractions: the sessions in it are the buttons */}
          <div ref={area} className={styles.area} hidden={!isMap} onContextMenu={openMenu}>
            {layout && layout.nodes.length > 0 && (
              <MapCanvas
                active={active}
                layout={layout}
                sessions={index}
                parents={map.parents}
                stateOf={stateOf}
                zoom={zoom}
                hoverId={hoverId}
                card={card && <MapNodeCard model={card} />}
                openId={peekedId}
                found={find.found}
                currentFound={find.current}
                onHover={setHoverId}
                onGo={go}
                onPeek={setPeekedId}
                onBeside={showBeside}
                onCenter={putInMiddle}
              />
            )}
            {layout?.nodes.length === 0 && <p className={styles.empty}>No sessions yet.</p>}
          </div>
          {/* It starts afresh each time the page comes back. */}
          {center && !isMap && active && (
            <RelatedList
              key={center.session.id}
              {...map}
              owner={center}
              peeks={peeks}
              onShowSessions={onShowSessions}
              escapeStep={escapeStep}
            />
          )}
          {peeked && (
            <SessionPeekPanel
              session={peeked.session}
              state={stateOf(peeked.session.id)}
              lastOutputAt={peeks.get(peeked.session.id)?.lastOutputAt}
              onClose={closePeek}
              onGoToSession={go}
            />
          )}
        </div>
        <footer className={styles.foot}>
          <span className="truncate">{isMap ? MAP_HINT : LIST_HINT}</span>
          {isMap && <MapZoomControls zoom={zoom} onZoom={zoomByKey} />}
        </footer>
      </div>
    </Page>
  )
}

/** Scrolls to what comes into the middle, and on the map of all sessions to what was there or on screen before. */
function useMiddleInSight(
  area: RefObject<HTMLElement | null>,
  nodes: readonly MapNode[] | undefined,
  centerId: string | null,
  viewedId: string | null,
  zoom: number,
): void {
  // Starts with the viewed session if nothing is in the middle, so the map of all sessions first
  // opens at that one.
  const last = useRef(centerId ?? viewedId)
  // An effect event reads the newest nodes and zoom without being run again by them. Otherwise
  // each zoom step would pull the map back to its middle.
  const scroll = useEffectEvent(() => {
    // Going from A in the middle to all sessions scrolls to A, since `last` still holds it.
    // Afterwards `last` is null, and a later run without a middle finds no node and leaves the
    // scroll position alone.
    const node = nodes?.find(({ id }) => id === (centerId ?? last.current))
    if (node) area.current!.scrollTo(scrollToMapNode(node, zoom, area.current!))
    last.current = centerId
  })
  // Part of the dependencies because the middle can stay the same while the list gives way to the
  // map, which then has to be scrolled.
  const isMap = nodes !== undefined
  // biome-ignore lint/correctness/useExhaustiveDependencies: it happens with each new middle
  useLayoutEffect(() => scroll(), [centerId, isMap])
}

/**
 * Stands in for the first render, before there is an element to measure.
 */
const FIRST_WIDTH = 1000
/**
 * A narrower box counts as this wide: 200 px are reported as 320.
 */
const LEAST_WIDTH = 320

/** How much of the map can be seen at once, from left to right. */
function useViewWidth(area: RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(FIRST_WIDTH)
  useLayoutEffect(() => {
    const box = area.current!
    const measure = () => {
      // While something else has its place, it has none.
      if (box.clientWidth > 0) setWidth(Math.max(LEAST_WIDTH, box.clientWidth))
    }
    // Measures within the layout effect, so the real width is known before the first paint; the
    // observer then follows later changes.
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(box)
    return () => observer.disconnect()
  }, [area])
  return width
}
