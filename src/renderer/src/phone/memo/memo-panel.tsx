/*
 * Shows one page of a session's memo, as text to read or as a box to write in, with tools to add
 * and delete pages and to settle conflicts. The memo object from memoOf holds the pages; the panel
 * subscribes to its state, hands each change to write, and asks for a save when the person leaves
 * the box or turns the page. An effect starts the memo and ends it when the panel goes. Whether a
 * page is being edited, or a delete awaits its second tap, is known only to the components here.
 */
import { ChevronLeft, ChevronRight, Lock, NotebookPen, Plus, Trash2, X } from 'lucide-react'
import { type MouseEvent, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { deleteMemoPage, turnMemoPage } from '../../../../shared/memo'
import { shortenUrl, splitMemoLinks } from '../../../../shared/memo-links'
import { inOrder } from '../../chat/markdown/in-order'
import { Button, IconButton } from '../../ui/button'
import { computerWord } from '../../ui/mac'
import { useOnePress } from '../../ui/one-press'
import styles from './memo-panel.module.css'
import type { MemoState, MemoSync } from './memo-sync'
import { memoOf } from './memos'

interface PhoneMemoPanelProps {
  sessionId: string
  name: string
  /**
   * When false, the page is never a box and the tools are not drawn, which leaves the text, the
   * page arrows and the close button.
   */
  canWrite: boolean
  onClose(): void
}

/** A session's memo, written here while it may be written on the Mac too. */
export default function PhoneMemoPanel({ sessionId, name, canWrite, onClose }: PhoneMemoPanelProps) {
  const box = useRef<HTMLTextAreaElement>(null)
  // A ref, not state: nothing on screen depends on it, and the memo asks for its value at the
  // moment it needs it.
  const isComposing = useRef(false)
  // Taken once, at the first render; a different sessionId or canWrite later does not change it.
  const [memo] = useState(() => memoOf(sessionId, canWrite))
  // Lets the memo call the latest onClose without being ended and started again whenever the
  // parent passes a new function.
  const close = useEffectEvent(onClose)
  useEffect(() => {
    // Going out of sight saves what is written; coming back reads what the Mac wrote meanwhile.
    const follow = () => void (document.hidden ? memo.save(true) : memo.pull())
    memo.start({
      isComposing: () => isComposing.current,
      isFocused: () => box.current !== null && document.activeElement === box.current,
      close: () => close(),
    })
    document.addEventListener('visibilitychange', follow)
    return () => {
      document.removeEventListener('visibilitychange', follow)
      memo.end()
    }
  }, [memo])

  const state = useStore(memo.state)
  const { pages, hidden } = state
  const setPage = (page: number) => memo.state.setState({ page })
  const [isEditing, setIsEditing] = useState(false)
  // The stored page can lie past the end once pages were deleted elsewhere: with page 2 stored and
  // two pages left, min(2, 1) shows the second one. Before the first reading this gives 0.
  const page = Math.min(state.page, Math.max((pages?.length ?? 1) - 1, 0))
  const text = pages?.[page] ?? ''
  const isHidden = hidden[page] === true
  const isWritable = canWrite && pages !== null && !isHidden
  // An empty page is a box at once, while one with words is shown as text until it is tapped, so
  // its links work. Focusing the box sets isEditing, which keeps it a box after the first letter
  // has made the text non-empty.
  const isBox = isWritable && (isEditing || text === '')
  // Reads the text without making it a dependency of the effect below, which would otherwise throw
  // the caret to the end at each letter.
  const beginAtEnd = useEffectEvent(() => {
    box.current!.focus()
    box.current!.setSelectionRange(text.length, text.length)
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: each page begins anew
  useLayoutEffect(() => {
    // A box that is taken away may never report the end of a composition, and a flag left at true
    // would make readings of the memo be ignored.
    if (!isBox) isComposing.current = false
    else if (isEditing) beginAtEnd()
  }, [isBox, isEditing, page])

  // The arrows are drawn only when there is more than one page, so pages is not null here.
  const turn = (step: number) => {
    setIsEditing(false)
    // Not waited for: the page turns at once, and a failure shows in the footer.
    void memo.save()
    setPage(turnMemoPage(page, step, pages!.length))
  }
  const add = () => {
    // Pages and hidden flags are matched by index, so both lists grow together.
    memo.write([...pages!, ''], [...hidden, false])
    // This is still the old list, so its length is the index of the new page: 2 when there were
    // two.
    setPage(pages!.length)
    setIsEditing(true)
  }
  const remove = () => {
    setIsEditing(false)
    const left = deleteMemoPage(pages!, page)
    // Cut at the same index as the pages, else a lock would move to its neighbour.
    const leftHidden = hidden.filter((_, index) => index !== page)
    memo.write(left.pages, leftHidden.length > 0 ? leftHidden : [false])
    setPage(left.index)
  }
  const beginWriting = ({ target }: MouseEvent) => {
    // A tap on a link follows it and must not begin writing.
    if (isWritable && !(target as Element).closest('a')) setIsEditing(true)
  }
  return (
    <section className={styles.panel} aria-label={`Memo — ${name}`}>
      <header className={styles.head}>
        <NotebookPen size={18} aria-hidden />
        <h2 className="truncate">Memo · {name}</h2>
        {pages && pages.length > 1 && (
          <div className={styles.pages}>
            <IconButton title="Previous page" onClick={() => turn(-1)}>
              <ChevronLeft size={20} />
            </IconButton>
            {page + 1} / {pages.length}
            <IconButton title="Next page" onClick={() => turn(1)}>
              <ChevronRight size={20} />
            </IconButton>
          </div>
        )}
        <IconButton
          title="Close memo"
          // Else the box would lose the keyboard first, and begin to save.
          onMouseDown={event => event.preventDefault()}
          onClick={() => memo.close()}
        >
          <X size={22} />
        </IconButton>
      </header>
      {isBox ? (
        <textarea
          ref={box}
          className={styles.text}
          aria-label={`Memo page ${page + 1}`}
          placeholder="Quick notes..."
          spellCheck={false}
          value={text}
          onChange={event => memo.write(pages.with(page, event.target.value))}
          onCompositionStart={() => {
            isComposing.current = true
          }}
          onCompositionEnd={() => {
            isComposing.current = false
          }}
          onFocus={() => setIsEditing(true)}
          onBlur={() => {
            // A word broken off by leaving the box must not go on holding back readings.
            isComposing.current = false
            setIsEditing(false)
            void memo.save()
          }}
        />
      ) : (
        // biome-ignore lint/a11y/noStaticElementInteractions: a tap on the text goes on writing it
        // biome-ignore lint/a11y/useKeyWithClickEvents: a keyboard goes to the box by its own way
        <div className={styles.text} onClick={beginWriting}>
          <Reading text={pages && text} hasFailed={state.hasReadFailed} />
        </div>
      )}
      {canWrite && pages && (
        <MemoTools
          key={page}
          state={state}
          isHidden={isHidden}
          hasWords={text.trim() !== ''}
          onAdd={add}
          onDelete={remove}
          memo={memo}
        />
      )}
    </section>
  )
}

/**
 * A null text has not been read yet, which is different from an empty page.
 */
function Reading({ text, hasFailed }: { text: string | null; hasFailed: boolean }) {
  if (text === null) {
    return <p>{hasFailed ? `Couldn't read the memo from the ${computerWord}.` : 'Reading…'}</p>
  }
  if (text.trim() === '') return <p>This page is empty.</p>
  return inOrder(splitMemoLinks(text), piece =>
    typeof piece === 'string' ? (
      piece
    ) : (
      <a href={piece.url} title={piece.url} target="_blank" rel="noopener noreferrer">
        {shortenUrl(piece.url)}
      </a>
    ),
  )
}

/** What one side wrote at the places in question. */
function Passages({ texts }: { texts: string[] }) {
  // Places where this side has nothing are left out. Two places with "a" and "b" show as a, an
  // ellipsis and b on lines of their own; if nothing is left, it says so.
  const written = texts.filter(text => text !== '')
  return <blockquote>{written.length > 0 ? written.join('\n…\n') : <i>Nothing</i>}</blockquote>
}

const DELETE_CONFIRM_MS = 3000

interface MemoToolsProps {
  state: MemoState
  isHidden: boolean
  /**
   * False for a page of nothing but white space, which is deleted at the first tap.
   */
  hasWords: boolean
  onAdd(): void
  onDelete(): void
  memo: MemoSync
}

function MemoTools({ state, isHidden, hasWords, onAdd, onDelete, memo }: MemoToolsProps) {
  const { pages, conflict, saveState, saveError } = state
  // The panel keys these tools by page, so turning the page also forgets a delete that waits for
  // its second tap.
  const [isConfirming, setIsConfirming] = useState(false)
  useEffect(() => {
    if (!isConfirming) return
    // The false is handed on to setIsConfirming when the time is up.
    const timer = setTimeout(setIsConfirming, DELETE_CONFIRM_MS, false)
    return () => clearTimeout(timer)
  }, [isConfirming])
  const onePress = useOnePress<HTMLButtonElement>(isConfirming)
  // A conflict has its own two buttons, so while it lasts a failed save shows neither its error
  // nor Retry.
  const hasFailed = saveState === 'failed' && !conflict
  const status = {
    idle: '',
    saving: 'Saving…',
    saved: 'Saved',
    failed: hasFailed ? ['Not saved', saveError].filter(Boolean).join(' — ') : '',
  }[saveState]
  return (
    <footer className={styles.tools}>
      {conflict && (
        <div className={styles.conflict} role="alert">
          <p>
            {conflict.reason === 'overwritten'
              ? `The ${computerWord} saved over your last change.`
              : `Changed on the ${computerWord} while you were writing.`}
          </p>
          <div>
            <Passages texts={conflict.places.map(({ theirs }) => theirs)} />
            <Button onClick={() => memo.loadMacs()}>Load {computerWord}'s</Button>
          </div>
          <div>
            <Passages texts={conflict.places.map(({ mine }) => mine)} />
            <Button onClick={() => memo.keepMine()}>Keep mine</Button>
          </div>
        </div>
      )}
      {isHidden && (
        <p className={styles.hidden}>
          <Lock size={16} aria-hidden />
          This page hides a secret — edit it on the {computerWord}.
        </p>
      )}
      <div className={styles.row}>
        <Button
          kind="quiet"
          icon={<Plus size={18} />}
          disabled={conflict !== null}
          // The keyboard stays up for the new page.
          onMouseDown={event => event.preventDefault()}
          onClick={onAdd}
        >
          New page
        </Button>
        {pages!.length > 1 && (
          <IconButton
            {...onePress}
            title={isConfirming ? 'Tap again to delete this page' : 'Delete this page'}
            isDanger={isConfirming}
            className={isConfirming ? styles.danger : undefined}
            disabled={isHidden || conflict !== null}
            onClick={() => (isConfirming || !hasWords ? onDelete() : setIsConfirming(true))}
          >
            <Trash2 size={20} />
          </IconButton>
        )}
        <span role="status">{isConfirming ? 'Tap again to delete' : status}</span>
        {hasFailed && <Button onClick={() => void memo.save()}>Retry</Button>}
      </div>
    </footer>
  )
}
