import { readToolInput } from './tool-input'
import type { ConversationTurn, TurnPart } from './turns'

/** One step of the plan that an agent keeps. */
export interface TodoItem {
  label: string
  status: 'pending' | 'in_progress' | 'completed'
  /** What is said while it is being done. */
  active?: string
}

export const todoText = ({ label, status, active }: TodoItem) => (status === 'in_progress' && active) || label

export function todoProgress(items: readonly TodoItem[]) {
  return {
    done: items.filter(item => item.status === 'completed').length,
    total: items.length,
    current: items.find(item => item.status === 'in_progress'),
  }
}

/** The tools with which agents keep their plans: the list in their input, and what its entries call their labels. */
const PLAN_TOOLS: Readonly<Record<string, { list: string; label: string }>> = {
  TodoWrite: { list: 'todos', label: 'content' },
  update_plan: { list: 'plan', label: 'step' },
}

/** The plan that a tool call writes down; null for any other call, and for a plan that can't be read. */
export function todoSnapshot(part: TurnPart): TodoItem[] | null {
  const tool = part.kind === 'tool' && Object.hasOwn(PLAN_TOOLS, part.name) && PLAN_TOOLS[part.name]
  const entries = tool && readToolInput(part)[tool.list]
  if (!tool || !Array.isArray(entries)) return null
  const items = entries.map(entry => todoItem(Object(entry), tool.label))
  return items.every(item => item !== null) ? items : null
}

function todoItem(entry: Record<string, unknown>, labelName: string): TodoItem | null {
  const text = (name: string) => (typeof entry[name] === 'string' ? entry[name].trim() : '')
  const [label, active] = [text(labelName), text('activeForm')]
  if (label === '') return null
  const status =
    entry['status'] === 'completed' || entry['status'] === 'in_progress' ? entry['status'] : 'pending'
  return { label, status, ...(active && { active }) }
}

/** The plan as it stands; null for a conversation without one. */
export function latestTodos(turns: readonly ConversationTurn[]): TodoItem[] | null {
  for (const { parts } of turns.toReversed()) {
    for (const part of parts.toReversed()) {
      const items = todoSnapshot(part)
      if (items) return items
    }
  }
  return null
}
