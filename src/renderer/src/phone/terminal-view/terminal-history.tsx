import { useMemo } from 'react'
import { useStore } from 'zustand'
import { inOrder } from '../../chat/markdown/in-order'
import { gridRow, historyRowCount, type Run } from './cells'
import { FONT, FONT_FACE, type TerminalLink } from './terminal-link'
import styles from './terminal-screen.module.css'

export interface Size {
  width: number
  height: number
}

interface PhoneTerminalHistoryProps {
  link: TerminalLink
  /** Of the grid, unscaled. */
  natural: Size
  scale: number
  /** How high the area is. */
  room: number
}

/** Earlier rows, where the whole screen of the Mac leaves room above it. */
export function PhoneTerminalHistory({ link, natural, scale, room }: PhoneTerminalHistoryProps) {
  const screenVersion = useStore(link.state, state => state.screenVersion)
  const fontVersion = useStore(link.state, state => state.fontVersion)
  // biome-ignore lint/correctness/useExhaustiveDependencies: other letters have another width
  const letterWidth = useMemo(charWidth, [fontVersion])
  const { rows, cols } = link.emulator
  // biome-ignore lint/correctness/useExhaustiveDependencies: between its versions, the screen may be half of one
  const shown = useMemo(
    () => readHistory(link, natural, scale, room),
    [link, natural, scale, room, screenVersion],
  )
  if (shown.length === 0) return null
  const cellHeight = natural.height / rows
  return (
    <div
      className={styles.history}
      style={{ width: natural.width * scale, height: shown.length * cellHeight * scale }}
      aria-hidden
    >
      <div
        style={{
          width: natural.width,
          transform: `scale(${scale})`,
          font: `13px/${cellHeight}px ${FONT}`,
          letterSpacing: letterWidth === 0 ? 0 : natural.width / cols - letterWidth,
        }}
      >
        {inOrder(shown, runs => (
          <div style={{ height: cellHeight }}>
            {inOrder(runs, ({ text, look }) => (
              <span style={look}>{text}</span>
            ))}
          </div>
        ))}
      </div>
    </div>
  )
}

function readHistory({ emulator, theme }: TerminalLink, natural: Size, scale: number, room: number): Run[][] {
  const { buffer, rows, cols } = emulator
  const { active } = buffer
  const count = historyRowCount(room, natural.height, rows, scale, active.viewportY)
  return Array.from({ length: count }, (_, index) => {
    const row = active.getLine(active.viewportY - count + index)
    return row ? gridRow(row, cols, theme) : []
  })
}

/** Of a letter in the terminal's font; 0 when it can't be measured. */
function charWidth(): number {
  const context = document.createElement('canvas').getContext('2d')
  if (!context) return 0
  context.font = document.fonts.check(FONT_FACE) ? `13px ${FONT}` : `13px ${FONT.replace(/^[^,]+, /, '')}`
  return context.measureText('W').width
}
