/**
 * Everything a window page can ask of the main process, in one table. The page's `window.api` is built from it
 * at run time, and the main process registers its handlers against the same types. A start fails when one has no handler.
 */

import type {
  AgentConversationFailure,
  AgentConversationList,
  ConnectConversationRequest,
  ConnectedConversation,
} from '../shared/agent-conversations'
import type { HookInstallState } from '../shared/agent-hooks'
import type {
  AgentCliStatuses,
  AgentPending,
  CliSessionNotice,
  SessionRestoreBlocked,
} from '../shared/agent-links'
import type { AgentStatusUpdate } from '../shared/agent-status'
import type { ControlApiSessionEvent } from '../shared/control-api/session-event'
import type { ControlApiState } from '../shared/control-api/state'
import type { PromptAnswer } from '../shared/conversation/agent-prompt'
import type { ConversationChanges } from '../shared/conversation/changes'
import type { ChatCommand } from '../shared/conversation/chat-command'
import type {
  AnswerResult,
  AttachResult,
  ForkResult,
  PlaceDraftResult,
  SendResult,
  StopResult,
  TakeDraftResult,
} from '../shared/conversation/chat-result'
import type { BackgroundTasks, SendOptions } from '../shared/conversation/chat-transport'
import type { ConversationSnapshot } from '../shared/conversation/snapshot'
import type { ChatThread, ForkRequest, ListedThread } from '../shared/conversation/threads'
import type {
  DictationCancelReason,
  DictationContext,
  DictationEvent,
  DictationOutcome,
  DictationStartResult,
  DictationStatus,
} from '../shared/dictation'
import type { DocPreviewResult } from '../shared/documents'
import type { Draft } from '../shared/drafts'
import type { FeedbackFacts, FeedbackRelayRequest, FeedbackRelayResponse } from '../shared/feedback/relay'
import type { FeedbackTerminalContext } from '../shared/feedback/terminal-context'
import type {
  ContentSearchAnswer,
  FileContent,
  FileSearchAnswer,
  ImageContent,
  MessageBoxRequest,
  ProgramCheck,
} from '../shared/files'
import type { GettingStartedAnswer } from '../shared/getting-started'
import type { ListeningPort } from '../shared/listening-port'
import type { Checklist, ChecklistPatch } from '../shared/organisation/checklists'
import type { InboxRequest } from '../shared/organisation/inbox'
import type { SessionRelation } from '../shared/organisation/relations'
import type { SessionFolder } from '../shared/organisation/session-folders'
import type { SessionTabState } from '../shared/organisation/session-tabs'
import type { PushTestResult } from '../shared/phone/push'
import type { PhoneRole, PhoneState } from '../shared/phone/state'
import type { GithubSpec, PluginPreviewAnswer, PluginUpdateAnswer } from '../shared/plugins/install'
import type { PluginMentionGroup } from '../shared/plugins/mentions'
import type {
  PluginActionResult,
  PluginCallResult,
  PluginOverview,
  PluginPanelOpened,
} from '../shared/plugins/plugins'
import type { PluginSearchAnswer, PluginSearchOrder } from '../shared/plugins/search'
import type { SessionLabelChange, SessionLabels } from '../shared/records/labels'
import type { Outcome, Result, WorktreeErrorType, WorktreeSyncCounts } from '../shared/records/results'
import type {
  AppSettings,
  ControlApiSettings,
  HookIntegrationSettings,
  LoopDetectionConfig,
  UsageAlertSettings,
} from '../shared/records/settings'
import type { CustomTemplate, SidebarFolder, TerminalSession, Workspace } from '../shared/records/workspaces'
import type { WorktreeLoss } from '../shared/records/worktree-loss'
import type {
  RemoteConnectionInfo,
  RemoteConversationNotice,
  RemoteStateNotice,
} from '../shared/remote/connection'
import type { RemoteHost, RemoteHostAnswer, RemoteHostCheck, RemoteHostInput } from '../shared/remote/hosts'
import type { RemoteTmuxListing } from '../shared/remote/tmux'
import type { AutocronInput, AutocronJobView, AutocronRun, AutocronState } from '../shared/schedule/jobs'
import type { LoopSession, LoopState } from '../shared/schedule/loops'
import type { SessionPeek } from '../shared/session-peek'
import type { SessionScreenStatusMessage } from '../shared/session-screen-status'
import type { BranchList, LeftCommits, LooseCommits, MergeAnswer } from '../shared/source-control/branches'
import type {
  GitHubErrorType,
  GitHubOutcome,
  PullRequest,
  RepositoryView,
  SignInPrompt,
  WorkflowRun,
} from '../shared/source-control/github'
import type { DiffSummary, FileDiff } from '../shared/source-control/review'
import type { Commit, GitStatus, ReadPlace, ReadStaged, ResetLoss } from '../shared/source-control/status'
import type { StatusCommandResult } from '../shared/status-report'
import type { SystemInfo } from '../shared/system-info'
import type { TerminalAttachResult } from '../shared/terminal'
import type { UpdateCheck, UpdateStatus } from '../shared/updates'
import type { UsageAlert, UsageSnapshot } from '../shared/usage'
import { local, notice, request, subscription, value } from './members'

