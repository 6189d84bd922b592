import type { ConversationSnapshot } from './snapshot'
import type { ConversationTurn } from './turns'

/** A snapshot without what the asking page has already. A long one comes in several answers. */
export interface ConversationChanges extends Omit<ConversationSnapshot, 'turns'> {
  /** Every turn of the snapshot, in order, by a number that stands for its present state. */
  turnIds: number[]
  /** Turns that the page lacks, as many as one answer takes. */
  changed: ChangedTurn[]
}

export interface ChangedTurn {
  id: number
  turn: ConversationTurn
  /** The turn grew: its first parts are those of the state with this number. */
  after?: { id: number; parts: number }
}

/** What a page holds of a conversation, so that each read brings only what changed. */
export class KnownTurns {
  private turns = new Map<number, ConversationTurn>()

  /**
   * Reads the conversation. `ask` is told the turns that are known and may be called several times, so one read must have
   * ended before the next. Turns and parts that didn't change are the objects that they were before.
   */
  async read(
    ask: (known: number[]) => Promise<ConversationChanges | null>,
  ): Promise<ConversationSnapshot | null> {
    for (;;) {
      const changes = await ask([...this.turns.keys()])
      if (!changes) return null
      const { turnIds, changed, ...snapshot } = changes
      for (const change of changed) this.turns.set(change.id, this.wholeTurn(change))
      const turns = turnIds.flatMap(id => this.turns.get(id) ?? [])
      if (turns.length < turnIds.length) continue
      this.turns = new Map(turnIds.map((id, index) => [id, turns[index]!]))
      return { ...snapshot, turns }
    }
  }

  private wholeTurn({ turn, after }: ChangedTurn): ConversationTurn {
    if (!after) return turn
    const before = this.turns.get(after.id)!.parts.slice(0, after.parts)
    return { ...turn, parts: [...before, ...turn.parts] }
  }
}
