import { useEffect, useMemo, useState } from 'react'
import type { BoardDisplay } from '../../../shared/organisation/board-display'
import type { BoardCards } from '../session-parts/card-model'
import { BoardCard, type ShowSession } from './board-card'

/** With the gap below it. Cards that say less are a little lower, which the bars over the lanes make up for. */
const CARD_HEIGHT = 66

interface CardStackProps {
  /** Ids of sessions, with their depth in a tree. */
  placed: readonly (string | { id: string; depth: number })[]
  cards: BoardCards
  display: BoardDisplay
  onShow: ShowSession
}

/** Cards one below the other. New ones below the screen are drawn a frame later, so that a filter answers at once. */
export function CardStack({ placed, cards, display, onShow }: CardStackProps) {
  const rows = useMemo(
    () => placed.map(row => (typeof row === 'string' ? { id: row, depth: 0 } : row)),
    [placed],
  )
  const atOnce = Math.ceil(window.innerHeight / CARD_HEIGHT)
  const [drawn, setDrawn] = useState<ReadonlySet<string>>(new Set())
  useEffect(() => {
    if (rows.slice(atOnce).every(({ id }) => drawn.has(id))) return
    return afterFrame(() => setDrawn(new Set(rows.map(({ id }) => id))))
  }, [rows, drawn, atOnce])
  return rows
    .filter(({ id }, index) => index < atOnce || drawn.has(id))
    .map(({ id, depth }) => (
      <BoardCard key={id} card={cards.get(id)!} display={display} depth={depth} onShow={onShow} />
    ))
}

/** Calls back when the next frame has been drawn. Answers how to call it off. */
function afterFrame(then: () => void): () => void {
  let timer = 0
  const frame = requestAnimationFrame(() => {
    timer = window.setTimeout(then)
  })
  return () => {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
  }
}
