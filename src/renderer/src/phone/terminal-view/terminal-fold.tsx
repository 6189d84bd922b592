import { type RefObject, type TouchEvent, useLayoutEffect, useMemo, useRef } from 'react'
import { useStore } from 'zustand'
import { emulatorInternals } from '../../../../shared/emulator/internals'
import { inOrder } from '../../chat/markdown/in-order'
import { classes } from '../../ui/classes'
import { type FoldedLine, foldRows } from './cells'
import type { TerminalLink } from './terminal-link'
import styles from './terminal-screen.module.css'

const HISTORY_STEP_PX = 18
const STICK_PX = 24

function readScreen({ emulator, theme }: TerminalLink): FoldedLine[] {
  const { active } = emulator.buffer
  const isHidden = emulatorInternals(emulator)?.cursorHidden === true
  return foldRows(row => active.getLine(row), {
    first: active.viewportY,
    count: emulator.rows,
    cols: emulator.cols,
    theme,
    cursor: isHidden ? null : { row: active.baseY + active.cursorY, column: active.cursorX },
  })
}

/** The screen with its lines folded to the phone's width, in letters that can be read. */
export function PhoneTerminalFold({
  link,
  area,
}: {
  link: TerminalLink
  area: RefObject<HTMLDivElement | null>
}) {
  const screenVersion = useStore(link.state, state => state.screenVersion)
  // biome-ignore lint/correctness/useExhaustiveDependencies: between its versions, the screen may be half of one
  const lines = useMemo(() => readScreen(link), [link, screenVersion])
  const endings = useStore(link.state, state => state.endings)
  const followsEnd = useRef(true)
  /** Where it has scrolled to itself. */
  const ownTop = useRef(Number.NaN)
  const touchY = useRef<number | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the person went to the end
  useLayoutEffect(() => {
    followsEnd.current = true
  }, [endings])
  useLayoutEffect(() => {
    // Nothing moves under a finger.
    if (!followsEnd.current || touchY.current !== null) return
    const { current } = area
    current!.scrollTop = current!.scrollHeight
    // Some programs have their input far above the last row.
    const cursor = current!.querySelector('.phone-fold-cursor')
    const above = cursor && current!.getBoundingClientRect().top - cursor.getBoundingClientRect().top
    if (above && above > 0) current!.scrollTop -= above + current!.clientHeight / 3
    ownTop.current = current!.scrollTop
  })
  const noteEnd = () => {
    const { scrollTop, scrollHeight, clientHeight } = area.current!
    if (Math.abs(scrollTop - ownTop.current) <= 1) return
    ownTop.current = Number.NaN
    followsEnd.current = scrollHeight - clientHeight - scrollTop <= STICK_PX
    link.isReading = !followsEnd.current
  }
  /** At its edges, the finger goes on into the terminal's history. */
  const move = ({ touches }: TouchEvent) => {
    if (touchY.current === null || touches.length !== 1) return
    const { scrollTop, scrollHeight, clientHeight } = area.current!
    const y = touches[0]!.clientY
    const way = y - touchY.current
    const isAtEdge = way > 0 ? scrollTop <= 0 : scrollHeight - clientHeight - scrollTop <= 1
    if (!isAtEdge) {
      touchY.current = y
      return
    }
    const steps = Math.trunc(way / HISTORY_STEP_PX)
    if (steps === 0) return
    // What is left of the way counts with the next step.
    touchY.current += steps * HISTORY_STEP_PX
    link.scrollLines(-steps)
  }
  const letGo = () => {
    touchY.current = null
  }
  return (
    <div
      ref={area}
      className={styles.fold}
      onScroll={noteEnd}
      onTouchStart={({ touches }) => {
        touchY.current = touches.length === 1 ? touches[0]!.clientY : null
      }}
      onTouchMove={move}
      onTouchEnd={letGo}
      onTouchCancel={letGo}
    >
      {inOrder(lines, drawLine)}
    </div>
  )
}

const drawLine = ({ runs, cursor, isRule }: FoldedLine) => (
  <div className={classes(isRule && styles.rule)}>
    {runs.length === 0
      ? '\u200b'
      : inOrder(runs, ({ text, look }, index) => (
          <span style={look} className={index === cursor ? 'phone-fold-cursor' : undefined}>
            {text}
          </span>
        ))}
  </div>
)
