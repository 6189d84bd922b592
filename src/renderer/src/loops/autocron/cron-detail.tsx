/*
 * Shows one job: a head with its actions, then either its facts and runs or, for a job that starts
 * its own sessions, a chat with a run's agent. `CronDetail` owns the message line, and requests go
 * through its `ask`, which clears the message, waits, and hands back the data or writes the
 * failure. Choosing a run to talk to stores the run and switches to the chat; its session is
 * looked up again at each render. The panel keys this by job id, so view, message and chosen run
 * start afresh for another job.
 */
import { MessageSquare, Play, Trash2 } from 'lucide-react'
import { Fragment, useEffect, useState } from 'react'
import { findSession } from '../../../../shared/records/lists'
import type { Result } from '../../../../shared/records/results'
import { type AutocronJobView, type AutocronRun, CRON_MADE_IN_WINDOW } from '../../../../shared/schedule/jobs'
import type { LoopProject } from '../../../../shared/schedule/loops'
import { useWindow } from '../../model/model'
import { Button, IconButton } from '../../ui/button'
import { type Choice, Segments } from '../../ui/choices'
import { ConfirmationModal } from '../../ui/layers/confirmation-modal'
import styles from './autocron.module.css'
import { AutocronChat } from './run-chat'
import { RunStatus } from './run-status'
import { formatWhen, hoursOf, MISSED_LABELS, nextRunWords, runDetail } from './words'

const VIEWS: Choice<'details' | 'chat'>[] = [
  { value: 'details', label: 'Details' },
  { value: 'chat', label: 'Chat', icon: <MessageSquare size={14} /> },
]

/**
 * The run list leaves `terminal` out; whatever is given goes on to `openCronSession` as it is.
 */
export type OpenCronSession = (sessionId: string, terminal?: { command?: string }) => void

interface CronDetailProps {
  job: AutocronJobView
  /** Its newest runs, newest first. */
  runs: readonly AutocronRun[]
  /** The loop that its prompt is typed into, as long as there is one. */
  loop: LoopProject | undefined
  /** Somebody else has deleted it since. */
  isGone: boolean
  /**
   * Read only when the head mounts; turning it on later starts nothing.
   */
  runsAtOnce: boolean
  onRanAtOnce(): void
  /** Before it goes. */
  onDelete(): void
  onEdit(): void
  onShowLoop(projectId: string): void
  onShowSessions(sessionIds: readonly string[]): void
}

/** One job: what it does, how its runs went, and a talk with their agents. */
export function CronDetail({ job, runs, loop, onShowLoop, onShowSessions, ...head }: CronDetailProps) {
  // `problem` belongs to the job and stays as long as the job has it, unlike `message`, which the
  // next request clears.
  const { name, mode, problem } = job
  const [view, setView] = useState(VIEWS[0]!.value)
  // Null until a run is chosen. The chat then takes the newest open session, as it does when the
  // chosen run has no session or has left `runs`.
  const [talkRunId, setTalkRunId] = useState<string | null>(null)
  const newestOpenId = useNewestOpenSession(runs)
  const [message, setMessage] = useState<string | null>(null)
  const ask: Ask = async (request, fallback) => {
    setMessage(null)
    const answer = await request
    if (answer.success) return answer.data
    // Ends with undefined after a failure, which callers can tell from data that is false.
    setMessage(answer.error || fallback)
  }
  const open: OpenCronSession = async (sessionId, terminal) => {
    const isOpen = await ask(window.api.openCronSession(sessionId, terminal), 'Could not open that session.')
    // False is an answer: the session is closed. Undefined means that the request failed and `ask`
    // has already shown the reason, which must not be written over.
    if (isOpen === false) setMessage('That session is closed.')
  }
  const talk = (runId: string) => {
    setTalkRunId(runId)
    setView('chat')
  }
  // A run that is resumed goes on in another session.
  const talkId = runs.find(({ id }) => id === talkRunId)?.sessionId
  // An attached job types into a loop's terminal, so its runs have no chat of their own; it gets a
  // link to the loop instead, while there is one.
  const hasChat = mode === 'new'
  // Both are needed: `view` can still be `chat` when somebody changes the job's mode to attach
  // while it is shown.
  const isChat = hasChat && view === 'chat'
  return (
    <section className={styles.main} data-chat={isChat} aria-label={name}>
      <JobHead job={job} ask={ask} {...head} />
      {problem && <p className={styles.problem}>{problem}</p>}
      {message && (
        <p className={styles.message} role="alert">
          {message}
        </p>
      )}
      {hasChat && (
        <div className={styles.views}>
          <Segments label="View" choices={VIEWS} value={view} onChange={view => setView(view)} />
        </div>
      )}
      {!hasChat && loop && (
        <button type="button" className={styles.link} onClick={() => onShowLoop(loop.id)}>
          Talk in the loop's terminal
        </button>
      )}
      {isChat ? (
        <AutocronChat
          sessionId={talkId ?? newestOpenId}
          runs={runs}
          onOpen={open}
          onShowSessions={onShowSessions}
        />
      ) : (
        <>
          <Facts job={job} isGone={head.isGone} />
          <Runs runs={runs} onTalk={hasChat ? talk : undefined} onOpen={open} />
        </>
      )}
    </section>
  )
}

/** Answers what came of it. A failure stands under the job's name. */
type Ask = <Data>(request: Promise<Result<Data>>, fallback: string) => Promise<Data | undefined>

type JobHeadProps = Pick<
  CronDetailProps,
  'job' | 'isGone' | 'runsAtOnce' | 'onRanAtOnce' | 'onDelete' | 'onEdit'
> & { ask: Ask }

