import { create } from 'zustand'

export type SessionView = 'chat' | 'terminal'

/** A file of the Mac, or a document that its dock holds. */
export type FileTarget =
  | { sessionId: string; path: string; line?: number }
  | { dock: string; title: string; sessionId: string | null }

/** What a history entry shows over its session. Opened over one another, they take each other's entry. */
export const DOCK_PANEL_ENTRY = 'phone-dock-panel'
export const USAGE_ENTRY = 'phone-usage'
export const BOARD_ENTRY = 'phone-board'
export const RELATED_ENTRY = 'phone-related'
/** The list over a session, where it has no place beside it. */
export const DRAWER_ENTRY = 'phone-drawer'
const VIEW_ENTRIES = [DOCK_PANEL_ENTRY, USAGE_ENTRY, BOARD_ENTRY, RELATED_ENTRY, DRAWER_ENTRY] as const
export type ViewEntry = (typeof VIEW_ENTRIES)[number]

/** The notes on a session, over the session itself or in the list. */
export interface MemoTarget {
  sessionId: string
  isInList: boolean
}

/** Where the person is. All of it stands in the history, so Back always leads to what was there before. */
export interface Place {
  sessionId: string | null
  /** Null: as the session was seen last. */
  view: SessionView | null
  panel: ViewEntry | null
  memo: MemoTarget | null
  /** Lies over everything else. */
  file: FileTarget | null
}

const DOCK = 'dock'

function readPlace(): Place {
  const query = new URLSearchParams(location.search)
  const view = query.get('view')
  const entry: unknown = history.state
  const over = (typeof entry === 'object' ? entry : null) as Partial<Place> | null
  const panel = VIEW_ENTRIES.find(known => known === (over ? over.panel : entry)) ?? null
  return {
    sessionId: query.get('session'),
    view: view === 'chat' || view === 'terminal' ? view : null,
    panel: query.get('panel') === DOCK ? DOCK_PANEL_ENTRY : panel === DOCK_PANEL_ENTRY ? null : panel,
    memo: over?.memo ?? null,
    file: over?.file ?? null,
  }
}

export const usePlace = create<Place>(readPlace)

const update = () => usePlace.setState(readPlace())

let hasEnded = (_sessionId: string) => false

/** Whoever reads the list knows which sessions are no more. */
export function setEndedSessions(isEnded: typeof hasEnded): void {
  hasEnded = isEnded
}

/** A session that has ended leaves its place to the list, and so do the panels that only it has. */
const showsList = ({ sessionId, panel, memo }: Place) =>
  (sessionId === null || hasEnded(sessionId)) &&
  (panel === null || panel === DRAWER_ENTRY || panel === RELATED_ENTRY) &&
  (memo === null || hasEnded(memo.sessionId))

const BACK_SETTLES_MS = 300
let isGoingBack = false

/** As Back does, once: a second press comes before the page has arrived there, and would leave that, too. */
function goBack(steps = 1): void {
  if (isGoingBack) return
  isGoingBack = true
  setTimeout(() => {
    isGoingBack = false
  }, BACK_SETTLES_MS)
  history.go(-steps)
}

window.addEventListener('popstate', () => {
  const before = usePlace.getState()
  update()
  // Back from one list to the next would seem to do nothing.
  if (before.sessionId && showsList(before) && showsList(usePlace.getState())) history.back()
})

function write(address: string, state: unknown, replaces: boolean): void {
  if (replaces) history.replaceState(state, '', address)
  else history.pushState(state, '', address)
  update()
}

function sessionAddress(sessionId: string | null, view: SessionView | null): string {
  if (!sessionId) return '/'
  const query = new URLSearchParams({ session: sessionId })
  if (view) query.set('view', view)
  return `/?${query}`
}

/** A panel from which a session was opened is gone, save the board: Back leads there again. */
export function openSession(sessionId: string, view: SessionView | null): void {
  const { panel, memo, sessionId: below } = usePlace.getState()
  const isOver = (panel !== null && panel !== BOARD_ENTRY) || memo !== null
  // It would be there twice, and Back would seem to do nothing.
  if (isOver && memo === null && sessionId === below) closePanel()
  else write(sessionAddress(sessionId, view), null, isOver)
}

export const showView = (sessionId: string, view: SessionView) =>
  write(sessionAddress(sessionId, view), null, true)

/** An address of this page, such as an alert names it. */
export const openAddress = (address: string) => write(address, null, false)

export function openPanel(entry: ViewEntry): void {
  const { panel, memo, sessionId, view } = usePlace.getState()
  if (panel === entry) return
  const address = sessionAddress(sessionId, view)
  const dockMark = `${address === '/' ? '/?' : `${address}&`}panel=${DOCK}`
  write(entry === DOCK_PANEL_ENTRY ? dockMark : address, entry, panel !== null || memo !== null)
}

export function closePanel(): void {
  const { panel, memo, sessionId, view } = usePlace.getState()
  if (panel === null) return
  if (memo !== null) goBack(2)
  // The page began here.
  else if (history.state !== panel) write(sessionAddress(sessionId, view), null, true)
  else goBack()
}

/** The list over a session stays below it. */
export function openMemo(memo: MemoTarget): void {
  write(location.pathname + location.search, { memo, panel: usePlace.getState().panel }, false)
}

/** A file that another one names takes its place. */
export function openFile(file: FileTarget): void {
  write(location.pathname + location.search, { file }, usePlace.getState().file !== null)
}

export const closeFile = () => goBack()
export const closeMemo = () => goBack()

/** For what lies over the place and goes with it: Back calls `close`. Answers what does the same as Back. */
export function layOver(close: () => void): () => void {
  history.pushState(history.state, '')
  window.addEventListener('popstate', close, { once: true })
  return () => goBack()
}

/** Goes back, and does something once the page has arrived there. */
export function backAndThen(act: () => void): void {
  const go = () => {
    clearTimeout(timer)
    window.removeEventListener('popstate', go)
    act()
  }
  const timer = setTimeout(go, BACK_SETTLES_MS)
  window.addEventListener('popstate', go)
  history.back()
}
