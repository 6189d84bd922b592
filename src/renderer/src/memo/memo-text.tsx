/*
 * Shows one page of a memo in two forms: a text box to write in, and a reader whose links can be
 * pressed. The parent owns the text, the selection and the choice between the two, and hears of
 * changes through callbacks. In the text box a key goes to the command menu first, and Escape
 * closes the memo only if the menu had no use for it. The `kept` ref belongs to the parent and so
 * outlives a text box, which lets the next one take over focus, caret and scroll position.
 */
import {
  type KeyboardEvent,
  type MouseEvent,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
} from 'react'
import { shortenUrl, splitMemoLinks } from '../../../shared/memo-links'
import { openAddress } from '../open-outside'
import styles from './memo.module.css'
import { useMemoCommands } from './memo-commands'

export interface MemoSelection {
  start: number
  end: number
}

/** What the person was doing in the text box when it went to another place. */
export interface KeptCaret extends MemoSelection {
  scrollTop: number
}

interface MemoEditorProps {
  sessionId: string
  text: string
  selection: MemoSelection
  box: RefObject<HTMLTextAreaElement | null>
  kept: RefObject<KeptCaret | null>
  onChange(text: string, selection: MemoSelection): void
  onSelect(selection: MemoSelection): void
  onCompose(isComposing: boolean): void
  onLeave(): void
  onClose(): void
}

export function MemoEditor({ sessionId, text, selection, box, kept, ...on }: MemoEditorProps) {
  const { start, end } = selection
  const { menu, attributes, takeKey } = useMemoCommands({
    sessionId,
    text,
    caret: start,
    onInsert: (written, at) => on.onChange(written, { start: at, end: at }),
  })
  useLayoutEffect(() => {
    const field = box.current!
    // Restored only after a box that had the keyboard went away. It is emptied on use, so that a
    // later box doesn't take the focus for the same reason again.
    if (kept.current) {
      field.focus({ preventScroll: true })
      field.setSelectionRange(kept.current.start, kept.current.end)
      field.scrollTop = kept.current.scrollTop
      kept.current = null
    }
    // The cleanup of a layout effect runs before React takes the box out of the page, while focus
    // and caret can still be read from it. A box without the keyboard leaves nothing behind.
    return () => {
      if (document.activeElement !== field) return
      kept.current = { start: field.selectionStart, end: field.selectionEnd, scrollTop: field.scrollTop }
    }
  }, [box, kept])
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new text takes the caret to its end
  useLayoutEffect(() => {
    const field = box.current!
    // After ordinary typing the box already has this selection and isn't touched. The two differ
    // when the text came from elsewhere, such as an inserted command or a change by others.
    if (field.selectionStart !== start || field.selectionEnd !== end) field.setSelectionRange(start, end)
  }, [box, text, start, end])
  const endComposing = useEffectEvent(() => on.onCompose(false))
  // A box can go away in the middle of a composed word. Without this the pages would still count
  // as being composed, and what others write would stay held back.
  useEffect(() => () => endComposing(), [])

  const press = (event: KeyboardEvent) => {
    // Keys that belong to a word in composition reach neither the menu nor Escape; Enter may just
    // be confirming that word.
    if (event.nativeEvent.isComposing || event.keyCode === 229) return
    if (takeKey(event)) event.preventDefault()
    else if (event.key === 'Escape') on.onClose()
  }
  return (
    <>
      <textarea
        ref={box}
        className={styles.text}
        placeholder="Quick notes..."
        aria-label="Memo"
        {...attributes}
        spellCheck={false}
        value={text}
        onChange={({ target }) => on.onChange(target.value, selectionOf(target))}
        onSelect={({ currentTarget }) => on.onSelect(selectionOf(currentTarget))}
        onCompositionStart={() => on.onCompose(true)}
        onCompositionEnd={() => on.onCompose(false)}
        onKeyDown={press}
        // Whoever only turns to another program comes back to where they wrote.
        onBlur={() => document.hasFocus() && on.onLeave()}
      />
      {menu}
    </>
  )
}

const selectionOf = ({ selectionStart, selectionEnd }: HTMLTextAreaElement): MemoSelection => ({
  start: selectionStart,
  end: selectionEnd,
})

interface MemoReaderProps {
  text: string
  onEdit(): void
  onClose(): void
}

/** The page while nobody writes: its links can be pressed, and a press elsewhere goes on writing. */
export function MemoReader({ text, onEdit, onClose }: MemoReaderProps) {
  const edit = ({ currentTarget, target }: MouseEvent) => {
    const selection = getSelection()
    // A drag over the text ends in a click as well. While it has left a selection that began in
    // here, the reader stays, or the selection would be lost before it could be copied.
    const isSelecting = selection && !selection.isCollapsed && currentTarget.contains(selection.anchorNode)
    if (!isSelecting && !isLink(target)) onEdit()
  }
  const press = (event: KeyboardEvent) => {
    if (event.key === 'Escape') onClose()
    // Enter on a focused link is left to the browser, which turns it into a click on that link.
    if (event.key !== 'Enter' || isLink(event.target)) return
    event.preventDefault()
    onEdit()
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: a button can't hold links, nor text to select
    <div
      role="textbox"
      aria-label="Memo"
      aria-multiline
      tabIndex={0}
      className={styles.text}
      onClick={edit}
      onKeyDown={press}
    >
      {splitMemoLinks(text).map((piece, index) =>
        typeof piece === 'string' ? (
          piece
        ) : (
          <a
            // biome-ignore lint/suspicious/noArrayIndexKey: a link is its place in the text
            key={index}
            href={piece.url}
            title={piece.url}
            draggable={false}
            onClick={event => {
              // Without this the window would follow the `href` itself and leave the app's page.
              event.preventDefault()
              void openAddress(piece.url)
            }}
          >
            {shortenUrl(piece.url)}
          </a>
        ),
      )}
    </div>
  )
}

/**
 * A click can land on something within the link, so the elements around the target are asked too.
 */
const isLink = (target: EventTarget) => target instanceof Element && target.closest('a') !== null
