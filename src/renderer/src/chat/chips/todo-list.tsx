/*
 * Draws a plan as a list, each step with the icon and the data-status of its state.
 */
import { Circle, CircleCheck, CircleDashed } from 'lucide-react'
import { type TodoItem, todoText } from '../../../../shared/conversation/todos'
import styles from './todo-list.module.css'

/**
 * Needs an entry for each status, or taking Icon and label from it throws. The label is what a
 * screen reader says for the icon.
 */
const MARKS = {
  completed: { Icon: CircleCheck, label: 'Done' },
  in_progress: { Icon: CircleDashed, label: 'In progress' },
  pending: { Icon: Circle, label: 'To do' },
}

/** An agent's plan. */
export const TodoList = ({ items }: { items: readonly TodoItem[] }) => (
  <ul>
    {items.map((item, index) => {
      const { Icon, label } = MARKS[item.status]
      return (
        // biome-ignore lint/suspicious/noArrayIndexKey: steps have no other name than their place
        <li key={index} className={styles.item} data-status={item.status}>
          <Icon size={14} role="img" aria-label={label} />
          {todoText(item)}
        </li>
      )
    })}
  </ul>
)
