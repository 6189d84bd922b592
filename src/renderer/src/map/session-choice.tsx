import type { ComponentProps, ReactNode } from 'react'
import type { SessionEntry } from '../../../shared/records/lists'
import styles from './session-choice.module.css'

interface SessionChoiceProps extends ComponentProps<'button'> {
  entry: SessionEntry
  icon?: ReactNode
  /** Beside the name. */
  mark?: ReactNode
}

/** A session among those that can be picked, with its workspace. */
export const SessionChoice = ({ entry, icon, mark, ...props }: SessionChoiceProps) => (
  <button type="button" className={styles.choice} {...props}>
    {icon}
    <span className="truncate">{entry.session.name}</span>
    {mark}
    <span className={`truncate ${styles.workspace}`}>{entry.workspace.name}</span>
  </button>
)
