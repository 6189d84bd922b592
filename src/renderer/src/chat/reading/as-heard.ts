import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'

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

/** Whether more was said since a conversation from before: the agent was at it then, has finished something unseen, or asks. */
export const isBehind = (old: ConversationSnapshot, heard: Partial<HeardState>) =>
  heard.state === 'waiting'
    ? !isAskingStill(old, heard)
    : heard.state === 'done' || (old.working && heard.state !== 'working')

/** A conversation from before tells what was said. What the agent does now, only the page can tell. */
export const asHeard = (old: ConversationSnapshot, heard: Partial<HeardState>): ConversationSnapshot => ({
  ...old,
  working: heard.state === 'working',
  prompt: isAskingStill(old, heard) ? old.prompt : null,
})
