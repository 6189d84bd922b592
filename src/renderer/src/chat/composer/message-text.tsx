import {
  type ComponentProps,
  type ReactNode,
  type RefObject,
  type UIEvent,
  useEffect,
  useLayoutEffect,
  useRef,
} from 'react'
import { classes } from '../../ui/classes'
import type { TextPiece } from '../menus/tokens'
import styles from './message-text.module.css'

interface MessageTextProps extends ComponentProps<'textarea'> {
  box: RefObject<HTMLTextAreaElement | null>
  value: string
  /** The text again, with the words that are more than words. */
  pieces: readonly TextPiece[]
  /** Lies over the empty box. */
  children?: ReactNode
}

/** In characters, however narrow. Unless it paints, the copy needn't be any longer to have its full height. */
const MORE_THAN_TEN_LINES = 5000

/** Whoever writes at the end of the text sees it, and so does who has just left it. */
function followEnd(field: HTMLTextAreaElement): void {
  const isSeen = document.activeElement === field || field.scrollTop > 0
  if (isSeen && field.selectionEnd === field.value.length) field.scrollTop = field.scrollHeight
}

/**
 * The field for the message. Behind it lies the same text once more, which gives it its height and paints the words that
 * an agent takes as commands or links.
 */
export function MessageText({ box, value, pieces, className, children, ...props }: MessageTextProps) {
  const backdrop = useRef<HTMLDivElement>(null)
  const follow = ({ currentTarget }: UIEvent) => {
    backdrop.current!.scrollTop = currentTarget.scrollTop
  }
  // Browsers show the line with the cursor, but not the space below the last one.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each text may be longer
  useLayoutEffect(() => followEnd(box.current!), [box, value])
  // The text may have pushed it further without a scroll event of its own yet.
  useLayoutEffect(() => {
    backdrop.current!.scrollTop = box.current!.scrollTop
  })
  // After a turn of the phone the end of the text may lie below the box, with the cursor in it.
  useEffect(() => {
    const field = box.current!
    const sizes = new ResizeObserver(() => followEnd(field))
    sizes.observe(field)
    return () => sizes.disconnect()
  }, [box])
  const isPainted = pieces.some(({ kind }) => kind)
  const copy = isPainted ? pieces : [{ text: value.slice(0, MORE_THAN_TEN_LINES) }]
  return (
    <div className={classes(styles.text, isPainted && styles.isPainted, className)}>
      <div ref={backdrop} className={styles.backdrop} aria-hidden translate="no">
        {copy.map(({ text, kind }: TextPiece, index) =>
          kind ? (
            // biome-ignore lint/suspicious/noArrayIndexKey: pieces have no other name than their place
            <span key={index} className={styles.token}>
              {text}
            </span>
          ) : (
            text
          ),
        )}
        {/* The last line has a height also when nothing stands in it. */}
        {'\u200b'}
      </div>
      <textarea ref={box} className={styles.field} rows={1} value={value} onScroll={follow} {...props} />
      {children}
    </div>
  )
}
