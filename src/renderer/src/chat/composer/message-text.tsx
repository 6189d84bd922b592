import {
  type ComponentProps,
  type ReactNode,
  type RefObject,
  type UIEvent,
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

/**
 * The field for the message. Behind it lies the same text once more, which gives it its height and paints the words that
 * an agent takes as commands or links.
 */
export function MessageText({ box, pieces, className, children, ...props }: MessageTextProps) {
  const backdrop = useRef<HTMLDivElement>(null)
  const follow = ({ currentTarget }: UIEvent) => {
    backdrop.current!.scrollTop = currentTarget.scrollTop
  }
  // The text may have pushed it further without a scroll event of its own yet.
  useLayoutEffect(() => {
    backdrop.current!.scrollTop = box.current!.scrollTop
  })
  const isPainted = pieces.some(({ kind }) => kind)
  return (
    <div className={classes(styles.text, isPainted && styles.isPainted, className)}>
      <div ref={backdrop} className={styles.backdrop} aria-hidden translate="no">
        {pieces.map(({ text, kind }, index) =>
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
      <textarea ref={box} className={styles.field} rows={1} onScroll={follow} {...props} />
      {children}
    </div>
  )
}
