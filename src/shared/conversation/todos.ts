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
