/*
 * Shows how many shells, agents and tasks run in the background, and lists them in a panel on
 * demand. The counts on the chip come from the conversation's meta, while the list is read through
 * the transport, and only while the panel is open. Each answer replaces the list and carries a
 * clock offset, which the panel adds to the local time before it works out how long a task has
 * run. A failed read leaves the last list standing and sets a flag that chooses the note above it.
 */
import {
  Bot,
  ChevronDown,
  ChevronRight,
  CircleCheck,
  CircleHelp,
  CircleSlash,
  CircleX,
  SquareTerminal,
} from 'lucide-react'
import { useEffect, useState } from 'react'
import type { BackgroundTask } from '../../../../shared/conversation/background-task'
import type { BackgroundTasks, ChatTransport } from '../../../../shared/conversation/chat-transport'
import type { ConversationMeta } from '../../../../shared/conversation/snapshot'
import { formatElapsed } from '../../../../shared/text/elapsed'
import { MenuHeading, MenuNote } from '../../ui/layers/menu'
import { Spinner } from '../../ui/measures'
import { useNow } from '../../ui/use-now'
import styles from './background-chip.module.css'
import { ChipPanel, PanelRow } from './chip-panel'
import { StatusChip } from './status-chip'

/**
 * The pause after an answer, not a fixed rate: if a read takes one second, the next begins about
 * four seconds after the last one began.
 */
const POLL_MS = 3000

interface BackgroundChipProps {
  meta: ConversationMeta | null
  transport: Pick<ChatTransport, 'listBackgroundTasks'>
  sessionId: string
}

/** What the agent runs beside the conversation. */
export const BackgroundChip = ({ meta, transport, sessionId }: BackgroundChipProps) =>
  meta?.background && (
    <SessionBackground
      key={sessionId}
      background={meta.background}
      transport={transport}
      sessionId={sessionId}
    />
  )

/** The list as it was last read. */
interface TaskList extends BackgroundTasks {
  /** How far the clock of its machine is ahead of this one's. */
  clockOffset: number
}

/**
 * The background is required here because the outer component renders this one only when there is
 * one.
 */
interface SessionBackgroundProps extends Omit<BackgroundChipProps, 'meta'> {
  background: NonNullable<ConversationMeta['background']>
}

/**
 * Its caller keys it by session id, so a change of session starts with a closed panel and no list
 * instead of showing the tasks of the previous session.
 */
