import type { AgentConversationItem, AgentConversationList } from '../../../../shared/agent-conversations'

type Named = Pick<AgentConversationItem, 'agent' | 'id'>

export const itemKey = ({ agent, id }: Named) => `${agent}:${id}`

/** Whether the agent in front of the terminal has this conversation open. */
export const isRunning = ({ agent, id }: Named, { front }: AgentConversationList) =>
  agent === front.kind && id === front.runningId

/** Whether a conversation can't be connected now: another session has it, or the program in front forbids it. */
export function isBlocked(item: AgentConversationItem, list: AgentConversationList | null): boolean {
  if (!list || item.linkedTo) return true
  const { kind, runningId } = list.front
  if (kind === 'claude' || kind === 'unknown') return true
  return kind === 'codex' && (item.agent !== 'codex' || (runningId !== null && item.id !== runningId))
}

/** The conversation to start with: what was picked before, else the likeliest. Empty when none can be connected. */
export function firstChoice(list: AgentConversationList, pickedKey: string): string {
  const free = list.items.filter(item => !isBlocked(item, list))
  const { current } = list
  const choice =
    free.find(item => itemKey(item) === pickedKey) ??
    free.find(item => isRunning(item, list)) ??
    free.find(item => current && itemKey(item) === itemKey(current)) ??
    free.find(item => item.startedHere) ??
    free[0]
  return choice ? itemKey(choice) : ''
}

const dates = new Intl.DateTimeFormat(undefined, {
  month: 'short',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
})

export const dateLabel = (at: number) => dates.format(at)

export const sizeLabel = (bytes: number) => `${Math.max(1, Math.round(bytes / 1024))} KB`
