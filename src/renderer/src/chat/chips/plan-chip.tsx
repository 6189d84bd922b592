/*
 * Shows a plan's progress as a chip that opens a panel with the whole list. The open flag lives in
 * Plan, so it is lost when the items become null or empty.
 */
import { ListChecks } from 'lucide-react'
import { useState } from 'react'
import { type TodoItem, todoProgress, todoText } from '../../../../shared/conversation/todos'
import { MenuHeading } from '../../ui/layers/menu'
import { ChipPanel } from './chip-panel'
import { StatusChip } from './status-chip'
import { TodoList } from './todo-list'

/** How far the agent is with its plan. */
export const PlanChip = ({ items }: { items: readonly TodoItem[] | null }) =>
  items && items.length > 0 && <Plan items={items} />

function Plan({ items }: { items: readonly TodoItem[] }) {
  const [isOpen, setIsOpen] = useState(false)
  const { done, total, current } = todoProgress(items)
  // A finished plan takes no room, but an open panel keeps it on screen: the list doesn't vanish
  // under the reader when 2/3 becomes 3/3, only once the panel is closed.
  if (done === total && !isOpen) return null
  const now = current && todoText(current)
  return (
    <div>
      <StatusChip
        title={now ? `Now: ${now}` : 'The agent’s plan'}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <ListChecks size={12} />
        <b>
          {done}/{total}
        </b>
        {now}
      </StatusChip>
      <ChipPanel label="Plan" open={isOpen} align="start" onClose={() => setIsOpen(false)}>
        <MenuHeading>
          Plan · {done}/{total} done
        </MenuHeading>
        <TodoList items={items} />
      </ChipPanel>
    </div>
  )
}
