import * as z from 'zod/mini'
import type { MessageArgs, MessageName } from '../bridge/types'

const textUpTo = (length: number) => z.string().check(z.maxLength(length))
const id = textUpTo(200)
const ids = z.array(id).check(z.maxLength(10_000))
const name = textUpTo(500)
const path = textUpTo(5000)
/** A command, a commit's message. */
const longText = textUpTo(1_000_000)
/** What people paste or agree to, of any length. */
const text = z.string()
const flag = z.boolean()
const number = z.number()

/** What a page leaves out arrives as null. */
const maybe = z.nullish

/** Keeps fields that are not named here, which may be a later version's. */
const object = (fields: Record<string, z.ZodMiniType> = {}): z.ZodMiniType<object, object> =>
  z.looseObject(fields)
/** One that is kept as it is. */
const record = (fields?: Record<string, z.ZodMiniType>) =>
  object(fields).check(z.refine(value => JSON.stringify(value).length <= 1_000_000))

const leftCommits = object({ head: name, keptOn: maybe(name) })
const readPlace = { branch: name, commit: maybe(name) }

/** More of them than a handler knows change nothing. */
const args = <const Shapes extends [z.ZodMiniType, ...z.ZodMiniType[]]>(...shapes: Shapes) =>
  z.tuple(shapes, z.unknown())

/** For handlers that look by themselves, and have an answer of their own to what can't be used. */
const anything = z.array(z.unknown())

/** Requests and notices that take anything. */
type Taking = { [Name in MessageName]: MessageArgs<Name> extends [] ? never : Name }[MessageName]

/**
 * What each message may bring, whatever has become of its page. Handlers, and the native code behind some of them, so meet
 * the types that they were written for. The fields of a record are looked at by whoever reads them, or here.
 */
