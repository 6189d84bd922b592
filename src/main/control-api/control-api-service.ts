/*
 * Gives callers other than the window one place to work with sessions. The constructor builds the
 * parts around the same records, states, marks and descriptions, so what one part changes the
 * others see; callers use the parts through the public fields. Closing, focusing and revealing are
 * done here, since they touch several parts at once. Each change is stored before listeners are
 * told of it.
 */
import type { Broadcast } from '../../bridge/types'
import type { ForkRequest } from '../../shared/conversation/threads'
import { hasMemoWords } from '../../shared/memo'
import type { LoopState } from '../../shared/schedule/loops'
import type { UsageSnapshot } from '../../shared/usage'
import type { AgentConversations } from '../agent-links/conversations/agent-conversations'
import type { ForkAnswer } from '../new-sessions/fork-session'
import type { Hands } from '../new-sessions/hands'
import type { ChecklistStore } from '../organisation/checklist-store'
import type { InboxStore } from '../organisation/inbox-store'
import type { SessionFolders } from '../organisation/session-folders'
import type { SessionRelations } from '../organisation/session-relations'
import type { SessionRecords } from '../records/session-records'
import type { RecordStore } from '../records/store'
import { Refusal } from '../refusal'
import type { AgentActivities } from '../status/agent-activities'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import type { TerminalManager } from '../terminal/terminal-manager'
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

export interface ControlApiServiceDependencies {
  hands: Hands
  store: RecordStore
  broadcast: Broadcast
  terminals: TerminalManager
  mirror: TerminalMirror
  /** What the agent in each terminal does. */
  activities: Pick<AgentActivities, 'read' | 'ownState' | 'restsSince'>
  relations: SessionRelations
  sessionFolders: SessionFolders
  inbox: InboxStore
  checklists: ChecklistStore
  conversations: AgentConversations
  usage(): UsageSnapshot
  loops?: () => LoopState
  /** Drops what else is kept of a session, which is still stored. */
  forgetSession(sessionId: string): void
  conversationSnapshot?: (sessionId: string, limit: number) => Promise<ConversationReading>
  forkConversation?: (sessionId: string, request: ForkRequest, aiClient: string) => Promise<ForkAnswer>
  /** The saved machines; missing where sessions run on this one only. */
  remoteHosts?: RemoteHosts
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
  readonly screens: Screens
  readonly turns: Turns
  readonly overviews: Overviews
  readonly work: ClientWork
  readonly workspaces: RegisteredWorkspaces
  readonly edits: SessionEdits
  readonly folders: SessionFolderEdits
  readonly relations: RelationEdits
  readonly inbox: InboxRequests
  readonly checklists: ChecklistEdits
  readonly hosts: HostEdits
  /**
   * Field initialisers run before the constructor's body, which can therefore hand this one on to
   * the parts.
   */
  readonly orchestrators = new Orchestrators()
  private readonly records: SessionRecords

  constructor(private readonly deps: ControlApiServiceDependencies) {
    const { orchestrators } = this
    const { store, terminals, mirror } = deps
    // Taken from `hands` rather than made anew, so sessions opened here and by `hands` end up in
    // the same records.
    const { records, inFront, starts, typing, opener } = deps.hands
    const states = new SessionStates(deps)
    const aiControl = new AiMarks(records, mirror)
    const descriptions = new Descriptions({ ...deps, records, states, orchestrators })
    // Made once the marks and descriptions exist, as the parts below need both. What follows
    // `...deps` wins over a dependency of the same name.
    const shared = { ...deps, records, states, inFront, starts, aiControl, descriptions, orchestrators }

    this.records = records
    this.aiControl = aiControl
    this.descriptions = descriptions
    this.listings = new Listings(shared)
    this.conversations = new ConversationConnections(deps.conversations, aiControl)
    this.screens = new Screens(shared)
    this.turns = new Turns(shared)
    this.overviews = new Overviews(deps)
    this.work = new ClientWork({ ...shared, typing, opener })
    this.workspaces = new RegisteredWorkspaces(store, records, deps.checklists)
    this.edits = new SessionEdits(shared)
    this.folders = new SessionFolderEdits(shared)
    this.relations = new RelationEdits(shared)
    this.inbox = new InboxRequests(shared)
    this.checklists = new ChecklistEdits(shared)
    this.hosts = new HostEdits(deps.remoteHosts)
    // A terminal has the id of its session, so the id can be passed on as it is.
    terminals.events.on('exited', id => orchestrators.ended(id))
  }

