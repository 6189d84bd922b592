/*
 * Folds stored messages, in the order given, into chat turns. A message from the person that has
 * parts becomes a user turn, while the agent's steps in a row gather in one assistant turn until a
 * step that stopped closes it. What `settled` and `askedAt` hold carries over from message to
 * message, so the order matters.
 */
import type { ConversationTurn } from '../../../shared/conversation/turns'
import type { ShownMessage } from './shown-message'

/** The conversation that the first `end` messages tell. */
export function opencodeTurns(messages: readonly ShownMessage[], end = messages.length): ConversationTurn[] {
  const builder = new TurnBuilder()
  for (const message of messages.slice(0, end)) builder.add(message)
  // Empty turns go only here, since a later step may still fill one.
  return builder.turns.filter(turn => turn.parts.length > 0)
}

class TurnBuilder {
  readonly turns: ConversationTurn[] = []
  /** When the person last wrote, in milliseconds since the epoch. */
  private askedAt: number | undefined
  /** Whether the last step finished its answer: the next one begins a turn. */
  private settled = false

  add(message: ShownMessage): void {
    if (message.kind === 'step') this.addStep(message)
    else if (message.kind !== 'none') this.addPrompt(message)
  }

  private addPrompt({ kind, parts, created }: ShownMessage): void {
    if (parts.length > 0) this.turns.push({ role: 'user', ts: isoText(created), parts })
    if (kind === 'prompt') this.askedAt = created
    // A summary without parts adds no turn, yet the step after it must not join the assistant turn
    // before it.
    this.settled = kind === 'summary'
  }

  private addStep({ parts, created, completed, stopped }: ShownMessage): void {
    let turn = this.turns.at(-1)
    if (turn?.role !== 'assistant' || this.settled) {
      turn = { role: 'assistant', ts: isoText(created), parts: [] }
      this.turns.push(turn)
    }
    turn.parts.push(...parts)
    const latest = isoText(completed ?? created)
    if (latest) turn.end_ts = latest
    delete turn.done
    if (stopped && completed !== undefined) {
      turn.done = { at: new Date(completed).toISOString() }
      // Asked at 1000 and completed at 4500 gives 3500. With neither a prompt nor a start time
      // this is NaN, which fails the check below.
      const ms = completed - (this.askedAt ?? Date.parse(turn.ts ?? ''))
      if (ms >= 0) turn.done.ms = ms
    }
    this.settled = stopped
  }
}

function isoText(time: number | undefined): string | null {
  return time === undefined ? null : new Date(time).toISOString()
}
