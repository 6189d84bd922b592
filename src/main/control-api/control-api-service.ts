import type { Broadcast } from '../../bridge/types'
import type { UsageSnapshot } from '../../shared/usage'
import type { AgentConversations } from '../agent-links/conversations/agent-conversations'
import type { ChecklistStore } from '../organisation/checklist-store'
import type { SessionFolders } from '../organisation/session-folders'
import type { SessionRelations } from '../organisation/session-relations'
import type { StartCommandReader } from '../records/add-session'
import type { RecordStore } from '../records/store'
import type { AgentActivity } from '../status/judge-agent'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import type { TerminalManager } from '../terminal/terminal-manager'
import type { NoteApiInput } from './input-log/api-input-log'
import { type ForkAnswer, type ForkRequest, SessionForks } from './opening/fork-session'
import { SessionOpener } from './opening/open-session'
import { Overviews } from './reading/overviews'
import { Screens } from './reading/screens'
import { type ConversationReading, Turns } from './reading/turns'
import { AiControl } from './sessions/ai-control'
import { ConversationConnections } from './sessions/conversation-connections'
import { Descriptions } from './sessions/descriptions'
import { Listings } from './sessions/listings'
import { Orchestrators } from './sessions/orchestrators'
import { RegisteredWorkspaces } from './sessions/registered-workspaces'
import { SessionRecords } from './sessions/session-records'
import { SessionStates } from './sessions/session-states'
import { TerminalStarts } from './terminal-starts'
import { Typing } from './typing/typing'

export interface ControlApiServiceDependencies {
  store: RecordStore
  broadcast: Broadcast
  terminals: TerminalManager
  mirror: TerminalMirror
  /** What the agent in a terminal does. */
  activity(terminalId: string): AgentActivity
  relations: SessionRelations
  sessionFolders: SessionFolders
  checklists: ChecklistStore
  conversations: AgentConversations
  usage(): UsageSnapshot
  startCommands: StartCommandReader
  watchCodexStart(sessionId: string, baseCommand: string): void
  noteApiInput: NoteApiInput
  /** Drops what else is kept of a session, which is still stored. */
  onSessionForgotten(sessionId: string): void
  conversationSnapshot?: (sessionId: string, limit: number) => Promise<ConversationReading>
  forkConversation?: (sessionId: string, request: ForkRequest, aiClient: string) => Promise<ForkAnswer>
}

/**
 * What others than the person in the window do with sessions: agents and scripts, the chat, the phone, scheduled
 * prompts. What they can't do fails with a `ControlApiError`.
 */
export class ControlApiService {
  readonly aiControl: AiControl
  readonly descriptions: Descriptions
  readonly listings: Listings
  readonly conversations: ConversationConnections
  readonly typing: Typing
  readonly screens: Screens
  readonly turns: Turns
  readonly overviews: Overviews
  readonly opener: SessionOpener
  readonly forks: SessionForks
  readonly workspaces: RegisteredWorkspaces
  readonly orchestrators = new Orchestrators()
  private readonly records: SessionRecords

  constructor(private readonly deps: ControlApiServiceDependencies) {
    const { orchestrators } = this
    const { store, terminals, mirror } = deps
    const records = new SessionRecords(store, deps.broadcast)
    const states = new SessionStates(deps)
    const starts = new TerminalStarts(deps)
    const aiControl = new AiControl(records, mirror)
    const descriptions = new Descriptions({ ...deps, records, states, orchestrators })
    const shared = { ...deps, records, states, starts, aiControl, descriptions, orchestrators }
    const typing = new Typing(shared)

    this.records = records
    this.aiControl = aiControl
    this.descriptions = descriptions
    this.typing = typing
    this.listings = new Listings(shared)
    this.conversations = new ConversationConnections(deps.conversations, aiControl)
    this.screens = new Screens(shared)
    this.turns = new Turns(shared)
    this.overviews = new Overviews(deps)
    this.opener = new SessionOpener({ ...shared, typing })
    this.forks = new SessionForks({ ...shared, typing })
    this.workspaces = new RegisteredWorkspaces(store, records, deps.checklists)
    terminals.events.on('exited', id => orchestrators.ended(id))
  }

  /** Drops what is held for a session that the person ends. Its terminal is the window's to kill. */
  forgetSession(sessionId: string): void {
    this.deps.mirror.detach(sessionId)
    this.deps.onSessionForgotten(sessionId)
    this.orchestrators.forget(sessionId)
  }

  /** Lists a background session like any other; answers whether it was one. */
  revealSession(sessionId: string): boolean {
    if (!this.records.findSession(sessionId)?.session.hidden) return false
    this.records.changeSession(sessionId, session => delete session.hidden)
    return true
  }
}
