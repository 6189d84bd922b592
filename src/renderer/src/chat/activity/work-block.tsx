/*
 * Draws the work of a turn as one foldable line that tells its state, duration and tallies, with
 * the parts beneath when open. `live` and `waiting` decide the words, and the parts supply the
 * numbers. Each part is drawn inside a `FoldsIn` with its index, so that its own fold is
 * remembered beneath that of the block; toggling the block clears what was remembered for the
 * parts.
 */
import { Ban, Brain, CircleAlert, CircleStop } from 'lucide-react'
import { memo, type ReactElement } from 'react'
import type { TurnPart } from '../../../../shared/conversation/turns'
import { workFailed } from '../../../../shared/conversation/work'
import { Spinner } from '../../ui/measures'
import { inOrder } from '../markdown/in-order'
import { Markdown } from '../markdown/markdown'
import { Elapsed } from './elapsed'
import { Arrow, Fold } from './fold'
import { FoldsIn, useKeptFold } from './kept-folds'
import { TaskResultCard } from './task-results'
import { TodoRow, ToolRow } from './tool-row'
import styles from './work.module.css'
import { formatWorkDuration, workSummary } from './work-words'

interface WorkBlockProps {
  parts: readonly TurnPart[]
  /** The agent is working on it now. */
  live: boolean
  /** A question of the agent is on screen. */
  waiting?: boolean
  /** Counts until the person decides. */
  startsOpen: boolean
  /** Those of the whole turn. */
  startTs: string | null
  endTs: string | undefined
}

/** What an agent did between a message and its answer. */
export function WorkBlock({ parts, live, waiting = false, startsOpen, startTs, endTs }: WorkBlockProps) {
  const [isOpen, toggle] = useKeptFold(startsOpen)
  // A question on screen wins over `live`: spinner and clock go, and "Waiting for your answer"
  // takes their place. If neither holds, the line says "Worked".
  const isAtWork = live && !waiting
  // A call without a result may still run, or wait for somebody: nobody knows how long that takes.
  const isUnfinished = parts.some(part => part.kind === 'tool' && part.state === 'pending')
  // Null leaves the bare word "Worked", without a time.
  const duration = isUnfinished ? null : formatWorkDuration(startTs, endTs)
  const summary = workSummary(parts)
  const failed = workFailed(parts)
  // Refused and stopped calls are tallied by their own flags, apart from `failed`, so a call with
  // both flags would count in both.
  const refused = parts.filter(part => part.kind === 'tool' && part.refused).length
  const stopped = parts.filter(part => part.kind === 'tool' && part.stopped).length
  return (
    <div className={styles.work}>
      <button type="button" className={styles.head} aria-expanded={isOpen} onClick={toggle}>
        <Arrow isOpen={isOpen} />
        {isAtWork && <Spinner label="Working" />}
        <span>
          {waiting && 'Waiting for your answer'}
          {isAtWork && 'Working…'}
          {isAtWork && <Elapsed />}
          {!live && !waiting && (duration ? `Worked for ${duration}` : 'Worked')}
        </span>
        {summary && <span className={`truncate ${styles.count}`}>· {summary}</span>}
        {refused > 0 && (
          <span className={styles.refused}>
            <Ban size={14} />
            {refused} refused
          </span>
        )}
        {stopped > 0 && (
          <span className={styles.refused}>
            <CircleStop size={14} />
            {stopped} stopped
          </span>
        )}
        {failed > 0 && (
          <span className={styles.failed}>
            <CircleAlert size={14} />
            {failed} failed
          </span>
        )}
      </button>
      {isOpen && (
        <div className={styles.body}>
          {inOrder(parts, (part, index) => (
            <FoldsIn part={index}>
              <WorkPart part={part} />
            </FoldsIn>
          ))}
        </div>
      )}
    </div>
  )
}

/**
 * Memoized by its part: while new parts come in, those whose object is unchanged aren't drawn
 * again on that account.
 */
const WorkPart = memo(function WorkPart({ part }: { part: TurnPart }): ReactElement | null {
  switch (part.kind) {
    case 'tool':
      return part.name === 'TodoWrite' || part.name === 'update_plan' ? (
        <TodoRow tool={part} />
      ) : (
        <ToolRow tool={part} />
      )
    case 'thinking':
      return <ThinkingRow text={part.text} />
    case 'text':
      return <Markdown className={`chat-md-commentary ${styles.commentary}`} text={part.text} />
    case 'task_result':
      return <TaskResultCard tasks={part.tasks} />
    case 'notice':
      return <p className={styles.notice}>{part.text}</p>
    default:
      // Kinds without a case, such as `skill`, draw nothing here, though they can still count in
      // the summary.
      return null
  }
})

const ThinkingRow = ({ text }: { text: string }) => (
  <Fold icon={<Brain size={14} />} head={<span>Thinking</span>}>
    {() => <div className={`${styles.detail} ${styles.thinking}`}>{text}</div>}
  </Fold>
)
