/*
 * Draws a session's memo: a button that opens it, and a panel to write, turn, add, copy and delete
 * pages. The pages come from `useMemoPages`, while the page shown and its selection live in
 * `spot`; edits set both together through `changeAt`. Shortcuts arrive by a handle that is
 * registered under the session's id and end in the same functions as the buttons. The memo is
 * drawn inside a host element, in its own place or not at all, and its state goes on in each case.
 */
import { ChevronLeft, ChevronRight, Copy, CopyCheck, NotebookPen, Plus, Trash2, X } from 'lucide-react'
import {
  type ComponentProps,
  type MouseEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { deleteMemoPage, followPlace, turnMemoPage } from '../../../shared/memo'
import type { TerminalSession } from '../../../shared/records/workspaces'
import { useMemoHost } from '../chat/memo-hosts'
import { isAgentSession, useAgentPendingVersion } from '../model/session-view/agent-sessions'
import { focusSessionNow } from '../model/session-view/input-focus'
import { useSessionViewMode } from '../model/session-view/view-modes'
import { useShortcutHint } from '../shortcuts/active-shortcuts'
import type { ShortcutAction } from '../shortcuts/bindings'
import { IconButton } from '../ui/button'
import { classes } from '../ui/classes'
import { useCopying } from '../ui/copying'
import { useOnePress } from '../ui/one-press'
import over from '../ui/over-session.module.css'
import { useMoment } from '../ui/use-moment'
import styles from './memo.module.css'
import { MEMO_TOGGLE, type MemoAction, type MemoHandle, memoHandles } from './memo-handles'
import { useMemoPages } from './memo-pages'
import { type KeptCaret, MemoEditor, MemoReader, type MemoSelection } from './memo-text'

const COPIED_FEEDBACK_MS = 1500
const DELETE_CONFIRM_MS = 3000
const FOCUS_DELAY_MS = 50

interface SessionMemoProps {
  session: TerminalSession
  workspaceId: string
  visible: boolean
}

/** A session's notes: pages of plain text behind a small button in the corner of its pane. */
export function SessionMemo({ session, workspaceId, visible }: SessionMemoProps) {
  const { pages, change, setIsComposing } = useMemoPages(session, workspaceId)
  const [isOpen, setIsOpen] = useState(false)
  const [isEditing, setIsEditing] = useState(true)
  const [spot, setSpot] = useState<Spot>({ pages, index: 0, start: 0, end: 0 })
  // Others have written: where the person is moves along with its text.
  if (spot.pages !== pages) setSpot(spotIn(pages, spot))
  // A spot set during this render counts only from the next pass, so the old index can still lie
  // past the end: index 3 with 2 pages gives 1. There has to be at least one page, since an empty
  // list would give -1 and no text.
  const index = Math.min(spot.index, pages.length - 1)
  const text = pages[index]!
  /** The pages that the next press takes one of: any change of them needs a press of its own again. */
  const [armed, setArmed] = useMoment<{ pages: readonly string[]; index: number }>(DELETE_CONFIRM_MS)
  // The pages are compared by identity, so an edit, which makes a new array, disarms the deletion
  // just as turning to another page does.
  const isArmed = armed?.pages === pages && armed.index === index
  const onePress = useOnePress<HTMLButtonElement>(isArmed)
  const copying = useCopying(COPIED_FEEDBACK_MS)
  const isCopied = copying.notice?.ok === true

  const host = useMemoHost(session.id)
  // The card of a thread is on screen while its session isn't.
  const place = host && (host.kind === 'main') === visible ? host : null
  // A host counts only if it fits: one of the kind `main` while the session is visible, another
  // kind while it isn't. A visible session without such a host has its memo drawn right where this
  // component stands.
  const isDrawn = visible || place !== null
  useAgentPendingVersion()
  const mode = useSessionViewMode(session.id)
  const isOverChat = place !== null || (mode === 'chat' && isAgentSession(session))
  const box = useRef<HTMLTextAreaElement>(null)
  const kept = useRef<KeptCaret | null>(null)

  const later = useLastTimer()
  // Coming from the reader or a closed panel, the text box exists only after the next drawing. The
  // caret is therefore placed from the timer, at the end of the text, and nothing happens if there
  // is still no box.
  const write = () => {
    setIsEditing(true)
    later(() => {
      const field = box.current
      field?.focus()
      field?.setSelectionRange(field.value.length, field.value.length)
    })
  }
  const open = () => {
    setIsOpen(true)
    write()
  }
  const close = () => {
    setIsOpen(false)
    // By the time this runs the person may have gone on to another field, which then keeps the
    // keyboard. Otherwise it goes to the host that the memo was drawn in, if that is still on the
    // page, or else to the session.
    later(() => {
      if (document.activeElement?.matches('input, textarea, [contenteditable]')) return
      if (place?.element.isConnected) focusMessageBox(place.element)
      else focusSessionNow(session.id)
    })
  }
  // The editor is keyed by the index, so a turn replaces the text box. If the old one had the
  // keyboard, the new one takes it over through `kept`.
  const turn = (step: number) => setSpot({ ...spot, index: turnMemoPage(index, step, pages.length) })
  // Both states have to change in the same event. With the pages alone, the next render would take
  // the edit for one by others and work out the caret from the old text.
  const changeAt = (pages: readonly string[], index: number, { start, end }: MemoSelection) => {
    change(pages)
    setSpot({ pages, index, start, end })
  }
  const addPage = () => {
    // The old count is the index of the added page: with 2 pages the new one has index 2.
    changeAt([...pages, ''], pages.length, { start: 0, end: 0 })
    write()
  }
  const deletePage = () => {
    // An empty page goes at the first press. One with text is only armed by it, and goes with a
    // second press while the same page of the same pages is still armed.
    if (text !== '' && !isArmed) {
      setArmed({ pages, index })
      return
    }
    const left = deleteMemoPage(pages, index)
    changeAt(left.pages, left.index, spot)
  }
  const copy = () => {
    if (text !== '') void copying.copy(text, 'memo')
  }

  const toggle = useEffectEvent(() => {
    // A memo that isn't drawn ignores the shortcut, since there would be no panel to see.
    if (isDrawn) (isOpen ? close : open)()
  })
  const run = useEffectEvent((action: MemoAction) => {
    if (!isDrawn) return
    // A shortcut on a closed memo opens it and still does its own work in the same press.
    if (!isOpen) open()
    // Turning and deleting need a second page, just as their buttons are shown only then. With the
    // other actions ruled out, the last branch is left with next and previous: 1 or -1.
    const hasMore = pages.length > 1
    if (action === 'memoNewPage') addPage()
    else if (action === 'memoCopyPage') copy()
    else if (hasMore && action === 'memoDeletePage') deletePage()
    else if (hasMore) turn(action === 'memoNextPage' ? 1 : -1)
  })
  // The handle stays registered for as long as the session is the same. The effect events behind
  // it read the latest render, so edits and page turns don't call for a new one.
  useEffect(() => {
    const handle: MemoHandle = { toggle: () => toggle(), run: action => run(action) }
    memoHandles.set(session.id, handle)
    return () => {
      memoHandles.delete(session.id)
    }
  }, [session.id])
  useEffect(() => {
    // What had the keyboard when it was hidden doesn't take it when it is shown again.
    if (!isDrawn) kept.current = null
  }, [isDrawn])

  const hint = useShortcutHint()
  // Has to stand below the hooks, which React needs in each render. A memo that isn't drawn thus
  // keeps its pages, its spot and its handle.
  if (!isDrawn) return null

  const hasText = pages.some(page => page !== '')
  const hasPages = pages.length > 1
  const pad = (
    <div
      className={classes(over.memo, styles.memo)}
      data-place={place?.kind ?? 'session'}
      data-over={isOverChat ? 'chat' : 'terminal'}
    >
      <IconButton
        className={styles.toggle}
        data-has-text={hasText}
        title={hint('Session Memo', 'toggleMemo', false)}
        aria-label="Session Memo"
        aria-expanded={isOpen}
        {...{ [MEMO_TOGGLE]: session.id }}
        onClick={isOpen ? close : open}
      >
        <NotebookPen size={16} />
      </IconButton>
      {isOpen && (
        // Keys typed here are for nobody else.
        <section
          className={styles.panel}
          aria-label="Session Memo"
          onKeyDown={event => event.stopPropagation()}
        >
          {/* biome-ignore lint/a11y/noStaticElementInteractions: only keeps the keyboard in the text */}
          <header className={styles.head} onMouseDown={keepFocus}>
            <h2 className={styles.title}>Memo</h2>
            {hasPages && (
              <div className={styles.pager}>
                <MemoButton label="Previous page" action="memoPrevPage" onClick={() => turn(-1)}>
                  <ChevronLeft size={14} />
                </MemoButton>
                <span>
                  {index + 1} / {pages.length}
                </span>
                <MemoButton label="Next page" action="memoNextPage" onClick={() => turn(1)}>
                  <ChevronRight size={14} />
                </MemoButton>
              </div>
            )}
            <MemoButton label="New page" action="memoNewPage" onClick={addPage}>
              <Plus size={14} />
            </MemoButton>
            {hasPages && (
              <MemoButton
                {...onePress}
                label={isArmed ? 'Click again to delete this page' : 'Delete this page'}
                action="memoDeletePage"
                className={isArmed ? styles.armed : undefined}
                onClick={deletePage}
              >
                <Trash2 size={14} />
              </MemoButton>
            )}
            <MemoButton
              label={isCopied ? 'Copied' : hasPages ? 'Copy this page' : 'Copy memo'}
              action="memoCopyPage"
              disabled={text === ''}
              onClick={copy}
            >
              {isCopied ? <CopyCheck size={14} /> : <Copy size={14} />}
            </MemoButton>
            <MemoButton label="Close memo" action="toggleMemo" onClick={close}>
              <X size={14} />
            </MemoButton>
          </header>
          {isEditing || text === '' ? (
            <MemoEditor
              key={index}
              sessionId={session.id}
              text={text}
              selection={spot}
              box={box}
              kept={kept}
              onChange={(written, selection) => {
                // An empty page can be written in again after it was left.
                setIsEditing(true)
                // `with` makes a copy, so the array that other state still refers to is left as it
                // was.
                changeAt(pages.with(index, written), index, selection)
              }}
              onSelect={selection => setSpot(spot => ({ ...spot, ...selection }))}
              onCompose={setIsComposing}
              onLeave={() => setIsEditing(false)}
              onClose={close}
            />
          ) : (
            <MemoReader text={text} onEdit={write} onClose={close} />
          )}
        </section>
      )}
    </div>
  )
  // In a portal the panel sits in the host's element on the page but remains part of this
  // component, so moving between hosts doesn't lose its state.
  return place ? createPortal(pad, place.element) : pad
}

/** The page that is shown, and what is selected there. */
interface Spot extends MemoSelection {
  pages: readonly string[]
  index: number
}

/**
 * Moves a spot from the pages it was made for to the new ones. The index is clamped against the
 * old pages first, as the offsets belong to those. A bare caret is followed once and so stays a
 * caret. When the two ends of a selection land on different pages, it shrinks to its start: a
 * start at offset 4 of one page and an end on the next give 4 and 4.
 */
function spotIn(pages: readonly string[], { pages: before, index, start, end }: Spot): Spot {
  const page = Math.min(index, before.length - 1)
  const from = followPlace({ page, offset: start }, before, pages)
  const to = end === start ? from : followPlace({ page, offset: end }, before, pages)
  return { pages, index: from.page, start: from.offset, end: to.page === from.page ? to.offset : from.offset }
}

interface MemoButtonProps extends ComponentProps<'button'> {
  label: string
  /** Does the same from the keyboard. */
  action: ShortcutAction
  children: ReactNode
}

function MemoButton({ label, action, ...props }: MemoButtonProps) {
  const hint = useShortcutHint()
  // `size` stands before the spread and can be replaced by the caller; `title` and `aria-label`
  // stand after it and can't.
  return <IconButton size="small" {...props} title={hint(label, action, false)} aria-label={label} />
}

/**
 * A press on a button would otherwise take the focus from the text box, whose blur swaps the
 * editor for the reader before the click arrives.
 */
const keepFocus = (event: MouseEvent) => event.preventDefault()

function focusMessageBox(host: HTMLElement): void {
  // A host without a message box gets the focus itself, as far as it can take it.
  const target = host.querySelector<HTMLElement>('[data-testid="chat-composer"]') ?? host
  target.focus()
}

/** Does something a moment from now, unless something else is to be done by then. */
function useLastTimer() {
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  // Nothing may reach for the keyboard after the memo itself is gone.
  useEffect(() => () => clearTimeout(timer.current), [])
  return (act: () => void) => {
    // Opening and closing share this one timer, so the last wish wins: closing right after opening
    // drops the pending focus on the text box.
    clearTimeout(timer.current)
    timer.current = setTimeout(act, FOCUS_DELAY_MS)
  }
}
