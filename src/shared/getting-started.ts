/** The first steps with Orvane, in their order. Each is done once it was seen done. */
export const GETTING_STARTED_STEPS = ['folder', 'agent', 'chat', 'ai'] as const
export type GettingStartedStep = (typeof GETTING_STARTED_STEPS)[number]

/** Before agents could be connected. */
const LEGACY_STEPS: readonly GettingStartedStep[] = ['folder', 'agent', 'chat']

export interface GettingStartedState {
  /** In milliseconds since the epoch. */
  startedAt: number
  /** The person hid it. */
  dismissed: boolean
  done: Readonly<Partial<Record<GettingStartedStep, true>>>
  /** Done already when the checklist was started, or started once more. */
  alreadyDone: readonly GettingStartedStep[]
  withAiStep?: true
}

/** How far the step is that connects an agent. */
export interface ConnectAiReading {
  apiOn: boolean
  skillFound: boolean
}

/** `ai` is there while its step is open. It is never stored. */
export type GettingStartedAnswer = GettingStartedState & { ai?: ConnectAiReading }

export const stepsOf = ({ withAiStep }: GettingStartedState): readonly GettingStartedStep[] =>
  withAiStep ? GETTING_STARTED_STEPS : LEGACY_STEPS

const gettingStartedComplete = (state: GettingStartedState) => stepsOf(state).every(step => state.done[step])

/** Everything was done before it was started once more. */
export const gettingStartedReplayedDone = (state: GettingStartedState) =>
  state.alreadyDone.length === stepsOf(state).length

/** One that was finished step by step goes by itself; one that has nothing to do says so until it is hidden. */
export const gettingStartedVisible = (state: GettingStartedState | null): boolean =>
  state !== null && !state.dismissed && (!gettingStartedComplete(state) || gettingStartedReplayedDone(state))

/** What was stored may be of any kind. */
export function readGettingStartedState(stored: unknown): GettingStartedState | null {
  if (typeof stored !== 'object' || stored === null) return null
  const { startedAt, dismissed, done, alreadyDone, withAiStep } = stored as Record<string, unknown>
  if (typeof startedAt !== 'number' || !Number.isFinite(startedAt)) return null
  const marks = (typeof done === 'object' && done !== null ? done : {}) as Record<string, unknown>
  const doneSteps = GETTING_STARTED_STEPS.filter(step => marks[step] === true)
  return {
    startedAt,
    dismissed: dismissed === true,
    done: stepMarks(doneSteps),
    alreadyDone: doneSteps.filter(step => Array.isArray(alreadyDone) && alreadyDone.includes(step)),
    ...(withAiStep === true && { withAiStep }),
  }
}

export const stepMarks = (steps: readonly GettingStartedStep[]): GettingStartedState['done'] =>
  Object.fromEntries(steps.map(step => [step, true]))
