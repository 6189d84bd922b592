import { randomUUID } from 'node:crypto'
import { BUILTIN_AGENT_TEMPLATES } from '../../shared/records/builtin-templates'
import { newSessionFolder } from '../../shared/records/lists'
import type { Result } from '../../shared/records/results'
import type {
  CustomTemplate,
  RemoteClaudeAccount,
  RemoteTarget,
  TerminalSession,
  TmuxReference,
} from '../../shared/records/workspaces'
import type { ClaudeAccountChoice } from '../../shared/remote/hosts'
import { type RecordStore, storedWorkspaces } from './store'

interface NewSessionRequest {
  workspaceId: string
  type: string
  initialCommand?: string | null
  name?: string | null
  templateId?: string | null
  /** Asks for a session on another machine; as the window sent it. */
  remote?: unknown
}

export type ResolvedHost =
  | {
      ok: true
      host: string
      hostId?: string
      defaultCwd?: string | undefined
      claudeAccount?: ClaudeAccountChoice | undefined
    }
  | { ok: false; error: 'unknown_host' | 'host_disabled' }

/** What a new session on another machine needs to know of the saved hosts. */
export interface RemoteSessionHosts {
  resolve(request: { hostId?: unknown; host?: unknown }): ResolvedHost
  /** Null for a target that is not valid. */
  normalizeTarget(target: unknown): RemoteTarget | null
  /** The tmux sessions of a host that stored sessions show. */
  tmuxHeld(host: string): TmuxReference[]
  /** The account for a new session by the host's account choice. */
  claudeAccountFor(choice: ClaudeAccountChoice | undefined): Promise<RemoteClaudeAccount | undefined>
}

/** How start commands are read, through the aliases of the person's shell. */
export interface StartCommandReader {
  aliasesLoaded(): Promise<void>
  opensInChat(template: CustomTemplate): boolean
  /** Sooner or later, also by way of other programs. */
  startsAgent(command: string): boolean
}

/** Null when there is no such workspace, and for worktrees, which are workspaces of their own. */
export async function addSession(
  store: RecordStore,
  hosts: RemoteSessionHosts,
  commands: StartCommandReader,
  request: NewSessionRequest,
): Promise<Result<TerminalSession> | null> {
  if (!storedWorkspaces(store).some(workspace => workspace.id === request.workspaceId)) return null
  const remote = request.remote == null ? undefined : await remoteTarget(hosts, request)
  if (typeof remote === 'string') return refusal(remote)
  if (request.type === 'worktree') return null
  await commands.aliasesLoaded()

  // No wait from here on: two requests at once could otherwise both find a tmux session free.
  if (remote && showsHeldTmux(hosts, remote)) {
    return refusal('Another session already shows that tmux session')
  }
  const workspaces = storedWorkspaces(store)
  const workspace = workspaces.find(workspace => workspace.id === request.workspaceId)
  if (!workspace) return null

  const session: TerminalSession = {
    id: randomUUID(),
    name: request.name || 'Terminal',
    cwd: newSessionFolder(workspace),
    type: 'regular',
  }
  if (remote) session.remote = remote
  else if (request.initialCommand != null) session.initialCommand = request.initialCommand
  const template = (store.get('customTemplates') ?? []).find(({ id }) => id === request.templateId)
  const known = template ?? BUILTIN_AGENT_TEMPLATES.find(({ id }) => id === request.templateId)
  if (known) session.templateId = known.id
  if (template && !remote && commands.opensInChat(template)) session.openInChat = true

  workspace.sessions.push(session)
  store.set('workspaces', workspaces)
  return { success: true, data: session }
}

/** The validated target, or the sentence that says why there is none. */
async function remoteTarget(
  hosts: RemoteSessionHosts,
  { remote, initialCommand }: NewSessionRequest,
): Promise<RemoteTarget | string> {
  const asked = Object(remote) as Record<string, unknown>
  const resolved = hosts.resolve(asked)
  if (!resolved.ok) {
    return resolved.error === 'host_disabled'
      ? 'That host is turned off in Settings › Remote hosts'
      : 'That host is not in Settings › Remote hosts'
  }
  const { host, hostId, claudeAccount } = resolved
  const target = hosts.normalizeTarget({ ...asked, host, hostId, command: initialCommand ?? undefined })
  if (!target) return 'Not a valid ssh host or remote folder'

  if (target.tmux) return target
  const account = await hosts.claudeAccountFor(claudeAccount)
  return account ? { ...target, claudeAccount: account } : target
}

function showsHeldTmux(hosts: RemoteSessionHosts, { host, tmux }: RemoteTarget): boolean {
  if (!tmux) return false
  return hosts.tmuxHeld(host).some(held => held.socket === tmux.socket && held.name === tmux.name)
}

function refusal(error: string) {
  return { success: false as const, error, errorType: 'UNKNOWN_ERROR' as const }
}
