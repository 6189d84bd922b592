import { type KeyboardEvent, type MouseEvent, type RefObject, useLayoutEffect, useRef, useState } from 'react'
import { shortenUrl, splitMemoLinks } from '../../../shared/memo'
import { openAddress } from '../open-outside'
import styles from './memo.module.css'
import { useMemoCommands } from './memo-commands'

/** What the person was doing in the text box when it went to another place. */
export interface KeptCaret {
  start: number
  end: number
  scrollTop: number
}

interface MemoEditorProps {
  sessionId: string
  text: string
  box: RefObject<HTMLTextAreaElement | null>
  kept: RefObject<KeptCaret | null>
  onChange(text: string): void
  onLeave(): void
  onClose(): void
}

export function MemoEditor({ sessionId, text, box, kept, onChange, onLeave, onClose }: MemoEditorProps) {
  const [caret, setCaret] = useState(text.length)
  const placeCaret = useRef<number | null>(null)
  const { menu, takeKey } = useMemoCommands({
    sessionId,
    text,
    caret,
    onInsert(written, at) {
      placeCaret.current = at
      setCaret(at)
      onChange(written)
    },
  })
  useLayoutEffect(() => {
    if (placeCaret.current !== null) box.current!.setSelectionRange(placeCaret.current, placeCaret.current)
    placeCaret.current = null
  })
  useLayoutEffect(() => {
    const field = box.current!
    if (kept.current) {
      field.focus({ preventScroll: true })
      field.setSelectionRange(kept.current.start, kept.current.end)
      field.scrollTop = kept.current.scrollTop
      kept.current = null
    }
    return () => {
      if (document.activeElement !== field) return
      kept.current = { start: field.selectionStart, end: field.selectionEnd, scrollTop: field.scrollTop }
    }
  }, [box, kept])

  const press = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing || event.keyCode === 229) return
    if (takeKey(event)) event.preventDefault()
    else if (event.key === 'Escape') onClose()
  }
  return (
    <>
      <textarea
        ref={box}
        className={styles.text}
        placeholder="Quick notes..."
        aria-label="Memo"
        spellCheck={false}
        value={text}
        onChange={event => {
          setCaret(event.target.selectionStart)
          onChange(event.target.value)
        }}
        onSelect={event => setCaret(event.currentTarget.selectionStart)}
        onKeyDown={press}
        // Whoever only turns to another program comes back to where they wrote.
        onBlur={() => document.hasFocus() && onLeave()}
      />
      {menu}
    </>
  )
}

interface MemoReaderProps {
  text: string
  onEdit(): void
  onClose(): void
}

/** The page while nobody writes: its links can be pressed, and a press elsewhere goes on writing. */
export function MemoReader({ text, onEdit, onClose }: MemoReaderProps) {
  const edit = ({ currentTarget, target }: MouseEvent) => {
    const selection = getSelection()
    const isSelecting = selection && !selection.isCollapsed && currentTarget.contains(selection.anchorNode)
    if (!isSelecting && !isLink(target)) onEdit()
  }
  const press = (event: KeyboardEvent) => {
    if (event.key === 'Escape') onClose()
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

const isLink = (target: EventTarget) => target instanceof Element && target.closest('a') !== null
