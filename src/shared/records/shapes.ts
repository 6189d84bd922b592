/*
 * Builds, once at import, the Zod shapes that stored workspaces, sidebar folders, templates and
 * settings are checked against. Small shapes for text, ids and marks go into record shapes, and
 * those into the exported lists. A workspace also passes through a transform that fills gaps from
 * its own path. The settings shape is mostly derived: fieldsLike and shapeLike call each other to
 * turn the default settings into shapes, and fields named by hand are laid over the result. Both
 * run while the module loads, so the constants they use must stand above SETTINGS.
 */
import * as z from 'zod/mini'
import { AGENT_KINDS } from '../agents'
import { type Shapes, storedRecord } from '../stored-record'
import { SESSION_WORK_ROLES } from './session-roles'
import {
  type AppSettings,
  type ControlApiSettings,
  DEFAULT_LOOP_DETECTION,
  DEFAULT_SETTINGS,
  type KeyboardSettings,
  type LoopDetectionConfig,
  type PhoneSettings,
  type ShortcutBinding,
} from './settings'
import type {
  ConversationLink,
  CustomTemplate,
  RemoteClaudeAccount,
  RemoteTarget,
  SidebarFolder,
  TerminalSession,
  TmuxReference,
  Workspace,
} from './workspaces'

/*
 * What the stored records must look like to be used. Fields that are not named here are kept as they are. A field
 * with a fallback may be missing or wrong without costing its record.
 */

const text = z.string()
/**
 * Besides record ids, this also guards a remote host and a workspace path, which must have at
 * least one character.
 */
const id = text.check(z.minLength(1))
/**
 * Either true or absent: a stored false does not match. The pin of a workspace is a plain boolean
 * instead, while that of a session is a mark.
 */
const mark = z.optional(z.literal(true))
/**
 * Zod hands out a default as it is, without checking it against the shape, so each value given
 * here has to fit already.
 */
const fallback = z._default

/**
 * A plain map of fields, not a shape, so that it can be spread: sessions use it as it is, and
 * workspace registrations add ephemeral to it.
 */
const aiControl = { client: text, since: z.number() }

/**
 * Only host is required at the top. The nested parts may be absent, but one that is there needs
 * its own required fields, such as via for an account or agent and id for a conversation.
 */
const remoteTarget = storedRecord<RemoteTarget>({
  host: id,
  hostId: z.optional(text),
  cwd: z.optional(text),
  command: z.optional(text),
  claudeAccount: z.optional(
    storedRecord<RemoteClaudeAccount>({
      via: z.enum(['oxsw', 'fixed']),
      name: z.optional(text),
      note: z.optional(z.enum(['oxsw_missing', 'oxsw_failed', 'no_active_alias'])),
    }),
  ),
  tmux: z.optional(storedRecord<TmuxReference>({ socket: z.enum(['orvane', 'default']), name: text })),
  conversation: z.optional(
    storedRecord<NonNullable<RemoteTarget['conversation']>>({
      agent: z.literal('claude'),
      id: text,
      folder: z.optional(text),
      command: z.optional(text),
    }),
  ),
})

/**
 * Spread into the session itself and used again for each entry of missingLinks, so a field added
 * here is checked in both places.
 */
const conversationLink = {
  cliToolName: z.optional(z.enum(AGENT_KINDS)),
  cliSessionId: z.optional(text),
  cliCommand: z.optional(text),
  cliFolder: z.optional(text),
}

/**
 * The id has no fallback because nothing else in the record could supply one. A session without a
 * cwd of its own gets the path of its workspace, but only in the workspace transform; this shape
 * alone doesn't know that path.
 */
const session = storedRecord<TerminalSession>({
  id,
  name: fallback(text, 'Terminal'),
  cwd: fallback(text, ''),
  type: fallback(z.literal('regular'), 'regular'),
  initialCommand: z.optional(text),
  remote: z.optional(remoteTarget),
  templateId: z.optional(text),
  openInChat: mark,
  aiControl: z.optional(z.looseObject(aiControl)),
  sessionFolderId: z.optional(text),
  hidden: mark,
  role: z.optional(z.enum(SESSION_WORK_ROLES)),
  tags: z.optional(z.array(text)),
  memo: z.optional(text),
  memoPages: z.optional(z.array(text)),
  isPinned: mark,
  ...conversationLink,
  missingLinks: z.optional(z.array(storedRecord<ConversationLink>(conversationLink))),
})

