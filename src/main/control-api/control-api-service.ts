import type { Broadcast } from '../../bridge/types'
import { agentNamed } from '../../shared/agents'
import { nameOf } from '../../shared/commands/agent-command'
import type { ForkRequest } from '../../shared/conversation/threads'
import type { LoopState } from '../../shared/schedule/loops'
import type { UsageSnapshot } from '../../shared/usage'
import type { AgentConversations } from '../agent-links/conversations/agent-conversations'
import { type ForkAnswer, SessionForks } from '../new-sessions/fork-session'
import { SessionOpener } from '../new-sessions/open-session'
import type { ChecklistStore } from '../organisation/checklist-store'
import type { InboxStore } from '../organisation/inbox-store'
import type { SessionFolders } from '../organisation/session-folders'
import type { SessionRelations } from '../organisation/session-relations'
import type { RemoteSessionHosts, StartCommandReader } from '../records/add-session'
import { SessionRecords } from '../records/session-records'
import type { RecordStore } from '../records/store'
import { Refusal } from '../refusal'
import type { AgentActivities } from '../status/agent-activities'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import type { TerminalManager } from '../terminal/terminal-manager'
import { InFrontReader, type PendingInputReader } from '../typing/in-front'
import type { NoteApiInput } from '../typing/input-log/api-input-log'
import type { Connections } from '../typing/keyboard'
import { TerminalStarts } from '../typing/terminal-starts'
import { Typing } from '../typing/typing'
import { ChecklistEdits } from './organising/checklist-edits'
import { HostEdits, type RemoteHosts } from './organising/host-edits'
import { InboxRequests } from './organising/inbox-requests'
import { RelationEdits } from './organising/relation-edits'
import { SessionEdits } from './organising/session-edits'
import { SessionFolderEdits } from './organising/session-folder-edits'
import { Overviews } from './reading/overviews'
import { Screens } from './reading/screens'
import { type ConversationReading, Turns } from './reading/turns'
import { AiMarks } from './sessions/ai-marks'
import { ClientWork } from './sessions/client-work'
import { ConversationConnections } from './sessions/conversation-connections'
import { Descriptions, type SessionDescription } from './sessions/descriptions'
import { Listings } from './sessions/listings'
import { Orchestrators } from './sessions/orchestrators'
import { RegisteredWorkspaces } from './sessions/registered-workspaces'
import { SessionStates } from './sessions/session-states'

export interface ControlApiServiceDependencies extends Connections {
  store: RecordStore
  broadcast: Broadcast
  terminals: TerminalManager
  mirror: TerminalMirror
  /** What the agent in each terminal does. */
  activities: Pick<AgentActivities, 'read' | 'ownState'>
  relations: SessionRelations
  sessionFolders: SessionFolders
  inbox: InboxStore
  checklists: ChecklistStore
  conversations: AgentConversations
  usage(): UsageSnapshot
  loops?: () => LoopState
  startCommands: StartCommandReader
  watchCodexStart(sessionId: string, baseCommand: string): void
  pendingInput: PendingInputReader
  noteApiInput: NoteApiInput
  /** What part of the usual waits is taken: agents' stand-ins are quicker than the agents. */
  pace?: number
  /** Drops what else is kept of a session, which is still stored. */
  onSessionForgotten(sessionId: string): void
  conversationSnapshot?: (sessionId: string, limit: number) => Promise<ConversationReading>
  forkConversation?: (sessionId: string, request: ForkRequest, aiClient: string) => Promise<ForkAnswer>
  /** The saved machines; missing where sessions run on this one only. */
  remoteHosts?: RemoteHosts
  newSessionHosts?: RemoteSessionHosts
}

/**
 * What others than the person in the window do with sessions: agents and scripts, the chat, the phone, scheduled
 * prompts. What they can't do fails with a `Refusal`.
 */
export class ControlApiService {
  readonly aiControl: AiMarks
  readonly descriptions: Descriptions
  readonly listings: Listings
  readonly conversations: ConversationConnections
  readonly inFront: InFrontReader['read']
  readonly readerOnceStarted: TerminalStarts['readerOnceStarted']
  readonly typing: Typing
  readonly screens: Screens
  readonly turns: Turns
  readonly overviews: Overviews
  readonly opener: SessionOpener
  readonly forks: SessionForks
  readonly work: ClientWork
  readonly workspaces: RegisteredWorkspaces
  readonly edits: SessionEdits
  readonly folders: SessionFolderEdits
  readonly relations: RelationEdits
  readonly inbox: InboxRequests
  readonly checklists: ChecklistEdits
  readonly hosts: HostEdits
  readonly orchestrators = new Orchestrators()
  private readonly records: SessionRecords

