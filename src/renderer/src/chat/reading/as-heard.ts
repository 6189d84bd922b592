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

/** Whether more was said since a conversation from before: the agent was at it then, or has finished something unseen. */
export const isBehind = (old: ConversationSnapshot, state?: string) =>
  state === 'done' || (old.working && state !== 'working' && state !== 'waiting')

/** A conversation from before tells what was said. What the agent does now, only the page can tell. */
export function asHeard(old: ConversationSnapshot, state?: string, question?: string): ConversationSnapshot {
  const isAsking = state === 'waiting' && isSameQuestion(question, old.prompt?.question)
  return { ...old, working: state === 'working', prompt: isAsking ? old.prompt : null }
}