  /** As `SessionRecords.idOf`, but what means no session stays as it is. */
  readonly sessionCalled = (name: string): string => this.records.idOf(name) ?? name

  /** For agents and scripts. The memo, which only the person writes, would go along, and nobody would ask them. */
  closeForClient(sessionId: string, successor?: string): { handedOver: number } {
    // An unknown session is refused here already. Only this method looks at the memo;
    // `closeSession` deletes it without asking, so calls for agents have to come through here.
    if (hasMemoWords(this.records.requireSession(sessionId).session)) {
      const message =
        'The user has written a memo there, which would be deleted. Leave the session to them with release_session.'
      throw new Refusal('has_memo', message)
    }
    return this.closeSession(sessionId, successor)
  }

  /** Ends a session, whoever opened it. Its relations go to the successor, if there is one; answers how many. */
  closeSession(sessionId: string, successor?: string, byPhone = false): { handedOver: number } {
    const { records, workspaces } = this
    const { store, relations, terminals } = this.deps
    // Looked up first, because the workspace can't be found through the session once that is
    // removed. An unknown id ends the call before anything has changed.
    const { workspace } = records.requireSession(sessionId)
    // Relations handed to the session itself would be lost again when it is forgotten below.
    if (successor === sessionId) {
      throw new Refusal('bad_request', 'handTo must be a different session.')
    }
    // Checked ahead of every change, so a wrong successor leaves the terminal, the relations and
    // the records as they were.
    if (successor !== undefined) records.requireSession(successor)
    // Has to happen before `relations.forget`, or there would be nothing left to hand over.
    // Without a successor the relations are dropped and the answer is 0.
    const handedOver = successor === undefined ? 0 : relations.inherit(sessionId, successor)

    terminals.killTerminal(sessionId)
    // Called while the session is still stored, which the dependency promises to whoever
    // implements it. It must stay above the change to the workspaces.
    this.deps.forgetSession(sessionId)
    relations.forget(sessionId)
    const all = records.workspaces()
    // Goes through every workspace, and the list is then stored as a whole.
    for (const one of all) one.sessions = one.sessions.filter(({ id }) => id !== sessionId)
    store.set('workspaces', all)
    // Told after storing, so a listener that looks at the records no longer finds the session.
    // `byPhone` is present only when it is true.
    records.tell({ type: 'closed', workspaceId: workspace.id, sessionId, ...(byPhone && { byPhone }) })
    // Comes last, since a workspace is spent only when its last session is gone. Its removal is
    // thus told after the closing.
    workspaces.removeIfSpentEphemeral(workspace.id)
    return { handedOver }
  }

  /** Brings a session to the front of the main window, which shows its terminal if that is given. */
  focusSession(
    sessionId: string,
    { client, terminal }: { client?: string; terminal?: { command?: string } } = {},
  ): SessionDescription {
    const { workspace } = this.aiControl.connect(sessionId, client)
    // Done before the notice, so that the window finds the session among the listed ones when it
    // is told to show it.
    this.revealSession(sessionId)
    const notice = { type: 'focus', workspaceId: workspace.id, sessionId } as const
    // Without a terminal the key is missing altogether. An empty object still counts as given and
    // is passed on.
    this.records.tell({ ...notice, ...(terminal && { terminal }) })
    // Read at the end, so the answer already has the new mark: focusing as 'me' gives
    // `controlledBy` 'me'.
    return this.descriptions.getSession(sessionId)
  }

  /** The background sessions, which lists leave out. */
  hiddenSessionIds(): string[] {
    const sessions = this.records.workspaces().flatMap(workspace => workspace.sessions)
    return sessions.filter(({ hidden }) => hidden).map(({ id }) => id)
  }

  /** Lists a background session like any other; answers whether it was one. */
  revealSession(sessionId: string): boolean {
    // An unknown session gives false as well, rather than a refusal, and nothing is stored.
    if (!this.records.findSession(sessionId)?.session.hidden) return false
    // The key is deleted, not set to false, so the record looks like that of a session that was
    // never hidden.
    this.records.changeSession(sessionId, session => delete session.hidden)
    return true
  }
}
