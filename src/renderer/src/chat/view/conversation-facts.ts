/*
 * Works out from a snapshot which turns to hide, which messages are the person's own, and which
 * number each answer has. Hidden turns are given as indexes into the loaded turns, whereas a
 * message's `place` counts from the start of the conversation; mixing the two goes unnoticed until
 * earlier turns are left unloaded.
 */
import { can } from '../../../../shared/agents'
import { isPersonTurn, userTurnWords } from '../../../../shared/conversation/own-words'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import {
  type ReturnedPrompt,
  returnedPromptTurns,
  stoppedPromptTurns,
} from '../../../../shared/conversation/stopped-prompts'
import type { ConversationTurn } from '../../../../shared/conversation/turns'
import { firstPlace } from '../reading/held-turns'
import type { OwnMessage } from './message-rail'

type Loaded = Pick<ConversationSnapshot, 'turns' | 'totalTurns'>

/** The places of turns that aren't shown: prompts that were stopped before they were answered. */
export function hiddenTurnsOf(
  { turns, agent }: Pick<ConversationSnapshot, 'turns' | 'agent'>,
  returned: ReturnedPrompt | null,
): ReadonlySet<number> {
  if (!can(agent, 'returnPrompts')) return new Set()
  // The set is added to below, so it has to be this call's own.
  const hidden = stoppedPromptTurns(turns)
  // Without a time the returned prompt can't be matched to a turn, and just the stopped ones are
  // hidden.
  const inMessageBox = returned?.ts ? returnedPromptTurns(turns, returned.text, returned.ts) : null
  for (const place of inMessageBox ?? []) hidden.add(place)
  return hidden
}

export function ownMessages(snapshot: Loaded, hidden: ReadonlySet<number>): OwnMessage[] {
  const first = firstPlace(snapshot)
  // With 40 as the first place, index 2 becomes place 42. Blank lines shrink to a space while
  // single breaks stay: "a\n\nb\nc" gives "a b\nc".
  return snapshot.turns.flatMap((turn, index) =>
    turn.via || hidden.has(index) || !isPersonTurn(turn)
      ? []
      : {
          place: first + index,
          words: userTurnWords(turn)
            .trim()
            .replace(/\n{2,}/g, ' '),
        },
  )
}

/** Null unless every answer is there to be counted. */
export function answerNumbersOf({
  turns,
  totalTurns,
  truncated,
}: Pick<ConversationSnapshot, 'turns' | 'totalTurns' | 'truncated'>): ReadonlyMap<
  ConversationTurn,
  number
> | null {
  // With earlier turns absent the count would start too low.
  if (truncated || turns.length < totalTurns) return null
  // User, assistant, user, assistant numbers the answers 1 and 2. The keys are the turn objects
  // themselves, so look up with turns of the same snapshot.
  return new Map(turns.filter(({ role }) => role === 'assistant').map((turn, index) => [turn, index + 1]))
}