/**
 * The path must be there, since the transform below draws on it: a workspace at "/home/me/app"
 * without a name is called "app", while "/" has no last part and gives "Untitled".
 */
const workspaceFields = storedRecord<Workspace>({
  id,
  name: fallback(text, ''),
  path: id,
  sessions: fallback(z.array(session), []),
  createdAt: fallback(z.number(), 0),
  isHome: mark,
  isPlayground: mark,
  isPinned: z.optional(z.boolean()),
  folderId: z.optional(text),
  parentWorkspaceId: z.optional(text),
  branchName: z.optional(text),
  baseBranch: z.optional(text),
  subFolder: z.optional(text),
  aiRegistration: z.optional(z.looseObject({ ...aiControl, ephemeral: z.optional(z.boolean()) })),
})

/** The folder tells what a workspace or session lacks. */
const workspace: z.ZodMiniType<Workspace> = z.pipe(
  workspaceFields,
  z.transform(({ name, sessions, ...workspace }) => ({
    ...workspace,
    name: name || workspace.path.split('/').at(-1) || 'Untitled',
    sessions: sessions.map(session => (session.cwd ? session : { ...session, cwd: workspace.path })),
  })),
)

/**
 * Just the id is required: { id: 'a' } reads as an expanded folder called "Untitled".
 */
const folder = storedRecord<SidebarFolder>({
  id,
  name: fallback(text, 'Untitled'),
  isExpanded: fallback(z.boolean(), true),
  createdAt: fallback(z.number(), 0),
})

const template = storedRecord<CustomTemplate>({
  id,
  name: text,
  icon: z.optional(text),
  description: z.optional(text),
  command: text,
  openIn: z.optional(z.enum(['terminal', 'chat'])),
  logo: z.optional(text),
})

export const WORKSPACES = z.array(workspace)
export const SIDEBAR_FOLDERS = z.array(folder)
/**
 * Plain ids, not the folder records of the list above.
 */
export const FOLDERS = z.array(id)
export const CUSTOM_TEMPLATES = z.array(template)

/**
 * Absent stays distinct from false, so whoever reads such a setting decides what a missing one
 * means.
 */
const flag = z.optional(z.boolean())
const texts = z.optional(z.array(text))
const number = z.optional(z.number())

/**
 * The two fallbacks apply only once a loopDetection object is stored; without one, the setting
 * stays absent as a whole.
 */
const loopDetection = storedRecord<LoopDetectionConfig>({
  countMode: fallback(z.enum(['settle', 'start']), DEFAULT_LOOP_DETECTION.countMode),
  debounceMs: fallback(z.number(), DEFAULT_LOOP_DETECTION.debounceMs),
  stoppedIdleMs: number,
  customPattern: z.optional(text),
})

/**
 * A loose object keeps keys that aren't named here. Missing fields are fine, but a named one of
 * the wrong type fails the whole object.
 */
const chat = z.looseObject({
  enterSends: flag,
  returnSendsOnTouch: flag,
  foldWork: flag,
  otherSessionMessages: z.optional(z.enum(['dim', 'hide'])),
  pinLastMessage: flag,
  openFilesInApp: flag,
  showQuickReplies: flag,
  quickReplies: texts,
  quickReplyColors: z.optional(z.record(text, text)),
  dictationLog: flag,
  dictationLogAudio: flag,
})

const portAction = z.looseObject({
  timestamp: number,
  action: z.optional(text),
  target: z.optional(text),
  port: number,
  details: z.optional(text),
})

/** With modifiers that only a later version knows, too. */
const binding = z.looseObject({ key: text, modifiers: z.array(text), code: text })

