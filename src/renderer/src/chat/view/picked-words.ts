/*
 * Turns a selection in the chat into the beginning of a comment on it. The two ends of the
 * selection lead to a turn element, its number to the turn in the snapshot, and that to the
 * session, time and answer number that go with the words.
 */
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import type { ConversationTurn } from '../../../../shared/conversation/turns'
import { selectedWords } from '../markdown/folded-lines'
import { firstPlace } from '../reading/held-turns'
import { commentInChat } from '../turns/answer-copies'

/** The beginning of a message about words that are selected within one answer; undefined for any others. */
export function commentOnPicked(
  text: string,
  scroller: Element,
  snapshot: ConversationSnapshot,
  answerNumbers: ReadonlyMap<ConversationTurn, number> | null,
): string | undefined {
  const selection = getSelection()
  // The selection may have changed since `text` was taken. It is compared trimmed, so `text` has
  // to come trimmed as well.
  if (!selection || selection.isCollapsed || selectedWords(selection).trim() !== text) return undefined
  const [start, end] = [selection.anchorNode, selection.focusNode].map(node => answerAround(node, scroller))
  if (!start || start !== end) return undefined
  // `data-turn` counts from the start of the conversation, the array from the first turn held:
  // with a first place of 40, turn 52 is at index 12.
  const turn = snapshot.turns[Number(start.dataset['turn']) - firstPlace(snapshot)]
  if (!turn) return undefined
  const { sessionId, sessionName } = snapshot
  const place = {
    sessionId,
    sessionName,
    at: turn.end_ts ?? turn.ts,
    answerNumber: answerNumbers?.get(turn),
    answerTotal: answerNumbers?.size,
  }
  return commentInChat(place, text)
}

function answerAround(node: Node | null, scroller: Element): HTMLElement | null {
  // Selections mostly end in text nodes, which have no `closest`.
  const element = node instanceof Element ? node : node?.parentElement
  const answer = element?.closest('[data-answer]')
  return answer && scroller.contains(answer) ? answer.closest<HTMLElement>('[data-turn]') : null
}
