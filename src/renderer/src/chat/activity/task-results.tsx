/*
 * Lists reports as folds that show a title and status and open to the result as Markdown.
 */
import type { TaskReport } from '../../../../shared/conversation/turns'
import { Markdown } from '../markdown/markdown'
import { Fold } from './fold'
import { FoldsIn } from './kept-folds'
import styles from './work.module.css'

/** What subagents and background tasks brought back. */
export const TaskResultCard = ({ tasks }: { tasks: readonly TaskReport[] }) => (
  <div>
    {tasks.map(task => (
      <FoldsIn key={task.id} part={task.id}>
        <TaskResultRow task={task} />
      </FoldsIn>
    ))}
  </div>
)

/**
 * Its fold takes its place from the `FoldsIn` around the row, so it is remembered by the task's
 * id. An empty result opens to nothing.
 */
const TaskResultRow = ({ task: { title, status, result } }: { task: TaskReport }) => (
  <Fold
    head={
      <>
        <span className="truncate">{title}</span>
        <span className={styles.outcome} data-outcome={status}>
          {status}
        </span>
      </>
    }
  >
    {() => result !== '' && <Markdown className={`chat-md-small ${styles.note}`} text={result} />}
  </Fold>
)