function SessionBackground({ background, transport, sessionId }: SessionBackgroundProps) {
  const [isOpen, setIsOpen] = useState(false)
  const [list, setList] = useState<TaskList | null>(null)
  const [hasFailed, setHasFailed] = useState(false)
  useEffect(() => {
    if (!isOpen) return
    // Belongs to this run of the effect. An answer that arrives after the cleanup must neither set
    // state nor start a timer, which nothing would clear any more.
    let isCurrent = true
    let timer: ReturnType<typeof setTimeout>
    const read = async () => {
      // A rejected read becomes null, so the loop goes on to the next timer instead of ending with
      // the first failure.
      const answer = await transport.listBackgroundTasks(sessionId).catch(() => null)
      if (!isCurrent) return
      setHasFailed(answer === null)
      if (answer) {
        // Positive when the other clock is ahead: 12:00:05 there against 12:00:00 here gives 5000.
        // An unreadable server time gives NaN, which is stored as 0 so that it can't spoil the
        // durations.
        const clockOffset = Date.parse(answer.serverTime) - Date.now()
        setList({ ...answer, clockOffset: Number.isNaN(clockOffset) ? 0 : clockOffset })
      }
      // Set only once the answer is in, so the reads of one opening never overlap, however slow
      // they are.
      timer = setTimeout(read, POLL_MS)
    }
    void read()
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [isOpen, transport, sessionId])

  const label = describeBackground(background)
  return (
    <div>
      <StatusChip
        title={`Running in the background: ${label}`}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        {label}
      </StatusChip>
      <ChipPanel label="Background tasks" open={isOpen} align="start" onClose={() => setIsOpen(false)}>
        <TaskPanel list={list} hasFailed={hasFailed} />
      </ChipPanel>
    </div>
  )
}

/**
 * Returns an array so that a zero count spreads into nothing and leaves no separator behind.
 */
const counted = (count: number, word: string) =>
  count > 0 ? [`${count} ${word}${count === 1 ? '' : 's'}`] : []

/**
 * One shell and two agents give "1 shell · 2 agents". The count of tasks may be absent and then
 * counts as 0; with all counts at 0 the text is empty.
 */
export const describeBackground = ({ shells, agents, tasks = 0 }: SessionBackgroundProps['background']) =>
  [...counted(shells, 'shell'), ...counted(agents, 'agent'), ...counted(tasks, 'task')].join(' · ')

function TaskPanel({ list, hasFailed }: { list: TaskList | null; hasFailed: boolean }) {
  const [showsEnded, setShowsEnded] = useState(false)
  // Start times are in the clock of the task's machine, so the local time is moved onto that clock
  // first. Otherwise a running task would seem older or younger by the gap between the two.
  const now = useNow(true, 1000) + (list?.clockOffset ?? 0)
  const running = list?.tasks.filter(({ status }) => status === 'running') ?? []
  // Whatever isn't running counts as ended, so a task lands in exactly one of the two lists.
  const ended = list?.tasks.filter(({ status }) => status !== 'running') ?? []
  // Lost tasks count as failed here, though their own rows still say "lost".
  const failed = ended.filter(({ status }) => status === 'failed' || status === 'lost').length
  const Chevron = showsEnded ? ChevronDown : ChevronRight
  return (
    <>
      <MenuHeading>Background tasks</MenuHeading>
      {!list && <MenuNote>{hasFailed ? "Couldn't load the background tasks" : 'Loading…'}</MenuNote>}
      {list && hasFailed && <MenuNote>Couldn't refresh: this is the list as it last read</MenuNote>}
      {list?.tasks.length === 0 && list.moreRunning === 0 && (
        <MenuNote>No background tasks to show yet</MenuNote>
      )}
      <Tasks tasks={running} now={now} />
      {list && list.moreRunning > 0 && (
        <MenuNote>{list.moreRunning} more running — not in the transcript yet</MenuNote>
      )}
      {list?.moreRunning === 0 && running.length === 0 && ended.length > 0 && (
        <MenuNote>Nothing running right now</MenuNote>
      )}
      {ended.length > 0 && (
        <PanelRow
          icon={<Chevron size={14} />}
          aria-expanded={showsEnded}
          className={styles.toggle}
          detail={failed > 0 && `${failed} failed`}
          hasBadDetail
          onClick={() => setShowsEnded(!showsEnded)}
        >
          {ended.length} recently ended
        </PanelRow>
      )}
      {showsEnded && <Tasks tasks={ended} now={now} />}
      <MenuNote>↓ in the terminal manages them</MenuNote>
    </>
  )
}

const STATUS_WORDS = {
  running: 'running',
  completed: 'done',
  failed: 'failed',
  cancelled: 'stopped',
  lost: 'lost',
}

/**
 * Has no entry for running: StatusMark must return its spinner before it looks here.
 */
const STATUS_ICONS = { completed: CircleCheck, failed: CircleX, cancelled: CircleSlash, lost: CircleHelp }

const Tasks = ({ tasks, now }: { tasks: readonly BackgroundTask[]; now: number }) => (
  <ul>
    {tasks.map(task => {
      // Every kind other than a shell gets the agent's icon, in step with the words of
      // describeTask.
      const KindIcon = task.kind === 'shell' ? SquareTerminal : Bot
      return (
        <li key={task.id} className={styles.task} data-status={task.status}>
          <StatusMark status={task.status} />
          <div>
            <span className={styles.title}>
              <KindIcon size={14} />
              {task.title}
            </span>
            <span className={styles.about}>{describeTask(task, now)}</span>
          </div>
        </li>
      )
    })}
  </ul>
)

function StatusMark({ status }: { status: BackgroundTask['status'] }) {
  if (status === 'running') return <Spinner label={STATUS_WORDS.running} />
  const Icon = STATUS_ICONS[status]
  return <Icon size={14} role="img" aria-label={STATUS_WORDS[status]} />
}

/** The clock is that of the task's machine. */
export function describeTask(
  { kind, agent, status, startedAt, endedAt }: BackgroundTask,
  now: number,
): string {
  // A running task is measured up to now, an ended one up to its recorded end. A missing time
  // parses to NaN, which carries through the subtraction and drops the duration below. A start at
  // 100 s and a clock of 175,000 ms give 75 s, shown as "1m 15s".
  const end = status === 'running' ? now : Date.parse(endedAt ?? '')
  const elapsed = end - Date.parse(startedAt ?? '')
  return [
    status !== 'running' && status !== 'completed' && STATUS_WORDS[status],
    kind === 'shell' ? 'shell' : (agent ?? 'agent'),
    !Number.isNaN(elapsed) && formatElapsed(elapsed),
  ]
    .filter(Boolean)
    .join(' · ')
}
