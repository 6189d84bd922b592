/*
 * Turns a stored session into the row that a phone shows. phoneRow brings together the record, the
 * status of its agent and the lookups in the context, while helpers settle the state, the icon and
 * the labels. Whatever doesn't apply is left out of the row instead of being sent empty.
 */
import type { AgentKind } from '../../../shared/agents'
import { memoPagesOf } from '../../../shared/memo'
import type { PhoneSessionRow, PhoneSessionState } from '../../../shared/phone/sessions'
import { LABEL_NAMES, type LabelName, labelsOf, type SessionLabels } from '../../../shared/records/labels'
import type { SessionEntry } from '../../../shared/records/lists'
import type { TerminalSession } from '../../../shared/records/workspaces'
import type { RemoteConnectionState } from '../../../shared/remote/connection'
import { remoteHostLabel } from '../../../shared/remote/host-name'
import type { SessionScreenStatus } from '../../../shared/session-screen-status'

/** Every phone asks for the list again and again. */
const MAX_PHONE_LOGO_CHARS = 20_000
/**
 * Matches the whole text: only base64 characters may follow the prefix, and at least one must.
 * Other image types, such as SVG or JPEG, don't pass.
 */
const PNG_DATA_URL = /^data:image\/png;base64,[A-Za-z0-9+/=]+$/

interface RowContext {
  statuses: ReadonlyMap<string, SessionScreenStatus>
  hasTerminal(id: string): boolean
  hasExited(id: string): boolean
  remoteState?: (id: string) => RemoteConnectionState | undefined
  /** The agent whose chat the session has. */
  agentOf(id: string): AgentKind | null
  folderIds: ReadonlySet<string>
  isThread(id: string): boolean
  /** The session from whose answer this one was forked. */
  forkedFrom(id: string): string | undefined
  hasLogo(templateId: string): boolean
  maskLine(text: string): string
}

export function phoneRow({ workspace, session }: SessionEntry, context: RowContext): PhoneSessionRow {
  const threadOf = context.forkedFrom(session.id)
  const { id, name, sessionFolderId, remote, memo, memoPages } = session
  const status = context.statuses.get(id)
  // Worked out first because the question, the error and the time it was done depend on this
  // state, not on the one in the status.
  const state = phoneSessionState(context.hasTerminal(id), context.hasExited(id), status)
  const hostState = remote && context.remoteState?.(id)
  // Pages with nothing but white space don't count: a memo of one space with the pages x, empty
  // and y gives 2.
  const writtenPages = memoPagesOf(memo, memoPages).filter(page => page.trim() !== '').length
  // A status may carry a question or an error that its state doesn't call for, so each is sent
  // only in its own state, and masked. `doneAt` is compared with undefined so that 0 would count
  // as a time. A folder that no longer exists isn't named. `thread` can stand without `threadOf`,
  // as for a hidden session that wasn't forked.
  return {
    id,
    name,
    workspaceId: workspace.id,
    workspaceName: workspace.name,
    agent: context.agentOf(id),
    state,
    ...(state === 'waiting' && status?.question && { question: context.maskLine(status.question) }),
    ...(state === 'error' && status?.error && { error: context.maskLine(status.error) }),
    ...(status?.unseenSince !== undefined && state === 'done' && { doneAt: status.unseenSince }),
    ...(sessionFolderId && context.folderIds.has(sessionFolderId) && { sessionFolderId }),
    ...(remote && { host: remoteHostLabel(remote.host) }),
    ...(hostState && { hostState }),
    ...(session.isPinned && { pinned: true }),
    ...(writtenPages > 0 && { memoPages: writtenPages }),
    ...iconOf(session, context),
    ...toldLabels(session),
    ...(context.isThread(id) && { thread: true }),
    ...(threadOf !== undefined && { threadOf }),
  }
}

function phoneSessionState(
  hasTerminal: boolean,
  hasExited: boolean,
  status?: Pick<SessionScreenStatus, 'state'>,
): PhoneSessionState {
  // The terminal outweighs the status: a session that reports `done` is still `stopped` without
  // one, and `exited` once it has ended. No status at all means `idle`.
  if (!hasTerminal) return 'stopped'
  return hasExited ? 'exited' : (status?.state ?? 'idle')
}

export function phoneTemplateLogo(logo: string | undefined): boolean {
  // The length is checked first, so the pattern never runs over a very long text.
  return logo !== undefined && logo.length <= MAX_PHONE_LOGO_CHARS && PNG_DATA_URL.test(logo)
}

/** What a phone hears of each label. */
const TOLD: { readonly [Name in LabelName]: (value: SessionLabels[Name]) => Partial<PhoneSessionRow> } = {
  role: role => (role ? { icon: 'role', workRole: role } : {}),
  // Its rows have no room for them.
  tags: () => ({}),
}

function toldLabels(session: TerminalSession): Partial<PhoneSessionRow> {
  const labels = labelsOf(session)
  const tell = <Name extends LabelName>(name: Name) => TOLD[name](labels[name])
  // The results are merged in the order of LABEL_NAMES, so a later label would win if two set the
  // same field.
  return Object.assign({}, ...LABEL_NAMES.map(name => tell(name)))
}

function iconOf(
  { role, templateId, aiControl }: TerminalSession,
  { hasLogo }: RowContext,
): Pick<PhoneSessionRow, 'icon' | 'templateId'> {
  // Its own stands in this place.
  if (role) return {}
  // A logo that hasLogo refuses doesn't end the choice: the session can still get the AI icon.
  if (templateId && hasLogo(templateId)) return { icon: 'logo', templateId }
  return aiControl ? { icon: 'ai' } : {}
}
