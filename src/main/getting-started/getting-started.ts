import {
  GETTING_STARTED_STEPS,
  type GettingStartedAnswer,
  type GettingStartedState,
  type GettingStartedStep,
  gettingStartedVisible,
  readGettingStartedState,
  stepMarks,
  stepsOf,
} from '../../shared/getting-started'
import type { Workspace } from '../../shared/records/workspaces'

export interface GettingStartedDependencies {
  load(): unknown
  save(state: GettingStartedState): void
  now?(): number
  workspaces(): readonly Workspace[]
  /** Somebody started Claude Code or Codex: only then are the running programs worth a look. */
  agentStarted(): boolean
  /** The terminals in which one of them runs in front; null when that can't be told. */
  foregroundAgents(): Promise<ReadonlyMap<string, unknown> | null>
  /** Whether the session's linked conversation holds a message from the person; null when that can't be told. */
  hasConversation(sessionId: string): Promise<boolean | null>
  controlApiRunning(): boolean
  skillInstalled(): boolean
}

type Answer = GettingStartedAnswer | null

/** Leads new people through their first steps, by looking at what they have done so far. */
export class GettingStarted {
  constructor(private readonly deps: GettingStartedDependencies) {}

  get(): GettingStartedState | null {
    return readGettingStartedState(this.deps.load())
  }

  /** Starts the checklist, or starts it once more with what is done already. */
  async begin(): Promise<Answer> {
    const previous = this.get()
    this.deps.save({
      startedAt: (this.deps.now ?? Date.now)(),
      dismissed: false,
      done: previous?.done ?? {},
      alreadyDone: GETTING_STARTED_STEPS.filter(step => previous?.done[step]),
      withAiStep: true,
    })
    // At once, or a card would be drawn only to go again.
    const checked = await this.check()
    const state = this.get()
    if (!previous || !state) return checked
    const alreadyDone = GETTING_STARTED_STEPS.filter(step => state.done[step])
    if (alreadyDone.length === state.alreadyDone.length) return checked
    const restarted = { ...state, alreadyDone }
    this.deps.save(restarted)
    return restarted
  }

  dismiss(): GettingStartedState | null {
    const state = this.get()
    if (!state || state.dismissed) return state
    const dismissed = { ...state, dismissed: true }
    this.deps.save(dismissed)
    return dismissed
  }

  /** Marks the steps that are done by now. A hidden or finished checklist looks at nothing. */
  async check(): Promise<Answer> {
    const state = this.get()
    if (!state || !gettingStartedVisible(state)) return state
    const isOpen = (step: GettingStartedStep) => stepsOf(state).includes(step) && !state.done[step]
    const ai = isOpen('ai')
      ? { apiOn: this.deps.controlApiRunning(), skillFound: this.deps.skillInstalled() }
      : undefined

    const seen: GettingStartedStep[] = []
    if (isOpen('folder') && this.deps.workspaces().some(isProjectFolder)) seen.push('folder')
    const isChatSeen = isOpen('chat') && (await this.hasAnyConversation())
    if (isChatSeen) seen.push('chat')
    if (isOpen('agent') && (isChatSeen || (await this.runsAgent()))) seen.push('agent')
    if (ai?.apiOn && ai.skillFound) seen.push('ai')

    const latest = this.mark(seen)
    return latest && ai && !latest.done.ai ? { ...latest, ai } : latest
  }

  /** Adds to what is stored by now: another check may have ended meanwhile, or the person has hidden the card. */
  private mark(seen: readonly GettingStartedStep[]): GettingStartedState | null {
    const state = this.get()
    if (!state || seen.every(step => state.done[step])) return state
    const marked = { ...state, done: { ...state.done, ...stepMarks(seen) } }
    this.deps.save(marked)
    return marked
  }

  private async hasAnyConversation(): Promise<boolean> {
    const sessions = this.deps.workspaces().flatMap(workspace => workspace.sessions)
    for (const { id, cliSessionId } of sessions) {
      if (cliSessionId && (await this.deps.hasConversation(id)) === true) return true
    }
    return false
  }

  private async runsAgent(): Promise<boolean> {
    if (!this.deps.agentStarted()) return false
    return ((await this.deps.foregroundAgents())?.size ?? 0) > 0
  }
}

/** A folder that the person works in, and brought in by themselves. */
const isProjectFolder = ({ isHome, isPlayground, parentWorkspaceId, aiRegistration }: Workspace) =>
  !isHome && !isPlayground && !parentWorkspaceId && !aiRegistration
