import type { ConversationSnapshot } from './snapshot'
import type { ConversationTurn } from './turns'

/** A snapshot without the turns that the asking page has already. */
export interface ConversationChanges extends Omit<ConversationSnapshot, 'turns'> {
  /** Every turn of the snapshot, in order, by a number that stands for its present state. */
  turnIds: number[]
  newTurns: [id: number, turn: ConversationTurn][]
}

/** What a page holds of a conversation, so that each read brings only what changed. */
export class KnownTurns {
  private turns = new Map<number, ConversationTurn>()

  ids(): number[] {
    return [...this.turns.keys()]
  }

  /** The whole snapshot. Turns that didn't change are the objects that they were before. */
  add({ turnIds, newTurns, ...snapshot }: ConversationChanges): ConversationSnapshot {
    const all = new Map([...this.turns, ...newTurns])
    const turns = turnIds.flatMap(id => all.get(id) ?? [])
    this.turns = new Map(turnIds.map((id, index) => [id, turns[index]!]))
    return { ...snapshot, turns }
  }
}
