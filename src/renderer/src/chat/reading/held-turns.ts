import { keepUnchanged } from '../../../../shared/conversation/keep-unchanged'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'

/** The place of the first loaded turn in the whole conversation. */
export const firstPlace = ({ turns, totalTurns }: Pick<ConversationSnapshot, 'turns' | 'totalTurns'>) =>
  totalTurns - turns.length

/**
 * The newer snapshot with all that a chat shows already. Turns that didn't change are the same objects, so that nobody
 * draws them again; and those that the newer one no longer reaches back to stay, for somebody may be reading them.
 */
export function withHeldTurns(
  older: ConversationSnapshot | null,
  newer: ConversationSnapshot,
): ConversationSnapshot {
  if (!older || older.turns.length === 0) return newer
  const shift = firstPlace(newer) - firstPlace(older)
  const aligned = shift === 0 ? older.turns : shift > 0 ? older.turns.slice(shift) : padded(older, -shift)
  const turns = keepUnchanged(aligned, newer.turns) as ConversationSnapshot['turns']
  // Only the same conversation goes on where the older one stood.
  const isSame = shift > 0 && aligned[0] !== undefined && aligned[0].ts === newer.turns[0]?.ts
  return { ...newer, turns: isSame ? [...older.turns.slice(0, shift), ...turns] : turns }
}

/** Holes where the newer snapshot holds turns that the older one didn't reach back to. */
const padded = ({ turns }: ConversationSnapshot, count: number) => {
  const all = new Array<ConversationSnapshot['turns'][number]>(count)
  return all.concat(turns)
}