export const CONTRACT = {
  // Workspaces, sessions and sidebar folders
  getWorkspaces: request<[], Workspace[]>(),
  syncWorktreeWorkspaces: request<[], Result<WorktreeSyncCounts>>(),
  /** Whether the folder of a stored worktree is gone: it was moved or removed. */
  lacksWorktrees: request<[], boolean>(),
  addWorkspace: request<[], Result<Workspace> | null>(),
  addSession: request<
    [
      workspaceId: string,
      type: string,
      branchName?: string,
      initialCommand?: string,
      sessionName?: string,
      templateId?: string,
      remote?: unknown,
    ],
    Result<TerminalSession> | null
  >(),
  addWorktreeWorkspace: request<
    [parentWorkspaceId: string, branchName: string],
    Result<Workspace, WorktreeErrorType>
  >(),
  /** What removing the workspace destroys on the disk; null when that removes nothing there. */
  getWorktreeLoss: request<[workspaceId: string], Result<WorktreeLoss> | null>(),
  removeWorkspace: request<[id: string, deleteBranch?: boolean], boolean>({ defaults: [undefined, true] }),
  removeSession: request<[workspaceId: string, sessionId: string], boolean>(),
  renameSession: request<[workspaceId: string, sessionId: string, newName: string], boolean>(),
  reorderSessions: request<[workspaceId: string, sessionIds: string[]], boolean>(),
  /** Answers all pages as they are now when others have written since the memo that this one began from. */
  updateSessionMemo: request<
    [workspaceId: string, sessionId: string, memo: string, morePages?: string[], base?: string[]],
    boolean | string[]
  >(),
  reorderWorkspaces: request<[workspaceIds: string[]], boolean>(),
  togglePinWorkspace: request<[workspaceId: string], boolean>(),
  togglePinSession: request<[workspaceId: string, sessionId: string], boolean>(),
  setSessionLabels: request<[sessionId: string, change: SessionLabelChange], SessionLabels | null>(),
  clearOpenInChat: request<[sessionId: string], boolean>(),
  getFolders: request<[], SidebarFolder[]>(),
  createFolder: request<[name: string], SidebarFolder>(),
  renameFolder: request<[folderId: string, newName: string], boolean>(),
  removeFolder: request<[folderId: string], boolean>(),
  toggleFolderExpanded: request<[folderId: string], boolean>(),
  setFoldersExpanded: request<[folderIds: string[], expanded: boolean], boolean>(),
  moveWorkspaceToFolder: request<[workspaceId: string, folderId?: string | null], boolean>(),
  reorderFolders: request<[folderIds: string[]], boolean>(),
  createPlayground: request<[], Workspace>(),

  // Settings, templates and application
  getSettings: request<[], AppSettings>(),
  saveSettings: request<[settings: AppSettings], boolean>(),
  getTemplates: request<[], CustomTemplate[]>(),
  saveTemplates: request<[templates: CustomTemplate[]], boolean>(),
  getAppVersion: request<[], string>(),
  hasScreenReader: request<[], boolean>(),
  setHeaderCompact: notice<[compact: boolean]>(),
  checkGitConfig: request<[], { username: string; email: string } | null>(),
  checkTools: request<[], { git: boolean; gh: boolean; brew: boolean }>(),
  /** Whether a folder that was typed into the settings is there; null when the disk doesn't answer. */
  hasSettingsFolder: request<[path: string], boolean | null>(),
  validateShellPath: request<[shellPath: string], ProgramCheck>(),
  validateEditorPath: request<[editorPath: string, testDir?: string], ProgramCheck>(),
  gettingStartedGet: request<[], GettingStartedAnswer | null>(),
  gettingStartedBegin: request<[], GettingStartedAnswer | null>(),
  gettingStartedDismiss: request<[], GettingStartedAnswer | null>(),
  gettingStartedCheck: request<[], GettingStartedAnswer | null>(),
  /** The command that teaches the person's agents to use the control API. */
  getSkillCommand: request<[], string>(),
  openControlApiDocs: request<[], Outcome>(),
  agentCliStatus: request<[], AgentCliStatuses>(),

  // Windows, zoom and updates
  openFullscreenTerminal: request<[sessionIds: string[], keyboardIn?: string], boolean>(),
  syncGridSessions: request<[sessionIds: string[]], boolean>(),
  onGridSessionsUpdated: subscription<[], [sessionIds: string[]]>(),
  onGridViewStateChanged: subscription<[], [open: boolean, sessionIds: string[]]>(),
  onTerminalZoom: subscription<[], [key: string]>(),
  onPluginFrameCloseKey: subscription<[], []>(),
  /** The person pressed something in a frame of this page. */
  onFrameUse: subscription<[], [address: string, isPress: boolean]>(),
  /** The page in a frame of this page made more frames inside itself than anybody can follow. */
  onFrameFlood: subscription<[], [address: string]>(),
  checkForUpdate: request<[], UpdateCheck>(),
  downloadUpdate: request<[], Outcome>(),
  installUpdate: request<[], void>(),
  onUpdateStatus: subscription<[], [status: UpdateStatus]>(),

  // Terminals
  /** The environment has ORVANE_TERM_DEBUG set to "1"; read once when the page loads. */
  termDebugEnabled: value<boolean>(),
  createTerminal: request<
    [id: string, cwd: string, cols: number, rows: number, shell?: string],
    TerminalAttachResult
  >(),
  terminalAttached: notice<[id: string, attachToken: number]>(),
  resizeTerminal: request<[id: string, cols: number, rows: number], void>(),
  /** Answered after the output that has waited because a terminal was out of sight. */
  setTerminalsInSight: request<[ids: string[]], void>(),
  killTerminal: request<[id: string], void>(),
  hasRunningProcess: request<[id: string], boolean>(),
  getTerminalPreview: request<[id: string, lineCount?: number], string[]>({ defaults: [undefined, 5] }),
  writeTerminal: notice<[id: string, data: string]>(),
  onTerminalData: subscription<[id: string], [data: string]>(),
  /** The page hung and missed output: the terminal's view has to attach anew. */
  onTerminalGap: subscription<[id: string], []>(),
  clearTerminal: notice<[id: string]>(),
  onTerminalClear: subscription<[id: string], []>(),
  /** An agent there copies this. Only the terminal that has the keyboard may. */
  onTerminalCopy: subscription<[id: string], [text: string]>(),
  sendTextToTerminal: request<[terminalId: string, text: string], Result<null>>(),
  onSessionRestoreBlocked: subscription<[], [notice: SessionRestoreBlocked]>(),
  feedbackTerminalContext: request<[sessionId: string | null], FeedbackTerminalContext>(),
  getFilePath: local<[file: unknown], Promise<string>>(),

  // Agent conversation links
  onCliSessionDetected: subscription<[], [notice: CliSessionNotice]>(),
  onAgentPending: subscription<[], [pending: AgentPending]>(),
  /** For a page that is loaded after its agents were started. */
  getPendingAgents: request<[], AgentPending[]>(),
  clearSessionCliInfo: request<[workspaceId: string, sessionId: string], boolean>(),
  listAgentConversations: request<[sessionId: string], AgentConversationList | AgentConversationFailure>(),
  connectAgentConversation: request<
    [sessionId: string, body: ConnectConversationRequest],
    ConnectedConversation | AgentConversationFailure
  >(),

  // Remote hosts and sessions
  /** The names in the person's ssh configuration that are no host yet. */
  listSshHosts: request<[], string[]>(),
  listRemoteHosts: request<[], RemoteHost[]>(),
  addRemoteHost: request<[input: RemoteHostInput], RemoteHostAnswer>(),
  updateRemoteHost: request<[id: string, input: RemoteHostInput], RemoteHostAnswer>(),
  removeRemoteHost: request<[id: string], boolean>(),
  checkRemoteHost: request<[id: string], RemoteHostCheck>(),
  onRemoteHostsChanged: subscription<[], [hosts: RemoteHost[]]>(),
  /** Those that no session shows; the host is what ssh is called with. */
  listRemoteTmuxSessions: request<[host: string], RemoteTmuxListing>(),
  /** The line with which a shell becomes the session's connection; null for a session of this machine. */
  getRemoteLaunchCommand: request<[sessionId: string], string | null>(),
  getRemoteSessionStates: request<[], Record<string, RemoteConnectionInfo>>(),
  remoteRetryNow: request<[sessionId: string], boolean>(),
  remoteNetworkOnline: notice<[]>(),
  onRemoteConversation: subscription<[], [notice: RemoteConversationNotice]>(),
  onRemoteSessionState: subscription<[], [notice: RemoteStateNotice]>(),

  // Loops and scheduled prompts
  promoteToLoop: request<[workspaceId: string], Result<LoopState>>(),
  listLoops: request<[], Result<LoopState>>(),
  /** Only while the main window has its loop page in front, it is told of changes. */
  setLoopPageActive: notice<[active: boolean]>(),
  /** The person wants to see a loop, wherever they are. */
  onLoopShowPage: subscription<[], [terminalId: string]>(),
  /** Names the terminal, which the page then starts. */
  openLoopTerminal: request<[loopProjectId: string], Result<LoopSession | null>>(),
  restartLoop: request<[loopSessionId: string], Result<LoopSession | null>>(),
  removeLoopProject: request<[loopProjectId: string], Result<LoopState>>(),
  getLoopConfig: request<[], Result<LoopDetectionConfig>>(),
  setLoopConfig: request<[config: LoopDetectionConfig], Result<LoopDetectionConfig>>(),
  onLoopUpdate: subscription<[], [update: { state: LoopState }]>(),
  listCrons: request<[], Result<AutocronState>>(),
  createCron: request<[input: AutocronInput], Result<AutocronJobView>>(),
  updateCron: request<[id: string, input: AutocronInput], Result<AutocronJobView>>(),
  removeCron: request<[id: string], Result<boolean>>(),
  /** Answers once the run has started, or could not. */
  runCron: request<[id: string], Result<AutocronRun>>(),
  /** False when the session is gone and can't be brought back. */
  openCronSession: request<[sessionId: string, terminal?: { command?: string }], Result<boolean>>(),
  onCronState: subscription<[], [state: AutocronState]>(),

  // Source control, GitHub, editors and files
  /** Null when the folder lies in no repository. */
  getGitStatus: request<[workspacePath: string], GitStatus | null>(),
  gitStage: request<[workspacePath: string, file: string], true>(),
  gitStageFiles: request<[workspacePath: string, files: string[]], true>(),
  /** Leaves out what still has conflict markers, and answers how many files that are. */
  gitStageResolved: request<[workspacePath: string, files: string[]], number>(),
  gitStageAll: request<[workspacePath: string], true>(),
  gitUnstage: request<[workspacePath: string, file: string], true>(),
  gitUnstageAll: request<[workspacePath: string], true>(),
  /**
   * Answers which commit it made. Like all that take what somebody has `read`, it fails when something else is staged by now, or the
   * folder is elsewhere.
   */
  gitCommit: request<[workspacePath: string, message: string, read?: ReadStaged & ReadPlace], string>(),
  gitPush: request<[workspacePath: string, read?: ReadPlace], true>(),
  /** Sends no more of a branch than a commit that was just made on it, wherever the folder is by now. */
  gitPushCommit: request<[workspacePath: string, branchName: string, commitHash: string], true>(),
  gitPull: request<[workspacePath: string, read?: ReadPlace], true>(),
  gitLog: request<[workspacePath: string, limit?: number], Commit[]>(),
  gitResetLoss: request<[workspacePath: string, commitHash: string, read?: ReadPlace], ResetLoss>(),
  /** Fails when more would go than `agreed` says. */
  gitReset: request<[workspacePath: string, commitHash: string, hard?: boolean, agreed?: ResetLoss], true>(),
  gitListBranches: request<[workspacePath: string], BranchList | null>(),
  /** What a folder on no branch would leave behind; null when that is nothing. */
  gitLooseCommits: request<[workspacePath: string], LooseCommits | null>(),
  /** Fails when loose commits would be left that the person wasn't asked about. */
  gitCheckout: request<[workspacePath: string, branchName: string, left?: LeftCommits], true>(),
  /** Without `into`, it goes into what the folder is on. Otherwise it leaves that as `gitCheckout` does. */
  gitMerge: request<
    [workspacePath: string, branchName: string, into?: string, left?: LeftCommits],
    MergeAnswer
  >(),
  gitMergeAbort: request<[workspacePath: string], Outcome>(),
  gitDeleteBranch: request<[workspacePath: string, branchName: string, force?: boolean], Outcome>(),
  ghCheckAuth: request<[], { authenticated: boolean; message: string }>(),
  /** Answers once the person has signed in, or didn't. */
  ghAuthLogin: request<[], { success: boolean; message: string }>(),
  onGhSignIn: subscription<[], [prompt: SignInPrompt]>(),
  ghCancelLogin: request<[], void>(),
  ghCreatePR: request<
    [workspacePath: string, title: string, body: string, read?: ReadPlace],
    { success: true; url: string }
  >(),
  ghListPRs: request<[workspacePath: string], PullRequest[]>(),
  ghRepoView: request<[workspacePath: string], RepositoryView | null>(),
  ghWorkflowStatus: request<[workspacePath: string], Result<WorkflowRun[]>>(),
  ghPushBranch: request<[workspacePath: string, branchName: string], GitHubOutcome>(),
  ghMergePR: request<[workspacePath: string, prNumber: number], { success: true; message: string }>(),
  ghCreatePRFromWorktree: request<
    [workspacePath: string, branchName: string, title: string, body: string],
    Result<{ url: string }, GitHubErrorType>
  >(),
  getDiffSummary: request<[workspaceId: string, base?: string], Result<DiffSummary>>(),
  getFileDiff: request<
    [workspaceId: string, filePath: string, base?: string, oldPath?: string],
    Result<FileDiff>
  >(),
  /** Puts a comment into a session's input, where the person sends it. */
  typeReview: request<[sessionId: string, text: string], Outcome>(),
  openInEditor: request<
    [workspacePath: string, editorType?: string],
    { success: true; editor: string } | { success: false; error: string }
  >(),
  /** With a session's id, what its program in front means by the path. */
  openFileInEditor: request<
    [filePath: string, baseCwd?: string, line?: number, column?: number, sessionId?: string],
    Outcome
  >(),
  selectDirectory: request<[], string | null>(),
  revealInFinder: request<[filePath: string, baseCwd?: string, sessionId?: string], boolean>(),
  showMessageBox: request<[options: MessageBoxRequest], { response: number }>(),
  openExternal: request<[url: string], Outcome>(),
  searchFiles: request<[workspacePath: string, searchQuery: string], FileSearchAnswer>(),
  searchContent: request<[workspacePath: string, searchQuery: string], ContentSearchAnswer>(),
  /** When a file was last changed, in milliseconds since the epoch; null when that can't be told. */
  getFileTime: request<[filePath: string], number | null>(),
  readFileContent: request<[filePath: string, maxSize?: number], FileContent>(),
  readImageAsBase64: request<[filePath: string, maxSize?: number], ImageContent>(),
  /** Gives a page on the disk a frame's address. */
  openDocPreview: request<[path: string], DocPreviewResult>(),

  // Agent status, usage and system
  getSystemInfo: request<[], SystemInfo>(),
  getStatusReport: request<[], StatusCommandResult>(),
  onPortUpdate: subscription<[], [ports: ListeningPort[]]>(),
  /** Only of a process that listens on a port; answers whether it was asked to end. */
  killProcess: request<[pid: number], boolean>(),
  refreshPorts: request<[], boolean>(),
  getHookState: request<[], HookInstallState>(),
  setHookIntegration: request<[settings: HookIntegrationSettings], Result<HookInstallState>>(),
  getAgentStatusSnapshot: request<[], AgentStatusUpdate[]>(),
  reportObservedStatus: notice<[terminalId: string, status: unknown, source: unknown]>(),
  onAgentStatusUpdate: subscription<[], [update: AgentStatusUpdate]>(),
  getUsageSnapshot: request<[], UsageSnapshot>(),
  setUsageAlerts: request<[settings: UsageAlertSettings], boolean>(),
  onUsageUpdate: subscription<[], [snapshot: UsageSnapshot]>(),
  onUsageThreshold: subscription<[], [alert: UsageAlert]>(),
  getSessionScreenStatuses: request<[], SessionScreenStatusMessage>(),
  setOnScreenSessions: notice<[sessionIds: string[]]>(),
  setAppPageTabOpen: notice<[tab: string, open: boolean]>(),
  onSessionScreenStatus: subscription<[], [message: SessionScreenStatusMessage]>(),

  // Control API
  getControlApiState: request<[], ControlApiState>(),
  /** Stores the settings and puts them into force. */
  setControlApi: request<[settings: ControlApiSettings], ControlApiState>(),
  regenerateControlApiToken: request<[], ControlApiState>(),
  releaseAiSession: request<[sessionId: string], boolean>(),
  onControlApiSession: subscription<[], [event: ControlApiSessionEvent]>(),
  peekSessions: request<[sessionIds: string[]], SessionPeek[]>(),
  getAllChatThreads: request<[quotes?: boolean], ListedThread[]>({ defaults: [true] }),

  // Session organisation
  getSessionRelations: request<[], SessionRelation[]>(),
  onSessionRelations: subscription<[], [relations: SessionRelation[]]>(),
  addSessionRelation: request<[from: string, to: string], boolean>(),
  removeSessionRelation: request<[a: string, b: string], boolean>(),
  getSessionFolders: request<[], SessionFolder[]>(),
  onSessionFolders: subscription<[], [folders: SessionFolder[]]>(),
  createSessionFolder: request<[name: string], SessionFolder | null>(),
  renameSessionFolder: request<[folderId: string, name: string], boolean>(),
  removeSessionFolder: request<[folderId: string], boolean>(),
  setSessionFoldersExpanded: request<[folderIds: string[], expanded: boolean], boolean>(),
  moveSessionToSessionFolder: request<[sessionId: string, folderId: string | null], boolean>(),
  reorderSessionFolders: request<[folderIds: string[]], boolean>(),
  getRecentSessions: request<[], string[]>(),
  pushRecentSession: request<[sessionId: string], void>(),
  getSessionTabs: request<[], SessionTabState>(),
  setSessionTabs: request<[state: SessionTabState], void>(),
  getInbox: request<[], InboxRequest[]>(),
  onInbox: subscription<[], [requests: InboxRequest[]]>(),
  markInboxRead: request<[id: string], void>(),
  markInboxAllRead: request<[], void>(),
  clearInboxRead: request<[], number>(),
  getChecklists: request<[], Checklist[]>(),
  onChecklists: subscription<[], [checklists: Checklist[]]>(),
  createChecklist: request<[title: string, workspaceId?: string], string | null>(),
  updateChecklist: request<[id: string, patch: ChecklistPatch], boolean>(),
  removeChecklist: request<[id: string], boolean>(),
  addChecklistItem: request<[id: string, text: string | string[]], boolean>(),
  updateChecklistItem: request<
    [id: string, itemId: string, patch: { text?: string; done?: boolean }],
    boolean
  >(),
  removeChecklistItem: request<[id: string, itemId: string], boolean>(),
  getChatThreads: request<[sessionId: string], ChatThread[]>(),

  // Conversation and chat
  getConversation: request<[sessionId: string, limit?: number], ConversationSnapshot | null>(),
  /** As `getConversation`, for a page that names the turns that it has already: see `KnownTurns`. */
  getConversationChanges: request<
    [sessionId: string, limit: number | undefined, known: number[]],
    ConversationChanges | null
  >(),
  subscribeConversation: request<[sessionId: string], void>(),
  unsubscribeConversation: request<[sessionId: string], void>(),
  onConversationChanged: subscription<[], [change: { sessionId: string; revision: number }]>(),
  sendChatMessage: request<[sessionId: string, text: string, options?: SendOptions], SendResult>(),
  cancelQueuedChat: request<[sessionId: string], void>(),
  placeChatDraftInTerminal: request<[sessionId: string, text: string], PlaceDraftResult>(),
  takeTerminalDraft: request<[sessionId: string, returned?: string], TakeDraftResult>(),
  discardQueuedChat: request<[sessionId: string, id: string], boolean>(),
  sendQueuedChatNow: request<[sessionId: string, id: string], SendResult>(),
  interruptChat: request<[sessionId: string], StopResult>(),
  forkChat: request<[sessionId: string, request: ForkRequest], ForkResult>(),
  answerPrompt: request<[sessionId: string, answer: PromptAnswer], AnswerResult>(),
  subscribeChatThreads: request<[sessionId: string], void>(),
  unsubscribeChatThreads: request<[sessionId: string], void>(),
  onChatThreadsChanged: subscription<[], [change: { sessionId: string }]>(),
  subscribeAllChatThreads: request<[], void>(),
  unsubscribeAllChatThreads: request<[], void>(),
  onAllChatThreadsChanged: subscription<[], []>(),
  getChatImage: request<[sessionId: string, ref: string], string | null>(),
  getChatToolOutput: request<[sessionId: string, ref: string], string | null>(),
  listChatCommands: request<[sessionId: string], readonly ChatCommand[]>(),
  listChatBackgroundTasks: request<[sessionId: string], BackgroundTasks>(),
  saveChatAttachment: request<[name: string, bytes: unknown], AttachResult>(),
  openChatPath: request<[target: string, sessionId?: string], Outcome>(),

  // What is being written anywhere, by its place
  getDrafts: request<[], Record<string, Draft>>(),
  writeDraft: notice<[place: string, draft: Draft]>(),
  /** Somebody else wrote. */
  onDraft: subscription<[], [place: string, draft: Draft]>(),

  // Dictation
  dictationStatus: request<[], DictationStatus>(),
  startDictation: request<[context?: DictationContext], DictationStartResult>({ defaults: [{}] }),
  stopDictation: request<[id: number], void>(),
  cancelDictation: request<[id: number, reason: DictationCancelReason], void>(),
  reportDictation: request<[id: number, outcome: DictationOutcome], void>(),
  /** "opened", "missing" while nothing was kept, or why the system could not open it. */
  openDictationLogFolder: request<[], string>(),
  deleteDictationLog: request<[], void>(),
  /** Only of the runs that this page started. */
  onDictationEvent: subscription<[], [event: DictationEvent]>(),

  // Phone
  getPhoneState: request<[], PhoneState>(),
  setPhoneEnabled: request<[enabled: boolean], PhoneState>(),
  startPhonePairing: request<[role: PhoneRole], PhoneState>(),
  cancelPhonePairing: request<[], PhoneState>(),
  revokePhoneDevice: request<[id: string], PhoneState>(),
  revokeAllPhoneDevices: request<[], PhoneState>(),
  testPhonePush: request<[], PushTestResult>(),
  onPhoneEndedSession: subscription<[], [ended: { sessionId: string; name: string; by: string }]>(),
  onPhoneStateChanged: subscription<[], [state: PhoneState]>(),
  reportSidebarSessionOrder: notice<[sessionIds: string[]]>(),

  // Plugins
  pluginsOverview: request<[], PluginOverview>(),
  setPluginsEnabled: request<[enabled: boolean], void>(),
  setPluginEnabled: request<[id: string, enabled: boolean], PluginActionResult>(),
  restartPlugin: request<[id: string], PluginActionResult>(),
  removePlugin: request<[id: string], PluginActionResult>(),
  choosePluginFolder: request<[], string | null>(),
  previewPluginFolder: request<[folder: string], PluginPreviewAnswer>(),
  /** Null for a text that names no repository. */
  parsePluginGithub: request<[spec: string], GithubSpec | null>(),
  previewPluginGithub: request<[spec: string], PluginPreviewAnswer>(),
  browsePlugins: request<[query: string, order: PluginSearchOrder], PluginSearchAnswer>(),
  checkPluginUpdate: request<[id: string], PluginUpdateAnswer>(),
  /** Installs or updates what the person has read. */
  approvePluginInstall: request<[token: string], PluginActionResult>(),
  cancelPluginInstall: request<[token: string], void>(),
  pluginMentions: request<[query: string, sessionId: string], PluginMentionGroup[]>(),
  openPluginPanel: request<[id: string], PluginPanelOpened>(),
  /** A panel's call to its plugin's server. */
  callPlugin: request<[id: string, method: string, params: unknown], PluginCallResult>(),
  onPluginsChanged: subscription<[], []>(),

  // Feedback
  /** Null in a build that can't send any. */
  feedback: value<FeedbackFacts | null>(),
  feedbackRelay: request<[request: FeedbackRelayRequest], FeedbackRelayResponse>(),
  /** What the window shows right now, as a JPEG in base64. */
  takeFeedbackPicture: request<[], string>(),
  reportFeedbackMode: notice<[on: boolean]>(),
}

export type Contract = typeof CONTRACT
