/** One step of the plan that an agent keeps. */
export interface PlanItem {
  label: string
  status: 'pending' | 'in_progress' | 'completed'
  /** What is said while it is being done. */
  active?: string
}

export const planItemText = ({ label, status, active }: PlanItem) =>
  (status === 'in_progress' && active) || label

export function planProgress(items: readonly PlanItem[]) {
  return {
    done: items.filter(item => item.status === 'completed').length,
    total: items.length,
    current: items.find(item => item.status === 'in_progress'),
  }
}
