import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import { hasEndedTurn } from '../../../../shared/conversation/work'

/** What a page knows of an agent beside its conversation. */
export interface HeardState {
  state: string
  /** What it asks. */
  question?: string
}

/** One may be cut, or tell more behind the same words. */
export function isSameQuestion(one = '', other = ''): boolean {
  const [a, b] = [one, other].map(words => words.replace(/…$/, '')) as [string, string]
  return a.startsWith(b) || b.startsWith(a)
}

/** The question that a conversation from before shows is still the one that waits. */
const isAskingStill = ({ prompt }: ConversationSnapshot, { state, question }: Partial<HeardState>) =>
  state === 'waiting' && prompt !== null && isSameQuestion(question, prompt.question)

/**
 * Whether more was said since a conversation from before: the agent asks something else, has finished something unseen, or rests
 * from what it was at then. While it works, that is said in any case.
 */
export function isBehind(old: ConversationSnapshot, heard: Partial<HeardState>): boolean {
  if (heard.state === 'waiting') return !isAskingStill(old, heard)
  return heard.state === 'done' || (heard.state !== 'working' && wasAtIt(old))
}

function wasAtIt({ working, prompt, turns }: ConversationSnapshot): boolean {
  const last = turns.at(-1)
  // Its screen may have shown work for a moment longer.
  return prompt !== null || (working && !(last && hasEndedTurn(last)))
}

/** A conversation from before tells what was said. What the agent does now, only the page can tell. */
export const asHeard = (old: ConversationSnapshot, heard: Partial<HeardState>): ConversationSnapshot => ({
  ...old,
  working: heard.state === 'working',
  prompt: isAskingStill(old, heard) ? old.prompt : null,
})
