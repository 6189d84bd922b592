/*
 * Shows the search dialog: a field, a switch between file names and contents, the hits, and a
 * preview on top. Query, mode, hits and selection live in the shared search state; only the
 * previewed hit is kept here. Typing and switching go to that state, which searches and brings the
 * rows back by a new render. Keyboard focus stays in the field, whose keys move the selection and
 * take the selected row, while a click opens its row directly.
 */
import { FileText, Search, X } from 'lucide-react'
import { type KeyboardEvent, type ReactNode, useId, useLayoutEffect, useRef, useState } from 'react'
import type { ContentMatch, FoundFile, TextRange } from '../../../../shared/files'
import { openFileInEditor } from '../../open-outside'
import { openChatFileOutside } from '../../session-chat/desktop-transport'
import { useShortcutKeys } from '../../shortcuts/active-shortcuts'
import { formatModifier } from '../../shortcuts/format'
import { hasPrimaryModifier } from '../../shortcuts/platform-keys'
import { IconButton } from '../../ui/button'
import { Segments } from '../../ui/choices'
import { Dialog } from '../../ui/layers/dialog'
import { PathWords } from '../../ui/path-words'
import { Problem } from '../place'
import { FilePreview } from '../preview/file-preview'
import { KeyHint, ViewerFoot } from '../viewer'
import styles from './file-search.module.css'
import {
  closeFileSearch,
  type Hit,
  hitsOf,
  moveSelection,
  type SearchMode,
  setMode,
  setQuery,
  takeSelected,
  useSearch,
} from './search-state'
import { placesOf, truncateAroundMatch } from './snippet'

const WORDS = {
  files: { placeholder: 'Search files...', empty: 'Type to search for files...' },
  content: { placeholder: 'Search in files...', empty: 'Type to search file contents...' },
}

const MODES: { value: SearchMode; label: string }[] = [
  { value: 'files', label: 'Files' },
  { value: 'content', label: 'Content' },
]

/**
 * The dialog is mounted anew each time it opens, so its preview starts out empty and the field's
 * text is selected again, while the query comes back from the shared state.
 */
export const FileSearch = () => useSearch(state => state.isOpen) && <OpenSearch />

/** Finds files of the workspace in view by their names, and lines in them. */
function OpenSearch() {
  const search = useSearch()
  const { folder, mode, query, selected, isSearching, method, isCutShort, problem } = search
  const keysOf = useShortcutKeys()
  const field = useRef<HTMLInputElement>(null)
  const listId = useId()
  const [preview, setPreview] = useState<Hit | null>(null)
  // The selected index counts within this list, which is the file hits or the content hits
  // depending on the mode.
  const rows = hitsOf(search)
  // What was typed last is typed over.
  useLayoutEffect(() => field.current?.select(), [])

  // Used for a click, for Enter and from the preview. The search stays open when the editor took
  // the file, so that further hits can be opened.
  const open = async (row: Hit) => {
    // A folder is set whenever there are rows: openFileSearch doesn't open without one, and
    // changing it empties the hits.
    const isOpen = await openFileInEditor({ path: row.path, line: lineOf(row) }, folder!)
    // The notice that says why has a button, which must be in reach.
    if (!isOpen) closeFileSearch()
  }
  const takeKey = (event: KeyboardEvent) => {
    // While an input method is composing, Enter and the arrows belong to its list of candidates
    // and must not open a file or move the selection.
    if (event.nativeEvent.isComposing) return
    // Enter goes through takeSelected, which waits for a running search instead of taking a row
    // left from the text before. With the primary modifier the hit is previewed, otherwise opened.
    // A held Enter repeats, and those repeats are dropped so that one press takes one hit.
    if (event.key === 'ArrowDown') moveSelection(1)
    else if (event.key === 'ArrowUp') moveSelection(-1)
    else if (event.key !== 'Enter') return
    else if (!event.repeat) takeSelected(hasPrimaryModifier(event) ? setPreview : open)
    // Reached for the arrows and Enter alone, repeats included. It stops the arrows from moving
    // the caret in the field; other keys have returned above and type as usual.
    event.preventDefault()
  }
  return (
    <Dialog label="File Search" className={styles.search} onDismiss={closeFileSearch}>
      <div className={styles.line}>
        <Search size={16} />
        <input
          ref={field}
          aria-label={WORDS[mode].placeholder}
          placeholder={WORDS[mode].placeholder}
          spellCheck={false}
          autoComplete="off"
          aria-controls={rows.length > 0 ? listId : undefined}
          aria-activedescendant={rows[selected] && listId + selected}
          value={query}
          onChange={event => setQuery(event.target.value)}
          onKeyDown={takeKey}
        />
        {isSearching ? (
          <span className={styles.note}>Searching...</span>
        ) : (
          method && <span className={styles.note}>({method})</span>
        )}
        <Segments label="Search for" choices={MODES} value={mode} onChange={setMode} />
        <IconButton title="Close" onClick={closeFileSearch}>
          <X size={16} />
        </IconButton>
      </div>
      <div className={styles.hits}>
        {problem && <Problem>{problem}</Problem>}
        {isCutShort && (
          <p role="status" className={rows.length > 0 ? styles.cutShort : undefined}>
            Not all folders answered in time
          </p>
        )}
        {!problem && rows.length === 0 && !isSearching && !isCutShort && (
          <p>{query === '' ? WORDS[mode].empty : 'No results found'}</p>
        )}
        {rows.length > 0 && (
          <div id={listId} role="listbox" aria-label="Results">
            {rows.map((row, index) => (
              <HitRow
                key={`${row.path}:${lineOf(row)}`}
                id={listId + index}
                isSelected={index === selected}
                onPress={() => open(row)}
              >
                {'line' in row ? <ContentWords match={row} /> : <NameWords file={row} query={query} />}
              </HitRow>
            ))}
          </div>
        )}
      </div>
      <ViewerFoot>
        <KeyHint keys="↑↓">Navigate</KeyHint>
        <KeyHint keys="Enter">Open</KeyHint>
        <KeyHint keys={`${formatModifier('mod')} Enter`}>Preview</KeyHint>
        <KeyHint keys="Esc">Close</KeyHint>
        <span>{keysOf(mode === 'files' ? 'fileSearch' : 'contentSearch')}</span>
      </ViewerFoot>
      {preview && (
        <FilePreview
          filePath={preview.path}
          relativePath={preview.relativePath}
          line={lineOf(preview)}
          onClose={() => setPreview(null)}
          onOpenInEditor={() => {
            // Not awaited: the preview closes at once, and if the editor refuses, open closes the
            // whole search later.
            open(preview)
            setPreview(null)
          }}
          onOpenInBrowser={() => openChatFileOutside(preview.path)}
        />
      )}
    </Dialog>
  )
}