/**
 * The cast lets bindings through whose modifiers are any text, so code that reads them can meet
 * names that the ShortcutBinding type doesn't list.
 */
const keyboard = storedRecord<KeyboardSettings>({
  scrollShortcuts: flag,
  showScrollButtons: flag,
  shortcuts: z.optional(z.record(text, binding as unknown as z.ZodMiniType<ShortcutBinding>)),
})

/** The settings that are never missing. */
type Always<Value> = { [Name in keyof Value as undefined extends Value[Name] ? never : Name]: Value[Name] }

/**
 * The order matters: fields named after the spread win over derived ones. Lists such as
 * ignoredPorts must be named, because shapeLike would make an object shape of an array, and that
 * refuses arrays. Optional settings are named without a fallback, so they stay absent when nothing
 * is stored.
 */
export const SETTINGS = storedRecord<AppSettings>({
  ...fieldsLike<Always<AppSettings>>(DEFAULT_SETTINGS),
  ignoredPorts: fallback(z.array(z.number()), []),
  ignoredProcesses: fallback(z.array(text), []),
  portActionLogs: fallback(z.array(portAction), []),
  customEditorPath: z.optional(text),
  showHomeWorkspace: flag,
  homeWorkspacePath: z.optional(text),
  worktreePath: z.optional(text),
  showSessionStatus: flag,
  portMonitorEnabled: flag,
  statusCommand: z.optional(text),
  statusActionCommand: z.optional(text),
  updateFeed: z.optional(text),
  showWorktrees: flag,
  showPlayground: flag,
  showSessionTree: flag,
  showSessionCount: flag,
  showSessionTabs: flag,
  previewSessionTabs: flag,
  showSourceControl: flag,
  showAiBadge: flag,
  hiddenHeaderButtons: texts,
  hasCompletedOnboarding: flag,
  markUnseenDone: flag,
  statusSummary: flag,
  summarizeCollapsedBranches: flag,
  terminalFontFamily: z.optional(text),
  terminalFileLinks: flag,
  terminalLinkSchemes: texts,
  terminalPreview: z.optional(z.looseObject({ enabled: flag, lineCount: z.optional(z.number()) })),
  feedbackEmail: z.optional(text),
  github: z.optional(
    z.looseObject({ username: z.optional(text), email: z.optional(text), isAuthenticated: flag }),
  ),
  controlApi: z.optional(
    storedRecord<Partial<ControlApiSettings>>({
      enabled: flag,
      port: number,
      aiFolderName: z.optional(text),
    }),
  ),
  phone: z.optional(
    storedRecord<Partial<PhoneSettings>>({
      enabled: flag,
      port: number,
      pushContact: z.optional(text),
      dockLinkHosts: texts,
    }),
  ),
  loopDetection: z.optional(loopDetection),
  chat: z.optional(chat),
  keyboard: z.optional(keyboard),
  notifications: z.optional(z.looseObject({ enabled: flag })),
})

/** The fields of an object of defaults, each of which stands in where its field is missing or wrong. */
function fieldsLike<Defaults extends object>(defaults: Defaults): Shapes<Defaults> {
  // Defaults apply at each depth. With { a: { b: 5 } }, a missing a becomes { b: 5 }, and a stored
  // { a: {} } gets b: 5 as well. The cast is needed because Object.fromEntries loses the names of
  // the fields.
  return Object.fromEntries(
    Object.entries(defaults).map(([name, value]) => [name, fallback(shapeLike(value), value)]),
  ) as unknown as Shapes<Defaults>
}

/**
 * Takes the type of a default, not its value: a default of 14 admits other numbers, too. Settings
 * limited to certain values need a shape of their own.
 */
function shapeLike(value: unknown): z.ZodMiniType {
  // A default of null would also get here, and Object.entries would then throw while the module
  // loads.
  if (typeof value === 'object') return z.looseObject(fieldsLike(value!))
  // Other types, undefined among them, find no entry and give no shape, which the cast hides from
  // the type checker. Defaults must be made of these three and plain objects.
  return { string: text, number: z.number(), boolean: z.boolean() }[typeof value as 'string']
}
