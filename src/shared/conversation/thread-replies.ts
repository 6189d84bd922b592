import { onlyInterruptMarker } from './own-words'
import { isPrompt, stoppedPromptTurns } from './stopped-prompts'
import type { ChatThread } from './threads'
import type { ConversationTurn } from './turns'

/** The answer that a thread was forked from, among the last turns of its conversation; null when it is gone. */
export function replyForThread(
  { turns, totalTurns }: { turns: readonly ConversationTurn[]; totalTurns: number },
  { turnTs, turnIndex }: Pick<ChatThread, 'turnTs' | 'turnIndex'>,
): ConversationTurn | null {
  const isReply = (turn: ConversationTurn) => turn.role === 'assistant' && turn.ts === turnTs
  if (turnIndex === undefined) return turns.find(isReply) ?? null
  const turn = turns[turnIndex - totalTurns + turns.length]
  return turn && isReply(turn) ? turn : null
}

/** How many turns a thread shows: Claude Code keeps prompts that the person stopped. */
export function shownThreadTurnCount(turns: readonly ConversationTurn[], isClaude: boolean): number {
  if (!isClaude) return turns.length
  const last = turns.findLastIndex(turn => !onlyInterruptMarker(turn))
  const endsStopped = last >= 0 && last < turns.length - 1 && isPrompt(turns[last]!)
  return (endsStopped ? last : turns.length) - stoppedPromptTurns(turns).size
}
