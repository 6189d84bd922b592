import { useDeferredValue, useMemo } from 'react'
import type { BoardDisplay } from '../../../shared/organisation/board-display'
import { BoardCard, type ShowSession } from './board-card'
import type { BoardCards } from './card-model'

/** As many as fit on most screens. Those below them are drawn a moment later, so that a filter answers at once. */
const AT_ONCE = 14

interface CardStackProps {
  /** Ids of sessions, with their depth in a tree. */
  placed: readonly (string | { id: string; depth: number })[]
  cards: BoardCards
  display: BoardDisplay
  onShow: ShowSession
}

/** Cards one below the other. */
export function CardStack({ placed, cards, display, onShow }: CardStackProps) {
  const rows = useMemo(
    () => placed.map(row => (typeof row === 'string' ? { id: row, depth: 0 } : row)),
    [placed],
  )
  const first = rows.slice(0, AT_ONCE)
  const others = useDeferredValue(
    useMemo(() => rows.slice(AT_ONCE), [rows]),
    [],
  )
  // They may be those of before the last change.
  const below = others.filter(({ id }) => cards.has(id) && first.every(row => row.id !== id))
  return [...first, ...below].map(({ id, depth }) => (
    <BoardCard key={id} card={cards.get(id)!} display={display} depth={depth} onShow={onShow} />
  ))
}
