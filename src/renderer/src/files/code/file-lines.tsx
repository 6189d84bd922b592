/*
 * Draws a file as numbered lines in groups of 200, so that a long file doesn't put all its rows on
 * the page at once. FileLines evens out the line ends, takes the lines from useColouredLines and
 * hands each group the whole list with its first index. A group far from view is an empty block of
 * reckoned height until an observer sees it come near. The group with the wanted line is drawn at
 * once, so FileLines can scroll to it.
 */
import { memo, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import type { CodeLine } from '../../chat/markdown/colouring'
import { inOrder } from '../../chat/markdown/in-order'
import '../../chat/markdown/code.css'
import { classes } from '../../ui/classes'
import styles from './file-lines.module.css'
import type { FileLanguage } from './languages'
import { useColouredLines } from './use-coloured-lines'

interface FileLinesProps {
  text: string
  language: FileLanguage
  /** The line to show, from 1. */
  line?: number
}

/** So many are drawn at once when they come near. */
const GROUP = 200
/**
 * In pixels. A placeholder's height is reckoned from it, so it has to match a drawn row, or the
 * page shifts when a group is drawn.
 */
const LINE_HEIGHT = 20

/** A file's text with the numbers of its lines. */
export function FileLines({ text, language, line }: FileLinesProps) {
  // The last line ends like the others.
  const unix = useMemo(() => text.replaceAll('\r\n', '\n').replace(/\n$/, ''), [text])
  const lines = useColouredLines(unix, language)
  const place = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    place.current?.querySelector(`[data-line="${line}"]`)?.scrollIntoView({ block: 'center' })
  }, [line])
  if (text === '') return null
  return (
    <div ref={place} className={styles.lines}>
      {Array.from({ length: Math.ceil(lines.length / GROUP) }, (_, group) => (
        <Lines
          // biome-ignore lint/suspicious/noArrayIndexKey: lines never change places
          key={group}
          lines={lines}
          first={group * GROUP}
          target={line}
        />
      ))}
    </div>
  )
}

interface LinesProps {
  lines: readonly CodeLine[]
  first: number
  target: number | undefined
}

const Lines = memo(function Lines({ lines, first, target }: LinesProps) {
  const count = Math.min(GROUP, lines.length - first)
  const holdsTarget = target !== undefined && target > first && target <= first + count
  // The starting value counts at mount alone, so callers give a new key for another line, as
  // HtmlSource and FileBody have.
  const [isNear, setIsNear] = useState(first === 0 || holdsTarget)
  const place = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (isNear) return
    // Several changes can arrive together; the last one tells the present state.
    const observer = new IntersectionObserver(changes => changes.at(-1)?.isIntersecting && setIsNear(true), {
      rootMargin: '1000px',
    })
    observer.observe(place.current!)
    return () => observer.disconnect()
  }, [isNear])
  if (!isNear) return <div ref={place} style={{ height: count * LINE_HEIGHT }} />
  return (
    <div>
      {inOrder(lines.slice(first, first + count), (pieces, index) => {
        const number = first + index + 1
        return (
          <div data-line={number} className={classes(number === target && styles.target)}>
            <i>{number}</i>
            <span>
              {inOrder(pieces, ({ text, role }) =>
                role ? <span className={`hl-${role}`}>{text}</span> : text,
              )}
            </span>
          </div>
        )
      })}
    </div>
  )
})
