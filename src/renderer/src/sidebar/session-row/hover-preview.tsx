import { SquareTerminal } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import type { AppSettings } from '../../../../shared/records/settings'
import { isMenuOpen } from '../../ui/layers/menu'
import styles from './hover-preview.module.css'

const HOVER_DELAY_MS = 300
const HOVER_LINGER_MS = 400
const DEFAULT_LINE_COUNT = 5

interface Preview {
  row: HTMLElement
  lines: string[]
  top: number
  left: number
}

/** The last lines of a session's terminal, read while the pointer rests on its row. */
export function useHoverPreview(
  sessionId: string,
  isActive: boolean,
  settings: AppSettings['terminalPreview'],
) {
  const [preview, setPreview] = useState<Preview | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const isInside = useRef(false)
  const isWanted = !isActive && settings?.enabled === true

  useEffect(() => () => clearTimeout(timer.current), [])
  useEffect(() => {
    if (!isWanted) setPreview(null)
  }, [isWanted])

  const show = async (row: HTMLElement) => {
    try {
      const lines = await window.api.getTerminalPreview(sessionId, settings?.lineCount ?? DEFAULT_LINE_COUNT)
      const { top, right } = row.getBoundingClientRect()
      const isWatched = row.matches(':hover') && !isMenuOpen()
      if (isWatched && lines.length > 0) setPreview({ row, lines, top, left: right + 8 })
    } catch (error) {
      console.error('Failed to get terminal preview:', error)
    }
  }
  const leave = () => {
    isInside.current = false
    clearTimeout(timer.current)
    if (preview) timer.current = setTimeout(setPreview, HOVER_LINGER_MS, null)
  }

  // A row that moves in the list slips away from under the pointer without being told that the pointer left.
  const noticeLoss = useEffectEvent(() => {
    if (isInside.current && !preview?.row.matches(':hover')) leave()
  })
  const isShown = preview !== null
  useEffect(() => {
    if (!isShown) return
    const listen = () => noticeLoss()
    window.addEventListener('mousemove', listen)
    return () => window.removeEventListener('mousemove', listen)
  }, [isShown])

  return {
    preview: isWanted ? preview : null,
    enter: (row: HTMLElement) => {
      isInside.current = true
      clearTimeout(timer.current)
      if (isWanted && !preview) timer.current = setTimeout(show, HOVER_DELAY_MS, row)
    },
    leave,
    /** A press is for something else, such as the menu that would lie under the preview. */
    press: () => {
      clearTimeout(timer.current)
      setPreview(null)
    },
  }
}

const VIEWPORT_MARGIN_PX = 8

/** Beside the lowest rows there is no room for all of it. */
function moveIntoWindow(panel: HTMLElement | null): void {
  if (!panel) return
  const lowest = window.innerHeight - panel.offsetHeight - VIEWPORT_MARGIN_PX
  if (panel.offsetTop > lowest) panel.style.top = `${lowest}px`
}

export function HoverPreview({ name, preview }: { name: string; preview: Preview | null }) {
  // It is drawn until it has faded away.
  const [drawn, setDrawn] = useState(preview)
  if (preview && preview !== drawn) setDrawn(preview)
  if (!drawn) return null
  return createPortal(
    <div
      ref={moveIntoWindow}
      className={styles.preview}
      style={{ top: drawn.top, left: drawn.left }}
      data-leaving={!preview}
      onAnimationEnd={() => !preview && setDrawn(null)}
    >
      <header className={styles.head}>
        <SquareTerminal size={14} />
        <span className="truncate">{name}</span>
        <span className={styles.hint}>Disable in Settings → Terminal</span>
      </header>
      <pre className={styles.lines}>{drawn.lines.join('\n')}</pre>
    </div>,
    document.body,
  )
}
