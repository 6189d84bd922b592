/*
 * Turns one logged message into one text part, whichever of its two records comes first. The text
 * is cleaned and compared with a short list of recent messages in the parse state. It then either
 * merges into its twin or joins a turn and is remembered.
 */
import type { TextPart, TextPhase } from '../../../shared/conversation/turns'
import type { JsonRecord } from '../../disk/json-record'
import { withoutMemoryCitations } from './memory-citations'
import { questionReply, withoutPlanTags } from './message-text'
import { addUserTurn, assistantTurn, type CodexParseState, type RecentMessage } from './parse-state'

const MAX_RECENT_MESSAGES = 8
const PAIRING_WINDOW_MS = 1_000

interface Message extends Pick<RecentMessage, 'role' | 'text' | 'source' | 'time'> {
  phase?: TextPhase
}

/** Codex logs most messages twice, once as each kind of record and in either order; both make one part. */
export function takeMessage(state: CodexParseState, message: Message): void {
  const { role, source, time, phase } = message
  const text =
    role === 'user'
      ? (questionReply(message.text) ?? message.text)
      : withoutPlanTags(withoutMemoryCitations(message.text))
  if (text.trim() === '') return

  // The newest unpaired match wins, and pairing uses it up: two equal prompts from one source,
  // then two from the other, make two parts.
  const twin = state.recentMessages.findLast(
    recent =>
      !recent.paired &&
      recent.role === role &&
      recent.text === text &&
      recent.source !== source &&
      isSameMoment(recent.time, time),
  )
  if (twin) {
    twin.paired = true
    // A twin adds nothing but its phase. Calling assistantTurn here would delete the finished
    // turn's done mark.
    if (phase) twin.part.phase = phase
    return
  }

  const part: TextPart = { kind: 'text', text }
  if (phase) part.phase = phase
  if (role === 'user') addUserTurn(state, part, time)
  else assistantTurn(state, time).parts.push(part)
  state.recentMessages.push({ role, text, source, time, paired: false, part })
  if (state.recentMessages.length > MAX_RECENT_MESSAGES) state.recentMessages.shift()
}

export function phaseOf({ phase }: JsonRecord): TextPhase | undefined {
  return phase === 'commentary' || phase === 'final_answer' ? phase : undefined
}

function isSameMoment(one: string | null, other: string | null): boolean {
  // Two missing times count as equal; a single missing one matches nothing.
  if (one === other) return true
  return one !== null && other !== null && Math.abs(Date.parse(one) - Date.parse(other)) <= PAIRING_WINDOW_MS
}