/** What it is, and what can be done with it. */
function JobHead({ job, isGone, runsAtOnce, onRanAtOnce, onDelete, onEdit, ask }: JobHeadProps) {
  const { id, name, enabled, cwd } = job
  const [isStarting, setIsStarting] = useState(false)
  const [isAsking, setIsAsking] = useState(false)
  const run = async () => {
    // Disables the button until the answer is in, so a second press does not start a second run.
    setIsStarting(true)
    await ask(window.api.runCron(id), 'Could not run')
    setIsStarting(false)
  }
  // Sends this one field, so no other setting of the job goes along with it.
  const setEnabled = (enabled: boolean) => ask(window.api.updateCron(id, { enabled }), 'Could not save')
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the job is first shown
  useEffect(() => {
    if (!runsAtOnce) return
    // Comes before the run, so that mounting the head again does not start the job again.
    onRanAtOnce()
    void run()
  }, [])
  return (
    <header className={styles.head}>
      <div>
        <h2 className={`truncate ${styles.title}`} title={name}>
          {name}
        </h2>
        <p className={`truncate ${styles.muted}`} title={cwd}>
          {whatRuns(job)}
        </p>
      </div>
      {isGone ? (
        <p className={styles.muted} role="status">
          This job was deleted.
        </p>
      ) : (
        <div className={styles.headButtons}>
          <Button icon={<Play size={14} />} disabled={isStarting} onClick={run}>
            {isStarting ? 'Starting…' : 'Run now'}
          </Button>
          <Button kind="quiet" onClick={() => setEnabled(!enabled)}>
            {enabled ? 'Pause' : 'Resume'}
          </Button>
          <Button kind="quiet" onClick={onEdit}>
            Edit
          </Button>
          <IconButton isDanger title="Delete" onClick={() => setIsAsking(true)}>
            <Trash2 size={16} />
          </IconButton>
        </div>
      )}
      {isAsking && !isGone && (
        <ConfirmationModal
          title={`Delete “${name}” and its run history?`}
          message="Its prompt won’t run any more."
          confirmText="Delete Job"
          isDangerous
          dismissible
          onCancel={() => setIsAsking(false)}
          onConfirm={() => {
            setIsAsking(false)
            // Has to come before the request, while the panel still has the job to leave.
            onDelete()
            void ask(window.api.removeCron(id), 'Could not delete')
          }}
        />
      )}
    </header>
  )
}

/**
 * With the template Sweep and the folder /x it reads: New “Sweep” session in /x. Without a
 * template the agent's command takes its place: New claude session in /x.
 */
function whatRuns({ mode, template, agent, cwd }: AutocronJobView): string {
  if (mode === 'attach') return 'Types into a loop'
  return `New ${template ? `“${template}”` : agent} session in ${cwd}`
}

/** The session of the newest run that still has one. */
const useNewestOpenSession = (runs: readonly AutocronRun[]): string | null =>
  useWindow(
    ({ workspaces }) =>
      runs.find(
        ({ status, sessionId }) =>
          status === 'started' && sessionId !== undefined && findSession(workspaces, sessionId) !== undefined,
      )?.sessionId ?? null,
  )

function Facts({ job, isGone }: Pick<CronDetailProps, 'job' | 'isGone'>) {
  const { schedule, missed, createdBy, prompt } = job
  // Jobs with another policy can carry `withinMinutes`, too, but it is shown only for `once`. It
  // is stored in minutes and shown in hours.
  const limit = missed.policy === 'once' ? ` (within ${hoursOf(missed.withinMinutes)} h)` : ''
  // Any value but the app's own marker is taken as the name of an API client.
  const maker =
    createdBy === CRON_MADE_IN_WINDOW
      ? 'This app'
      : `Control API client “${createdBy}” — runs only while the API is on`
  // `as const` keeps each row a pair, so that `label` stays a string and can serve as the key.
  const facts = [
    ['Schedule', <code key="schedule">{schedule}</code>],
    ['Next run', isGone ? 'None' : nextRunWords(job)],
    ['If missed', `${MISSED_LABELS[missed.policy]}${limit}`],
    ['Made by', maker],
    ['Prompt', prompt],
  ] as const
  return (
    <dl className={styles.facts}>
      {facts.map(([label, value]) => (
        <Fragment key={label}>
          <dt>{label}</dt>
          <dd>{value}</dd>
        </Fragment>
      ))}
    </dl>
  )
}

interface RunsProps {
  runs: readonly AutocronRun[]
  /** Missing where runs have no sessions of their own. */
  onTalk?(runId: string): void
  onOpen: OpenCronSession
}

/**
 * Shows the runs in the order they are given and sorts nothing, so the caller has to pass the
 * newest first.
 */
function Runs({ runs, onTalk, onOpen }: RunsProps) {
  return (
    <>
      <h3 className={styles.heading}>Runs</h3>
      {runs.length === 0 && <p className={styles.muted}>No runs yet.</p>}
      <ul className={styles.runs}>
        {runs.map(run => {
          // Without a session a run gets no buttons. `closedAt` only changes the word on the
          // second one: both words lead to the same `onOpen`.
          const { id, plannedAt, sessionId, closedAt } = run
          return (
            <li key={id}>
              <span>{formatWhen(plannedAt)}</span>
              <RunStatus run={run} />
              <span className={styles.note}>{runDetail(run)}</span>
              {sessionId && (
                <span className={styles.runButtons}>
                  {onTalk && (
                    <Button kind="quiet" size="small" onClick={() => onTalk(id)}>
                      Talk here
                    </Button>
                  )}
                  <Button kind="quiet" size="small" onClick={() => onOpen(sessionId)}>
                    {closedAt ? 'Resume' : 'Open session'}
                  </Button>
                </span>
              )}
            </li>
          )
        })}
      </ul>
    </>
  )
}
