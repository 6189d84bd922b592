import {
  type KeyboardEvent,
  type MouseEvent,
  memo,
  useDeferredValue,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import type { DiffHunk, DiffLine } from '../../../../shared/source-control/review'
import { showInvisible } from '../../../../shared/text/invisible'
import { type LinePlace, lineKey, placeOfKey } from './picks'
import styles from './review-dialog.module.css'
import { toggle, useReview } from './review-state'

/** The changed lines of one file. A click picks them. */
export function DiffView() {
  const error = useReview(review => review.error)
  const isLoading = useReview(review => review.isDiffLoading)
  const diff = useReview(review => review.fileDiff)
  const path = useReview(review => review.selectedPath)
  return (
    <div className={styles.reading} tabIndex={-1} data-autofocus>
      {error !== null && (
        <p className={styles.error} role="alert">
          {error}
        </p>
      )}
      {/* Each file begins at its top. */}
      <div key={path} className={styles.diff}>
        {isLoading && <p className={styles.remark}>Loading diff…</p>}
        {!isLoading && diff && diff.hunks.length > 0 && <Hunks key={diff.path} hunks={diff.hunks} />}
        {!isLoading && diff?.hunks.length === 0 && (
          <p className={styles.remark}>
            {diff.binary ? 'Binary file — no textual diff.' : 'No changed lines.'}
          </p>
        )}
        {!isLoading && diff?.truncated && (
          <p className={styles.remark}>Diff truncated — this file changed too much to display in full.</p>
        )}
      </div>
    </div>
  )
}

const LINE = 'data-line'
const LINE_HEIGHT = 20

/** The keyboard steps through the lines, and picks them as the mouse does. */
function Hunks({ hunks }: { hunks: readonly DiffHunk[] }) {
  const keys = useReview(review => review.picks.keys)
  const [current, setCurrent] = useState<string | null>(null)
  const place = useRef<HTMLDivElement>(null)
  const width = useMemo(() => widestLine(hunks), [hunks])

  useLayoutEffect(() => {
    // Unless the person is in a field or on a button.
    if (document.activeElement?.contains(place.current)) place.current!.focus({ preventScroll: true })
  }, [])

  const pick = (event: MouseEvent) => {
    const key = (event.target as Element).closest(`[${LINE}]`)?.getAttribute(LINE)
    const { anchorNode, isCollapsed } = getSelection()!
    // Whoever marks text to copy it picks nothing, and goes on to write nothing.
    const marksText = !isCollapsed && !event.shiftKey && event.currentTarget.contains(anchorNode)
    if (!key || marksText) return event.stopPropagation()
    setCurrent(key)
    toggle(placeOfKey(key), event.shiftKey)
  }
  const step = (event: KeyboardEvent) => {
    const at = current === null ? null : placeOfKey(current)
    if (at && (event.key === ' ' || event.key === 'Enter')) toggle(at, event.shiftKey)
    else if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      const next = lineKey(nextLine(hunks, at, event.key === 'ArrowDown' ? 1 : -1))
      setCurrent(next)
      place.current!.querySelector(`[${LINE}="${next}"]`)?.scrollIntoView({ block: 'nearest' })
    } else return
    event.preventDefault()
  }
  return (
    <div
      ref={place}
      className={styles.hunks}
      role="listbox"
      aria-label="Changed lines"
      aria-multiselectable
      aria-activedescendant={current ?? undefined}
      tabIndex={0}
      style={{ minWidth: `calc(${width}ch + 128px)` }}
      onClick={pick}
      onKeyDown={step}
    >
      {hunks.map((hunk, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: lines are picked by the place of their hunk, too
        <Hunk key={index} index={index} hunk={hunk} keys={keys} current={current} />
      ))}
    </div>
  )
}

function nextLine(hunks: readonly DiffHunk[], at: LinePlace | null, by: 1 | -1): LinePlace {
  if (!at) return { hunk: 0, line: 0 }
  const line = at.line + by
  if (hunks[at.hunk]?.lines[line]) return { hunk: at.hunk, line }
  const next = hunks[at.hunk + by]
  return next ? { hunk: at.hunk + by, line: by === 1 ? 0 : next.lines.length - 1 } : at
}

/** In columns. Blocks out of sight aren't measured, so the width is set for all. */
function widestLine(hunks: readonly DiffHunk[]): number {
  let width = 0
  for (const { lines } of hunks) {
    for (const line of lines) {
      const content = showInvisible(line.content)
      if (content.length * 4 <= width) continue
      const wide = content.match(/[\t\u1100-\uffff]/g) ?? []
      width = Math.max(
        width,
        wide.reduce((sum, letter) => sum + (letter === '\t' ? 3 : 1), content.length),
      )
    }
  }
  return width
}

interface HunkProps {
  index: number
  hunk: DiffHunk
  keys: ReadonlySet<string>
  current: string | null
}

/** The browser lays out only the blocks in sight. */
const BLOCK = 100
/** So many are drawn at once: more than a window shows. The others follow as soon as there is time. */
const FIRST_BLOCKS = 2

function Hunk({ index, hunk, keys, current }: HunkProps) {
  const blocks = useMemo(
    () =>
      Array.from({ length: Math.ceil(hunk.lines.length / BLOCK) }, (_, block) =>
        hunk.lines.slice(block * BLOCK, (block + 1) * BLOCK),
      ),
    [hunk],
  )
  const drawn = useDeferredValue(blocks.length, FIRST_BLOCKS)
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset groups fields
    <div role="group" aria-label={hunk.header}>
      <div className={styles.hunk}>{showInvisible(hunk.header)}</div>
      {blocks.map((lines, block) => (
        <div
          key={lineKey({ hunk: index, line: block })}
          className={styles.block}
          style={{ height: lines.length * LINE_HEIGHT }}
        >
          {(block < drawn ? lines : []).map((line, at) => {
            const key = lineKey({ hunk: index, line: block * BLOCK + at })
            return (
              <Line key={key} id={key} line={line} isPicked={keys.has(key)} isCurrent={key === current} />
            )
          })}
        </div>
      ))}
    </div>
  )
}

const MARKERS: Readonly<Record<DiffLine['type'], string>> = { add: '+', del: '−', context: '' }

interface LineProps {
  id: string
  line: DiffLine
  isPicked: boolean
  isCurrent: boolean
}

/** Its numbers and its marker are drawn by the style: they are no text to be copied, and thousands of lines stay light. */
const Line = memo(({ id, line, isPicked, isCurrent }: LineProps) => (
  // biome-ignore lint/a11y/useFocusableInteractive: the list around it has the keyboard
  <div
    role="option"
    id={id}
    className={styles.line}
    {...{ [LINE]: id }}
    data-type={line.type}
    data-numbers={`${String(line.oldNumber ?? '').padStart(5)}${String(line.newNumber ?? '').padStart(6)}`}
    data-marker={MARKERS[line.type]}
    data-current={isCurrent || undefined}
    aria-selected={isPicked}
  >
    {showInvisible(line.content) || ' '}
  </div>
))