/**
 * Only content hits have a line. For a file hit this is undefined, so the editor and the preview
 * get no line to go to.
 */
const lineOf = (row: Hit) => ('line' in row ? row.line : undefined)

interface HitRowProps {
  id: string
  isSelected: boolean
  onPress(): void
  children: ReactNode
}

/**
 * One result as an option of the listbox. Its id is the list's id followed by the index, and must
 * stay that way for the field's aria-activedescendant to point at the selected row.
 */
function HitRow({ id, isSelected, onPress, children }: HitRowProps) {
  const row = useRef<HTMLButtonElement>(null)
  useLayoutEffect(() => {
    // With 'nearest', a row that is already in view doesn't move, and one beyond the edge scrolls
    // just far enough.
    if (isSelected) row.current!.scrollIntoView({ block: 'nearest' })
  }, [isSelected])
  // Kept out of the tab order, since the rows are reached by the arrows from the field.
  return (
    <button
      ref={row}
      id={id}
      type="button"
      role="option"
      tabIndex={-1}
      className={styles.hit}
      aria-selected={isSelected}
      onClick={onPress}
    >
      <FileText size={14} />
      {children}
    </button>
  )
}

/**
 * Name and path are matched separately, each at its first occurrence. A query of "src/a" can be
 * marked in the path while the name stays plain.
 */
const NameWords = ({ file: { name, relativePath }, query }: { file: FoundFile; query: string }) => (
  <>
    <span className="truncate">
      <Marked text={name} matches={placesOf(query, name)} />
    </span>
    <small className="truncate">
      <Marked text={relativePath} matches={placesOf(query, relativePath)} />
    </small>
  </>
)

function ContentWords({ match }: { match: ContentMatch }) {
  // The snippet's matches are already shifted to the cut text; the ranges in match.matches fit
  // only the full line.
  const snippet = truncateAroundMatch(match.text, match.matches)
  return (
    <>
      <PathWords path={match.relativePath}>
        <span className={styles.number}>:{match.line}</span>
      </PathWords>
      <code className="truncate">
        <Marked {...snippet} />
      </code>
    </>
  )
}

/** The text with its matches marked. */
function Marked({ text, matches }: { text: string; matches: readonly TextRange[] }) {
  // Expects the matches in ascending order and without overlap, since each piece starts where the
  // last one ended. For "foobar" with a match from 3 to 6, the pieces are "foo", the marked "bar"
  // and an empty rest.
  const pieces: ReactNode[] = []
  let end = 0
  for (const match of matches) {
    pieces.push(
      text.slice(end, match.start),
      <mark key={match.start}>{text.slice(match.start, match.end)}</mark>,
    )
    end = match.end
  }
  // Without matches, end is still 0 and the whole text comes back unmarked.
  return [...pieces, text.slice(end)]
}
