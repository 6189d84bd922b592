import { isCommandText, isPersonTurn, onlyInterruptMarker, userTurnWords } from './own-words'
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

/** How many turns a thread shows: Claude Code keeps prompts that the person stopped and wrote anew. */
export function shownThreadTurnCount(turns: readonly ConversationTurn[], isClaude: boolean): number {
  if (!isClaude) return turns.length
  let shown = turns.length
  for (let index = 0; index < turns.length; index++) {
    if (!isPrompt(turns[index]!)) continue
    let next = index + 1
    while (next < turns.length && onlyInterruptMarker(turns[next]!)) next++
    const follower = turns[next]
    const isStopped = follower ? isPersonTurn(follower) : next > index + 1
    if (isStopped) shown -= next - index
  }
  return shown
}

function isPrompt(turn: ConversationTurn): boolean {
  return !turn.via && isPersonTurn(turn) && !isCommandText(userTurnWords(turn))
}