const INPUTS = {
  // Workspaces, sessions and sidebar folders
  addSession: args(id, name, maybe(name), maybe(longText), maybe(name), maybe(id), maybe(z.unknown())),
  addWorktreeWorkspace: args(id, name),
  getWorktreeLoss: args(id),
  removeWorkspace: args(id, maybe(flag)),
  removeSession: args(id, id),
  renameSession: args(id, id, name),
  reorderSessions: args(id, ids),
  updateSessionMemo: args(id, id, text, maybe(z.array(text)), maybe(z.array(text))),
  reorderWorkspaces: args(ids),
  togglePinWorkspace: args(id),
  togglePinSession: args(id, id),
  setSessionLabels: args(id, record()),
  clearOpenInChat: args(id),
  createFolder: args(name),
  renameFolder: args(id, name),
  removeFolder: args(id),
  toggleFolderExpanded: args(id),
  setFoldersExpanded: args(ids, flag),
  moveWorkspaceToFolder: args(id, maybe(id)),
  reorderFolders: args(ids),

  // Settings, templates and application
  saveSettings: args(record()),
  saveTemplates: args(z.array(record()).check(z.maxLength(1000))),
  setHeaderCompact: args(flag),
  hasSettingsFolder: args(path),
  validateShellPath: args(path),
  validateEditorPath: args(path, maybe(path)),

  // Windows
  openFullscreenTerminal: args(ids, maybe(id)),
  syncGridSessions: args(ids),

  // Terminals
  createTerminal: args(id, path, number, number, maybe(path)),
  terminalAttached: args(id, number),
  resizeTerminal: args(id, number, number),
  setTerminalsInSight: args(ids),
  killTerminal: args(id),
  hasRunningProcess: args(id),
  getTerminalPreview: args(id, maybe(number)),
  writeTerminal: args(id, text),
  clearTerminal: args(id),
  sendTextToTerminal: args(id, text),
  feedbackTerminalContext: args(maybe(id)),

  // Agent conversation links
  clearSessionCliInfo: args(id, id),
  listAgentConversations: args(id),
  connectAgentConversation: args(id, record()),

  // Remote hosts and sessions
  addRemoteHost: args(record()),
  updateRemoteHost: args(id, record()),
  removeRemoteHost: args(id),
  checkRemoteHost: args(id),
  listRemoteTmuxSessions: args(name),
  getRemoteLaunchCommand: args(id),
  remoteRetryNow: args(id),

  // Loops and scheduled prompts
  promoteToLoop: args(id),
  setLoopPageActive: args(flag),
  openLoopTerminal: args(id),
  restartLoop: args(id),
  removeLoopProject: args(id),
  setLoopConfig: args(
    record({
      countMode: z.enum(['settle', 'start']),
      debounceMs: number,
      stoppedIdleMs: maybe(number),
      customPattern: maybe(path),
    }),
  ),
  createCron: args(record()),
  updateCron: args(id, record()),
  removeCron: args(id),
  runCron: args(id),
  openCronSession: args(id, maybe(record({ command: maybe(longText) }))),

  // Source control, GitHub, editors and files
  getGitStatus: args(path),
  gitStage: args(path, path),
  gitStageFiles: args(path, z.array(path)),
  gitStageResolved: args(path, z.array(path)),
  gitStageAll: args(path),
  gitUnstage: args(path, path),
  gitUnstageAll: args(path),
  gitCommit: args(path, longText, maybe(object({ staged: z.array(path), stagedHash: name, ...readPlace }))),
  gitPush: args(path, maybe(object(readPlace))),
  gitPushCommit: args(path, name, name),
  gitPull: args(path, maybe(object(readPlace))),
  gitLog: args(path, maybe(number)),
  gitResetLoss: args(path, name, maybe(object(readPlace))),
  gitReset: args(path, name, maybe(flag), maybe(object())),
  gitListBranches: args(path),
  gitLooseCommits: args(path),
  gitCheckout: args(path, name, maybe(leftCommits)),
  gitMerge: args(path, name, maybe(name), maybe(leftCommits)),
  gitMergeAbort: args(path),
  gitDeleteBranch: args(path, name, maybe(flag)),
  ghCreatePR: args(path, longText, longText, maybe(object(readPlace))),
  ghListPRs: args(path),
  ghRepoView: args(path),
  ghWorkflowStatus: args(path),
  ghPushBranch: args(path, name),
  ghMergePR: args(path, number),
  ghCreatePRFromWorktree: args(path, name, longText, longText),
  getDiffSummary: args(id, maybe(name)),
  getFileDiff: args(id, path, maybe(name), maybe(path)),
  typeReview: args(id, text),
  openInEditor: args(path, maybe(path)),
  openFileInEditor: args(path, maybe(path), maybe(number), maybe(number), maybe(id)),
  revealInFinder: args(path, maybe(path), maybe(id)),
  showMessageBox: args(record()),
  openExternal: args(text),
  searchFiles: args(path, longText),
  searchContent: args(path, longText),
  getFileTime: args(path),
  readFileContent: args(path, maybe(number)),
  readImageAsBase64: args(path, maybe(number)),
  openDocPreview: args(path),

  // Agent status, usage and system
  killProcess: args(number),
  setHookIntegration: args(record({ enabled: flag })),
  reportObservedStatus: args(id, z.unknown(), z.unknown()),
  setUsageAlerts: args(
    record({ enabled: flag, claudeThresholdPercent: number, codexThresholdPercent: number }),
  ),
  setOnScreenSessions: args(ids),
  setAppPageTabOpen: args(name, flag),

  // Control API
  setControlApi: args(record({ enabled: flag, port: number, aiFolderName: name })),
  releaseAiSession: args(id),
  peekSessions: anything,
  getAllChatThreads: anything,

  // Session organisation
  addSessionRelation: anything,
  removeSessionRelation: anything,
  createSessionFolder: args(name),
  renameSessionFolder: args(id, name),
  removeSessionFolder: anything,
  setSessionFoldersExpanded: anything,
  moveSessionToSessionFolder: anything,
  reorderSessionFolders: anything,
  pushRecentSession: anything,
  setSessionTabs: anything,
  markInboxRead: args(id),
  createChecklist: anything,
  updateChecklist: anything,
  removeChecklist: anything,
  addChecklistItem: anything,
  updateChecklistItem: anything,
  removeChecklistItem: anything,
  getChatThreads: anything,

  // Conversation and chat
  getConversation: anything,
  getConversationChanges: anything,
  subscribeConversation: anything,
  unsubscribeConversation: anything,
  sendChatMessage: anything,
  cancelQueuedChat: anything,
  placeChatDraftInTerminal: anything,
  takeTerminalDraft: anything,
  discardQueuedChat: anything,
  sendQueuedChatNow: anything,
  interruptChat: anything,
  forkChat: anything,
  answerPrompt: anything,
  subscribeChatThreads: anything,
  unsubscribeChatThreads: anything,
  getChatImage: anything,
  getChatToolOutput: anything,
  listChatCommands: anything,
  listChatBackgroundTasks: anything,
  saveChatAttachment: anything,
  openChatPath: anything,
  writeDraft: anything,

  // Dictation
  startDictation: args(maybe(object())),
  stopDictation: args(number),
  cancelDictation: args(number, name),
  reportDictation: args(number, z.unknown()),

  // Phone
  setPhoneEnabled: args(flag),
  startPhonePairing: args(name),
  revokePhoneDevice: anything,
  reportSidebarSessionOrder: args(ids),

  // Plugins
  setPluginsEnabled: args(flag),
  setPluginEnabled: args(name, flag),
  restartPlugin: args(name),
  removePlugin: args(name),
  previewPluginFolder: args(path),
  parsePluginGithub: args(path),
  previewPluginGithub: args(path),
  browsePlugins: args(name, name),
  checkPluginUpdate: args(name),
  approvePluginInstall: args(name),
  cancelPluginInstall: args(name),
  pluginMentions: args(longText, id),
  openPluginPanel: args(name),
  callPlugin: args(name, name, z.unknown()),

  // Feedback
  feedbackRelay: args(object()),
  reportFeedbackMode: args(flag),
} satisfies { readonly [Name in Taking]: z.ZodMiniType }

/** Messages that the contract allows and this table would refuse. There must be none. */
export type Refused = {
  [Name in Taking]: MessageArgs<Name> extends z.input<(typeof INPUTS)[Name]> ? never : Name
}[Taking]

/** Fails with a sentence where a page sends what can't be used. */
export function checkPageInput(name: MessageName, args: readonly unknown[]): void {
  const shape: z.ZodMiniType | undefined = (INPUTS as Partial<Record<MessageName, z.ZodMiniType>>)[name]
  const problem = shape?.safeParse(args).error?.issues[0]
  if (!problem) return
  // The one check of our own is that of a record's size.
  const isTooLong = problem.code === 'too_big' || problem.code === 'custom'
  throw new TypeError(isTooLong ? 'That is too long to be kept.' : 'That has the wrong form to be used.')
}
