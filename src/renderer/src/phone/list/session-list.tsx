/*
 * Draws the phone's list of sessions with its search, status filter, layout choice and folding.
 * The answer in `data` and the stored view become one flat array of lines, made by search, tree or
 * plain list in that order of preference, and each line is drawn as a row, a divider or a folder
 * head. Layout, folds, filter and scroll places live in the shared store and outlast this
 * component, while the search text and the sessions being renamed or ended are its own state.
 * Changes go up through the callbacks, and new data comes back down.
 */
import { ChevronDown, ChevronRight, ChevronsDownUp, ChevronsUpDown, Folder, Search, X } from 'lucide-react'
import {
  type FormEvent,
  Suspense,
  startTransition,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import type { PhoneSessionRow, PhoneSessionsResponse } from '../../../../shared/phone/sessions'
import { Button, IconButton } from '../../ui/button'
import { SUBMENU_ATTRIBUTE } from '../../ui/layers/close-on-outside'
import { useClosedByBack } from '../../ui/layers/keyboard'
import { Menu, MenuHeading, MenuItem } from '../../ui/layers/menu'
import { type MenuPoint, menuPointBelow } from '../../ui/layers/menu-point'
import { computerWord } from '../../ui/mac'
import { FilterPill } from '../../ui/marks/labels'
import { LatePart } from '../app/late-part'
import { smallPart } from '../app/lazy-part'
import { closeMemo, openMemo, usePlace } from '../app/navigation'
import { PhoneEndSheet } from './end-sheet'
import {
  countStates,
  type ListLine,
  listedSessions,
  listLines,
  type StatusFilter,
  searchLines,
  treeLines,
  waitingUnlisted,
} from './list-model'
import { chooseLayout, foldParts, type ListLayout, setFilter, useListView } from './list-view'
import { PhoneRenameBar } from './rename-bar'
import { SessionRowMenu } from './row-menu'
import styles from './session-list.module.css'
import { RowIcon, SessionDot } from './session-marks'
import { SessionRow } from './session-row'

/**
 * Loaded on its own when it is first drawn, which is why it stands inside a Suspense below.
 */
const PhoneMemoPanel = smallPart(() => import('../memo/memo-panel'))

interface SessionListProps {
  /** Null before the first answer. */
  data: PhoneSessionsResponse | null
  activeId: string | null
  /**
   * Governs more than the name: without it a row has no menu, so no pin, move, memo or end either,
   * and an open memo can't be written to.
   */
  canRename: boolean
  onOpen(session: PhoneSessionRow): void
  onRenamed(id: string, name: string): void
  onEnded(id: string): void
  onChanged(): Promise<void>
}

export function SessionList(props: SessionListProps) {
  const { data, activeId, canRename, onOpen } = props
  const view = useListView()
  // Null means that no search is open, while an empty string is an open search with nothing typed
  // yet. Tests must therefore compare with null.
  const [query, setQuery] = useState<string | null>(null)
  const [renamingId, setRenamingId] = useState<string | null>(null)
  const memo = usePlace(place => place.memo)
  // Found anew in each answer, so the memo panel goes when its session leaves the list. A memo not
  // marked isInList is not drawn here.
  const memoSession = memo?.isInList && data?.sessions.find(({ id }) => id === memo.sessionId)
  // Keeps the row as it was when End was chosen. Whether the session still exists is checked
  // against the newest data where the sheet is drawn.
  const [ending, setEnding] = useState<PhoneSessionRow | null>(null)
  const isSearching = query !== null
  // Active during a search alone, so at other times going back is left to others.
  useClosedByBack(() => setQuery(null), isSearching)
  // A search looks through all sessions. The stored filter is merely passed over, not cleared, so
  // it applies again when the search closes.
  const filter = isSearching ? null : view.filter
  const tree = data && view.layout === 'tree' ? treeLines(data, filter) : null
  const found = data && isSearching ? searchLines(data, query) : null
  // The order matters: a search wins over both layouts. An empty result is an array and not null,
  // so "nothing found" does not fall through to the full list.
  const lines = found ?? tree ?? (data ? listLines(data, view.folded, filter) : [])
  // Empty during a search, which also takes the strip of waiting sessions off the screen.
  const unlisted = data && !isSearching ? waitingUnlisted(data) : []
  const drawn = useFirstRows(lines)
  // Asks about all the lines, not the drawn ones. Each filter is a view of its own, so changing it
  // places the scroll afresh.
  const scroller = useScrollMemory(lines.length > 0, isSearching ? null : (filter ?? 'all'))

  const openFirst = (event: FormEvent) => {
    // Without this the browser would submit the form and load the page anew.
    event.preventDefault()
    // Skips folder heads and dividers, so Go opens the topmost session. With no match it does
    // nothing.
    const first = found?.find(line => line.kind === 'row')
    if (first?.kind === 'row') onOpen(first.session)
  }
  // One id is held, so at most one session shows the rename bar. The bar takes the row's place in
  // the list, and choosing Rename on another row moves it there.
  const drawRow = (session: PhoneSessionRow, depth: number) =>
    renamingId === session.id ? (
      <PhoneRenameBar
        key={session.id}
        sessionId={session.id}
        name={session.name}
        onDone={name => {
          // Puts the row back first; the owner then learns the new name.
          setRenamingId(null)
          props.onRenamed(session.id, name)
        }}
        onCancel={() => setRenamingId(null)}
      />
    ) : (
      <SessionRow
        key={session.id}
        session={session}
        logo={data?.templateLogos?.[session.templateId ?? '']}
        isActive={session.id === activeId}
        depth={depth}
        onOpen={onOpen}
        onRename={canRename ? ({ id }) => setRenamingId(id) : undefined}
      >
        {canRename && (
          <SessionRowMenu
            session={session}
            folders={data?.allSessionFolders ?? []}
            onRename={({ id }) => setRenamingId(id)}
            onMemo={({ id }) => openMemo({ sessionId: id, isInList: true })}
            onEnd={setEnding}
            onChanged={props.onChanged}
          />
        )}
      </SessionRow>
    )

  return (
    <nav className={styles.list} aria-label="Sessions">
      <header className={styles.head}>
        <h2>All sessions {data && <span className={styles.count}>{listedSessions(data).length}</span>}</h2>
        {data && <PhoneListViewMenu view={tree ? 'tree' : 'list'} treeOffered={data.tree !== undefined} />}
        {!isSearching && <FoldAll lines={lines} />}
        {data && data.sessions.length > 0 && (
          <IconButton
            title={isSearching ? 'Close search' : 'Search sessions'}
            aria-pressed={isSearching}
            onClick={() => setQuery(isSearching ? null : '')}
          >
            {isSearching ? <X size={20} /> : <Search size={20} />}
          </IconButton>
        )}
      </header>
      {isSearching ? (
        <form className={styles.search} onSubmit={openFirst}>
          <Search size={18} aria-hidden />
          <input
            // biome-ignore lint/a11y/noAutofocus: the person has just asked for it
            autoFocus
            type="text"
            value={query}
            placeholder="Session, workspace or folder"
            aria-label="Search sessions"
            autoCapitalize="off"
            autoCorrect="off"
            autoComplete="off"
            spellCheck={false}
            enterKeyHint="go"
            onChange={event => {
              setQuery(event.target.value)
              // New matches start at the top. No listener notes scrolling during a search, so this
              // doesn't overwrite the place of the full list.
              scroller.current!.scrollTop = 0
            }}
          />
        </form>
      ) : (
        data &&
        listedSessions(data).length > 0 && (
          <PhoneStatusSummary
            counts={countStates(data, unlisted)}
            filter={view.filter}
            onFilter={setFilter}
          />
        )
      )}
      {data && unlisted.length > 0 && (
        <WaitingUnlisted waiting={unlisted} data={data} activeId={activeId} onOpen={onOpen} />
      )}
      <div ref={scroller} className={styles.rows} data-session-list>
        {drawn.map(line => {
          // A row is drawn by a plain function and not a component, so it can reach the rename and
          // end state directly.
          if (line.kind === 'row') return drawRow(line.session, line.depth)
          if (line.kind === 'divider') return <hr key={line.key} className={styles.divider} />
          return <FolderHead key={line.key} line={line} />
        })}
        <EmptyNote
          data={data}
          filter={filter}
          query={found ? query : null}
          isEmpty={lines.length === 0 && !(filter === 'waiting' && unlisted.length > 0)}
        />
      </div>
      {memoSession && (
        <Suspense fallback={<LatePart />}>
          <PhoneMemoPanel
            key={memoSession.id}
            sessionId={memoSession.id}
            name={memoSession.name}
            canWrite={canRename}
            onClose={closeMemo}
          />
        </Suspense>
      )}
      {/* The list may know that it has ended before the answer comes, or in its place. */}
      {ending && data?.sessions.some(({ id }) => id === ending.id) && (
        <PhoneEndSheet
          session={ending}
          onCancel={() => setEnding(null)}
          onEnded={id => {
            // Takes the sheet away before the owner hears of it, whether or not the list still has
            // the session by then.
            setEnding(null)
            props.onEnded(id)
          }}
        />
      )}
    </nav>
  )
}

interface WaitingUnlistedProps {
  waiting: readonly PhoneSessionRow[]
  data: PhoneSessionsResponse
  activeId: string | null
  onOpen(session: PhoneSessionRow): void
}

/** The way to reply threads and background sessions that ask something: no list has a row for them. */
function WaitingUnlisted({ waiting, data, activeId, onOpen }: WaitingUnlistedProps) {
  const rows = waiting.map(session => {
    // For a reply thread the parent's name says more than its own. A session without a parent in
    // the data is shown by its own name.
    const parent = data.sessions.find(({ id }) => id === session.threadOf)
    return (
      <button
        key={session.id}
        type="button"
        aria-current={session.id === activeId || undefined}
        onClick={() => onOpen(session)}
      >
        <SessionDot state={session.state} />
        <span className={styles.icon}>
          <RowIcon session={session} logo={data.templateLogos?.[session.templateId ?? '']} />
        </span>
        <span>
          <span className="truncate">{parent ? `In a thread of ${parent.name}` : session.name}</span>
          <span className="truncate">{session.question ?? 'Waiting for you'}</span>
        </span>
      </button>
    )
  })
  return <div className={styles.unlisted}>{rows}</div>
}

/** So many fill any phone. */
const FIRST_ROWS = 20
/**
 * Belongs to the module, so it is shared by all mounts and stays false until the page is loaded
 * again.
 */
let isPageNew = true

/** When the page has just come, the rows in sight don't wait for hundreds of others. */
function useFirstRows(lines: readonly ListLine[]): readonly ListLine[] {
  // A list that comes back later starts whole. That matters to the scroll memory too: with 20 rows
  // drawn, a place far down could not be reached.
  const [isWhole, setIsWhole] = useState(!isPageNew)
  const hasRows = lines.length > 0
  useEffect(() => {
    // An empty list leaves the limit in force, so it still holds when the first answer brings
    // rows.
    if (!hasRows) return
    isPageNew = false
    // As a transition the long render can be interrupted by a tap. With 300 lines, 20 are painted
    // first and all 300 follow.
    startTransition(() => setIsWhole(true))
  }, [hasRows])
  return isWhole ? lines : lines.slice(0, FIRST_ROWS)
}

/** The list is where it was when it comes back. What a search finds has no place of its own. */
function useScrollMemory(hasLines: boolean, shown: NonNullable<StatusFilter> | 'all' | null) {
  const scroller = useRef<HTMLDivElement>(null)
  // A layout effect, so the list is never painted at the top before it jumps to its place.
  useLayoutEffect(() => {
    const area = scroller.current!
    // Before there are lines the area has no height to scroll, and the stored place would be cut
    // to 0 and lost. Null stands for a search.
    if (!hasLines || shown === null) return
    // The filters share one place, which setFilter puts back to 0: going from "waiting" to "done"
    // starts at the top, while clearing the filter returns to where the full list was.
    const place = shown === 'all' ? 'scrollTop' : 'filteredTop'
    area.scrollTop = useListView.getState()[place]
    // Added after the place has been set, and removed before another view takes over, so one
    // view's scrolling isn't kept as that of another.
    const note = () => useListView.setState({ [place]: area.scrollTop })
    area.addEventListener('scroll', note, { passive: true })
    return () => area.removeEventListener('scroll', note)
  }, [hasLines, shown])
  return scroller
}

function FolderHead({ line }: { line: Extract<ListLine, { kind: 'folder' }> }) {
  const { title, folderId, fold, waiting } = line
  // A folder line without a fold is a plain caption that can't be tapped.
  if (!fold) return <h3 className={styles.caption}>{title}</h3>
  const Arrow = fold.isFolded ? ChevronRight : ChevronDown
  return (
    <button
      type="button"
      className={styles.fold}
      aria-expanded={!fold.isFolded}
      onClick={() => foldParts([fold.part], !fold.isFolded)}
    >
      <Arrow size={18} />
      {folderId !== null && <Folder size={18} />}
      <span className="truncate">{title}</span>
      {waiting > 0 && <span className={styles.waits}>· {waiting} waiting</span>}
    </button>
  )
}

function FoldAll({ lines }: { lines: readonly ListLine[] }) {
  // Takes the folds from the lines in view and not from the store, so folders that aren't listed
  // keep their state.
  const folds = lines.flatMap(line => (line.kind === 'folder' && line.fold ? line.fold : []))
  // Lines without anything to fold give no button.
  if (folds.length === 0) return null
  // One open folder is enough to make the button collapse: with two of three folded it folds the
  // third, and the next tap opens all three.
  const isAnyOpen = folds.some(({ isFolded }) => !isFolded)
  const Arrows = isAnyOpen ? ChevronsDownUp : ChevronsUpDown
  return (
    <IconButton
      title={isAnyOpen ? 'Collapse all folders' : 'Expand all folders'}
      onClick={() =>
        foldParts(
          folds.map(({ part }) => part),
          isAnyOpen,
        )
      }
    >
      <Arrows size={20} />
    </IconButton>
  )
}

/**
 * The hints are shown beneath the labels in the menu, and the label of the current view is also
 * the button's text.
 */
const VIEWS = [
  { view: 'list', label: 'List', hint: 'Every session, by session folder' },
  { view: 'tree', label: 'Tree', hint: 'Each session under the session that opened it' },
] as const

/**
 * `view` is the layout that is drawn, which need not be the saved one: with no tree to draw it is
 * "list". Choosing one saves it and redraws the list through the store.
 */
function PhoneListViewMenu({ view, treeOffered }: { view: ListLayout; treeOffered: boolean }) {
  const [at, setAt] = useState<MenuPoint | null>(null)
  // Both layouts have an entry in VIEWS, so this finds one. A new layout needs its entry here too.
  const { label } = VIEWS.find(choice => choice.view === view)!
  return (
    <>
      <Button
        kind="quiet"
        aria-label={`View: ${label}`}
        aria-haspopup="menu"
        aria-expanded={at !== null}
        {...{ [SUBMENU_ATTRIBUTE]: '' }}
        onClick={event => setAt(at ? null : menuPointBelow(event))}
      >
        {label}
        <ChevronDown size={16} />
      </Button>
      {at && (
        <Menu kind="phone-view" label="View" at={at} width={264} onClose={() => setAt(null)}>
          <MenuHeading>View</MenuHeading>
          {VIEWS.filter(choice => choice.view === 'list' || treeOffered).map(choice => (
            <MenuItem
              key={choice.view}
              checked={choice.view === view}
              onChoose={() => chooseLayout(choice.view)}
            >
              {choice.label}
              <small className={styles.hint}>{choice.hint}</small>
            </MenuItem>
          ))}
        </Menu>
      )}
    </>
  )
}

/**
 * `state` serves both as the key into the counts and as the filter's value. The order here is the
 * order on the screen.
 */
const PILLS = [
  { state: 'waiting', label: 'waiting', hint: 'waiting for you' },
  { state: 'error', label: 'error', hint: 'whose turn ended on an error' },
  { state: 'done', label: 'done', hint: 'finished and not viewed yet' },
] as const

interface StatusSummaryProps {
  counts: ReturnType<typeof countStates>
  filter: StatusFilter
  onFilter(next: StatusFilter): void
}

/**
 * Working sessions are counted as plain text at the end, since that state has no pill to filter
 * by.
 */
function PhoneStatusSummary({ counts, filter, onFilter }: StatusSummaryProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for forms
    <div className={styles.pills} role="group" aria-label="Session status">
      {PILLS.map(({ state, label, hint }) => {
        const isOn = filter === state
        // Spoken with the count, so 3 waiting sessions read "3 waiting — show only sessions
        // waiting for you". On a pill that is on, a tap sends null and shows all again.
        const action = isOn ? 'showing only these, tap to show all' : `show only sessions ${hint}`
        return (
          <FilterPill
            key={state}
            state={state}
            count={counts[state]}
            isOn={isOn}
            aria-label={`${counts[state]} ${label} — ${action}`}
            onClick={() => onFilter(isOn ? null : state)}
          >
            {label}
          </FilterPill>
        )
      })}
      <span className={styles.working}>{counts.working} working</span>
    </div>
  )
}

interface EmptyNoteProps {
  data: PhoneSessionsResponse | null
  filter: StatusFilter
  /** Null unless something was looked for. */
  query: string | null
  /**
   * The caller says no when the filter is "waiting" and the strip above has sessions, since "no
   * match" would contradict what is in sight there.
   */
  isEmpty: boolean
}

/**
 * The order of the checks decides the text: still loading, then no sessions at all, then nothing
 * for this search, then nothing for this filter.
 */
function EmptyNote({ data, filter, query, isEmpty }: EmptyNoteProps) {
  if (!data) return <p className={styles.note}>Loading sessions…</p>
  // Comes before isEmpty, so a computer without sessions is not explained by a search or a filter.
  if (data.sessions.length === 0) return <p className={styles.note}>No sessions on the {computerWord}.</p>
  if (!isEmpty) return null
  if (query !== null) return <p className={styles.note}>No session matches “{query.trim()}”.</p>
  // With neither search nor filter there is nothing to clear, so an empty list gets no note.
  if (filter === null) return null
  return (
    <div className={styles.note}>
      <p>No session matches the filter.</p>
      <Button onClick={() => setFilter(null)}>Clear filter</Button>
    </div>
  )
}