  constructor(private readonly deps: ControlApiServiceDependencies) {
    const { orchestrators } = this
    const { store, terminals, mirror } = deps
    const records = new SessionRecords(store, deps.broadcast)
    const states = new SessionStates(deps)
    const inFront = new InFrontReader({
      ...deps,
      recordedAgent: id => {
        const { cliToolName, remote, initialCommand = '' } = records.findSession(id)?.session ?? {}
        // Its conversation may not be known yet.
        return (
          cliToolName ?? remote?.conversation?.agent ?? agentNamed(nameOf(initialCommand.split(' ', 1)[0]!))
        )
      },
    })
    const starts = new TerminalStarts({ ...deps, inFront })
    const aiControl = new AiMarks(records, mirror)
    const descriptions = new Descriptions({ ...deps, records, states, orchestrators })
    const shared = { ...deps, records, states, inFront, starts, aiControl, descriptions, orchestrators }
    const typing = new Typing(shared)

    this.records = records
    this.aiControl = aiControl
    this.descriptions = descriptions
    this.inFront = inFront.read
    this.readerOnceStarted = starts.readerOnceStarted
    this.typing = typing
    this.listings = new Listings(shared)
    this.conversations = new ConversationConnections(deps.conversations, aiControl)
    this.screens = new Screens(shared)
    this.turns = new Turns(shared)
    this.overviews = new Overviews(deps)
    this.opener = new SessionOpener({ ...shared, typing })
    this.forks = new SessionForks({ ...shared, typing })
    this.work = new ClientWork({ ...shared, typing, opener: this.opener })
    this.workspaces = new RegisteredWorkspaces(store, records, deps.checklists)
    this.edits = new SessionEdits(shared)
    this.folders = new SessionFolderEdits(shared)
    this.relations = new RelationEdits(shared)
    this.inbox = new InboxRequests(shared)
    this.checklists = new ChecklistEdits(shared)
    this.hosts = new HostEdits(deps.remoteHosts)
    terminals.events.on('exited', id => orchestrators.ended(id))
  }

  /** As `SessionRecords.idOf`, but what means no session stays as it is. */
  readonly sessionCalled = (name: string): string => this.records.idOf(name) ?? name

  /** Drops what is held for a session that goes. Its terminal is for the caller to kill. */
  forgetSession(sessionId: string): void {
    this.deps.mirror.detach(sessionId)
    this.deps.onSessionForgotten(sessionId)
    this.orchestrators.forget(sessionId)
  }

  /** Ends a session, whoever opened it. Its relations go to the successor, if there is one; answers how many. */
  closeSession(sessionId: string, successor?: string, byPhone = false): { handedOver: number } {
    const { records, workspaces } = this
    const { store, relations, terminals } = this.deps
    const { workspace } = records.requireSession(sessionId)
    if (successor === sessionId) {
      throw new Refusal('bad_request', 'handTo must be a different session.')
    }
    if (successor !== undefined) records.requireSession(successor)
    const handedOver = successor === undefined ? 0 : relations.inherit(sessionId, successor)

    terminals.killTerminal(sessionId)
    this.forgetSession(sessionId)
    relations.forget(sessionId)
    const all = records.workspaces()
    for (const one of all) one.sessions = one.sessions.filter(({ id }) => id !== sessionId)
    store.set('workspaces', all)
    records.tell({ type: 'closed', workspaceId: workspace.id, sessionId, ...(byPhone && { byPhone }) })
    workspaces.removeIfSpentEphemeral(workspace.id)
    return { handedOver }
  }

  /** Brings a session to the front of the main window, which shows its terminal if that is given. */
  focusSession(
    sessionId: string,
    { client, terminal }: { client?: string; terminal?: { command?: string } } = {},
  ): SessionDescription {
    const { workspace } = this.aiControl.connect(sessionId, client)
    this.revealSession(sessionId)
    const notice = { type: 'focus', workspaceId: workspace.id, sessionId } as const
    this.records.tell({ ...notice, ...(terminal && { terminal }) })
    return this.descriptions.getSession(sessionId)
  }

  /** The background sessions, which lists leave out. */
  hiddenSessionIds(): string[] {
    const sessions = this.records.workspaces().flatMap(workspace => workspace.sessions)
    return sessions.filter(({ hidden }) => hidden).map(({ id }) => id)
  }

  /** Lists a background session like any other; answers whether it was one. */
  revealSession(sessionId: string): boolean {
    if (!this.records.findSession(sessionId)?.session.hidden) return false
    this.records.changeSession(sessionId, session => delete session.hidden)
    return true
  }
}
