import type { AutocronJob, AutocronRun } from '../../shared/schedule/jobs'
import type { LoopState } from '../../shared/schedule/loops'
import type { Refusal } from '../refusal'
import type { CronStore } from './cron-store'

export const API_OFF_NOTE =
  'the Control API is off — this job was made over the API, so it runs only while the API is on (Settings)'
export const LOOP_REMOVED_NOTE = 'the Loop project was removed'

const LOOP_STUCK =
  'the prompt is still in the input box of the loop after Enter was pressed again — send it in the Loop tab'

/** Why nothing was typed, by the code of the refusal. */
const LOOP_NOTES: Readonly<Record<string, string>> = {
  input_busy:
    "the loop's input line already has text someone was typing — nothing was typed, so the two do not mix",
  awaiting_input:
    'the loop is showing a question or menu, where Enter would pick the highlighted option — answer it in the Loop tab',
  no_agent: 'no agent is in front in the loop terminal, so the prompt was not typed',
  not_started: 'the loop terminal is gone',
  exited: 'the shell in the loop terminal has exited',
}
const LOOP_AGENT_EXITED =
  'the agent in the loop has exited — only the shell is left, so the prompt was not typed'

interface NewRunSession {
  path: string
  template?: string
  command?: string
  name: string
  prompt: string
}

export interface CronRunsDependencies {
  store: CronStore
  /** Opens a background session and types the prompt once its agent is ready. */
  openSession(
    input: NewRunSession,
  ): Promise<{ sessionId: string; terminalStarted: boolean; promptSent: boolean; note?: string }>
  /** Lists a background session like any other. */
  reveal(sessionId: string): void
  loops(): LoopState
  hasTerminal(terminalId: string): boolean
  /** False when the text surely was not sent. Fails with a `Refusal` when it may not be typed. */
  typeIntoLoop(terminalId: string, text: string): Promise<boolean>
  /** A page of the main window starts the terminals of new sessions. */
  ensureMainWindow(): Promise<void>
  notify(title: string, body: string): void
  now(): number
}

type RunOutcome = Pick<AutocronRun, 'status' | 'sessionId' | 'note'>

const failed = (note: string, sessionId?: string): RunOutcome => ({
  status: 'failed',
  ...(sessionId && { sessionId }),
  note,
})

/** Starts the runs of scheduled prompts, and keeps what came of each. */
export class CronRuns {
  private readonly inFlight = new Set<string>()
  private startingNew = 0

  constructor(private readonly deps: CronRunsDependencies) {}

  /** A session may exist that its run doesn't name yet. */
  get isOpeningSession(): boolean {
    return this.startingNew > 0
  }

  isStarting(jobId: string): boolean {
    return this.inFlight.has(jobId)
  }

  /** Starts a run that is kept already, so that it leaves a trace whatever ends Orvane. Answers what became of it. */
  async start(job: AutocronJob, run: AutocronRun): Promise<AutocronRun> {
    const isNew = job.mode === 'new'
    this.inFlight.add(job.id)
    if (isNew) this.startingNew++
    try {
      const outcome = await (isNew ? this.runNew(job) : this.runAttach(job)).catch(error =>
        failed((error as Error).message),
      )
      const ended = { ...outcome, at: this.deps.now() }
      this.deps.store.updateRun(run.id, run => Object.assign(run, ended))
      if (outcome.status === 'failed') this.tellOfFailure(job, outcome)
      return { ...run, ...ended }
    } finally {
      this.inFlight.delete(job.id)
      if (isNew) this.startingNew--
    }
  }

  /** What was begun came to nothing. */
  readonly fail = (job: AutocronJob, run: AutocronRun, note: string): void => {
    this.deps.store.updateRun(run.id, run => Object.assign(run, { status: 'failed', note }))
    this.tellOfFailure(job, { ...run, note })
  }

  private tellOfFailure(job: AutocronJob, { note = '', sessionId }: RunOutcome): void {
    this.deps.notify(`Autocron failed: ${job.name}`, note)
    if (job.mode === 'new' && sessionId) this.deps.reveal(sessionId)
  }

  private async runNew({ name, cwd = '', agent, template, prompt }: AutocronJob): Promise<RunOutcome> {
    await this.deps.ensureMainWindow()
    const { sessionId, terminalStarted, promptSent, note } = await this.deps.openSession({
      path: cwd,
      ...(template ? { template } : { command: agent ?? '' }),
      name: `${name} · ${timeLabel(new Date(this.deps.now()))}`,
      prompt,
    })
    if (!terminalStarted) return failed(note ?? 'the terminal did not start', sessionId)
    if (!promptSent) return failed(note ?? 'the prompt was not sent', sessionId)
    return { status: 'started', sessionId, ...(note && { note }) }
  }

  private async runAttach({ loopProjectId, prompt }: AutocronJob): Promise<RunOutcome> {
    const { loops, hasTerminal, typeIntoLoop } = this.deps
    const { projects, sessions } = loops()
    const project = projects.find(({ id }) => id === loopProjectId)
    if (!project) return failed(LOOP_REMOVED_NOTE)
    const terminalId = sessions.find(session => session.loopProjectId === project.id)?.terminalId
    if (!terminalId || !hasTerminal(terminalId)) {
      return failed(`the loop in “${project.name}” is not running — open it in the Loop tab`)
    }
    try {
      const isSent = await typeIntoLoop(terminalId, prompt.replace(/\r?\n/g, ' '))
      return isSent ? { status: 'started', sessionId: terminalId } : failed(LOOP_STUCK, terminalId)
    } catch (error) {
      const { code, message, details } = error as Partial<Refusal>
      const note = details?.isShell
        ? LOOP_AGENT_EXITED
        : (LOOP_NOTES[code ?? ''] ?? `the prompt was not typed: ${message}`)
      return failed(note, code === 'not_started' ? undefined : terminalId)
    }
  }
}

/** As in 3/7 08:05. */
function timeLabel(date: Date): string {
  const time = [date.getHours(), date.getMinutes()].map(part => `${part}`.padStart(2, '0')).join(':')
  return `${date.getMonth() + 1}/${date.getDate()} ${time}`
}
