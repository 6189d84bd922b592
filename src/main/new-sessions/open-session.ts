/*
 * Opens a session for a caller that is not at the window: checks the request, stores the session
 * with whatever workspace and folder it needs, waits for its terminal, and types a first prompt.
 * openSession runs these steps in order. Up to the storing, a problem is thrown as a Refusal and
 * no session is left behind; from the wait for the terminal on, trouble with starting or typing
 * becomes a note in the result, because the session exists by then. Between the last wait and the
 * store change in add nothing is awaited, which keeps simultaneous openings from registering one
 * folder twice.
 */
import { randomUUID } from 'node:crypto'
import type { Broadcast } from '../../bridge/types'
import { applySessionLabels, type SessionLabelChange } from '../../shared/records/labels'
import { newSessionFolder } from '../../shared/records/lists'
import type { RemoteTarget, SidebarFolder, TerminalSession, Workspace } from '../../shared/records/workspaces'
import { KnownFolders } from '../disk/known-folders'
import type { SessionFolders } from '../organisation/session-folders'
import type { SessionRelations } from '../organisation/session-relations'
import type { RemoteSessionHosts, StartCommandReader } from '../records/add-session'
import type { SessionRecords } from '../records/session-records'
import { getFolders } from '../records/sidebar-folders'
import type { RecordStore } from '../records/store'
import { Refusal } from '../refusal'
import { CLAUDE_ACCOUNT_NOTES } from '../remote/hosts/claude-account'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import type { NoteApiInput } from '../typing/input-log/api-input-log'
import { PTY_START_TIMEOUT_MS, type TerminalStarts } from '../typing/terminal-starts'
import { checkText, type Typing } from '../typing/typing'
import { openableFolder, workspaceIn } from './folder-workspace'
import { resolveFolder, resolveSessionFolder } from './folders'
import { cutName } from './names'
import { resolveCommand, type SessionStart } from './start-command'

/**
 * Either workspaceId or path is needed; with both, workspaceId decides and path is not looked at.
 * template and command exclude each other, and remoteCwd needs host.
 */
export interface OpenSessionInput {
  workspaceId?: string | undefined
  /** A folder; it becomes a workspace if it is none yet. */
  path?: string | undefined
  /** The id or name of a stored template, in place of a command. */
  template?: string | undefined
  /**
   * Blank text counts as no command, which leaves a plain shell.
   */
  command?: string | undefined
  /**
   * Cut to one line. If nothing visible is left, the template's name is used, and after that AI
   * Terminal.
   */
  name?: string | undefined
  /** Typed and sent once the program has started. */
  prompt?: string | undefined
  /** The main window shows the new session. */
  focus?: boolean | undefined
  /** The sidebar folder of a new workspace; empty for the top level. */
  folder?: string | undefined
  /**
   * Unlike folder, this applies in a workspace that was already registered too.
   */
  sessionFolder?: string | undefined
  /** A new workspace goes away with its last session. */
  ephemeral?: boolean | undefined
  labels?: SessionLabelChange
  /** A background session, which lists leave out. */
  hidden?: boolean | undefined
  /** Another machine, and the folder there. */
  host?: string | undefined
  /**
   * Without it the host's default folder is used.
   */
  remoteCwd?: string | undefined
  /**
   * Stored with the session, and with a workspace that this opening registers, as the one behind
   * it.
   */
  client: string
  /**
   * The session that asks. An id that the records don't know is dropped without a refusal.
   */
  caller?: string | undefined
  /** The caller waits no longer than this for what the session was started with. */
  startWithinMs?: number
  /** Fires when the caller has gone. */
  signal?: AbortSignal
  /** Told as soon as the session is there. */
  onOpened?: (sessionId: string) => void
}

/**
 * Returned even when the terminal did not start or the prompt was not typed, so callers have to
 * look at the flags and the note.
 */
export interface OpenedSession {
  sessionId: string
  workspaceId: string
  createdWorkspace: boolean
  /**
   * Is about the sidebar folder of the workspace, not about sessionFolder.
   */
  createdFolder: boolean
  terminalStarted: boolean
  /**
   * Also false when there was no prompt to send.
   */
  promptSent: boolean
  /** What is left for the caller to do. */
  note?: string
}

interface SessionOpenerDependencies {
  store: RecordStore
  broadcast: Broadcast
  records: SessionRecords
  starts: TerminalStarts
  typing: Pick<Typing, 'type'>
  mirror: Pick<TerminalMirror, 'attach'>
  relations: Pick<SessionRelations, 'recordOpened'>
  sessionFolders: Pick<SessionFolders, 'list' | 'resolve' | 'createOrGet'>
  startCommands: StartCommandReader
  /** Missing as long as sessions run on this machine only. */
  newSessionHosts?: RemoteSessionHosts | undefined
  noteApiInput: NoteApiInput
}

/**
 * What add hands back to openSession, which appends its own remarks to notes.
 */
interface Opened {
  session: TerminalSession
  workspaceId: string
  createdWorkspace: boolean
  createdFolder: boolean
  notes: string[]
}

/** Opens sessions for agents, scripts and scheduled prompts. The main window starts their terminals. */
export class SessionOpener {
  constructor(private readonly deps: SessionOpenerDependencies) {}

  /**
   * An arrow function held in a field, so it can be passed around on its own and keeps its
   * instance.
   */
  readonly openSession = async (input: OpenSessionInput): Promise<OpenedSession> => {
    const { records, relations, starts } = this.deps
    // Taken first, so that the time spent on looking up folders, hosts and the terminal counts
    // against startWithinMs.
    const askedAt = Date.now()
    const start = this.check(input)
    const { session, workspaceId, notes, ...created } = await this.add(input, start)
    const caller = input.caller && records.hasSession(input.caller) ? input.caller : undefined
    if (caller) relations.recordOpened(caller, session.id)
    // Told before the wait for the terminal, so the caller knows the id even if that wait runs
    // out.
    input.onOpened?.(session.id)

    const terminalStarted = await starts.waitForPty(session.id, PTY_START_TIMEOUT_MS)
    let promptSent = false
    if (!terminalStarted) {
      notes.push('The session was added but Orvane did not start its terminal yet. Is the main window open?')
    } else if (input.prompt?.trim()) {
      // What is left of the caller's time goes along: of 30000 ms asked for, 4000 already spent
      // leave 26000. The checked caller comes after the input and so replaces an unknown one.
      const sent = await this.sendPrompt(session.id, input.prompt, start, {
        ...input,
        caller,
        ...(input.startWithinMs && { startWithinMs: input.startWithinMs - (Date.now() - askedAt) }),
      })
      promptSent = sent.promptSent
      // A note can come with a prompt that was sent, when part of it was lost.
      if (sent.note) notes.push(sent.note)
    }
    // created holds the two created flags. note is left out altogether when there is nothing to
    // say.
    return {
      sessionId: session.id,
      workspaceId,
      ...created,
      terminalStarted,
      promptSent,
      ...(notes.length > 0 && { note: notes.join(' ') }),
    }
  }

  /** Refuses what makes no sense before anything is looked for or stored. */
  private check(input: OpenSessionInput): SessionStart {
    // A prompt of blanks alone is treated as none, here and in openSession.
    if (input.prompt?.trim()) checkText('prompt', input.prompt)
    const start = resolveCommand(this.deps.store.get('customTemplates') ?? [], input)
    // A remote folder without a host would otherwise go unnoticed, since add looks at remoteCwd
    // only when host is given.
    if (input.host === undefined && input.remoteCwd !== undefined) {
      throw new Refusal('bad_remote', 'remoteCwd needs host.')
    }
    return start
  }

  /** Where a session runs on another machine. */
  private async remoteTarget(
    host: string,
    remoteCwd: string | undefined,
    command: string | undefined,
  ): Promise<RemoteTarget> {
    const { newSessionHosts } = this.deps
    if (!newSessionHosts) throw new Refusal('unavailable', 'Remote hosts are unavailable.')
    // Two failures are told apart: a host that is turned off can be turned on by the person, while
    // any other has to be edited.
    const resolved = newSessionHosts.resolve({ host })
    if (!resolved.ok) {
      const isOff = resolved.error === 'host_disabled'
      const message = isOff
        ? `${host} is turned off in Settings › Remote hosts. Turn it on there to open sessions on it.`
        : `${host} is in Settings › Remote hosts, but its target is not an ssh destination. Edit the host there.`
      throw new Refusal(isOff ? 'host_disabled' : 'bad_remote', message)
    }
    const target = newSessionHosts.normalizeTarget({
      host: resolved.host,
      hostId: resolved.hostId,
      cwd: remoteCwd ?? resolved.defaultCwd,
      command,
    })
    if (!target) {
      const message =
        'host must be a host from Settings › Remote hosts (id or name) or an ssh destination (letters, digits, . _ - @, not starting with -), and remoteCwd one line.'
      throw new Refusal('bad_remote', message)
    }
    // Asked for last, once the target is known to be valid. A note in the account later tells the
    // caller that the session has none.
    const claudeAccount = await newSessionHosts.claudeAccountFor(resolved.claudeAccount)
    return claudeAccount ? { ...target, claudeAccount } : target
  }

  /** Stores the session, and what has to be made for it, and tells the windows. */
  private async add(input: OpenSessionInput, { template, command }: SessionStart): Promise<Opened> {
    const { store, broadcast, records, mirror, sessionFolders, startCommands } = this.deps
    // Refuses an unknown id before any wait. The workspace is looked up again below, because the
    // records may change in the meantime.
    if (input.workspaceId !== undefined) records.requireWorkspace(input.workspaceId)
    else if (input.path === undefined) throw badRequest('Pass path (a folder) or workspaceId.')
    // From here on null means that a workspace was named and there is no folder to compare.
    const folder = input.workspaceId === undefined ? await openableFolder(input.path!) : null
    const remote =
      input.host === undefined ? undefined : await this.remoteTarget(input.host, input.remoteCwd, command)
    // opensInChat is asked further down, where nothing may be awaited any more, so the aliases
    // have to be there by then.
    if (template) await startCommands.aliasesLoaded()
    const known = new KnownFolders()
    // Read afresh at each call, as workspaces may come and go while the paths are being learned.
    const paths = () => (folder === null ? [] : [folder, ...records.workspaces().map(({ path }) => path)])
    // Another opening can add a workspace during learn, so this repeats until every current path
    // is known. Leaving after one round could miss a folder registered just then.
    while (!known.knows(paths())) await known.learn(paths())

    // No wait from here on: another opening could register the same folder.
    const workspaces = records.workspaces()
    const existing =
      folder === null
        ? records.requireWorkspace(input.workspaceId!, workspaces)
        : workspaces.find(({ path }) => known.areSame(path, folder))
    // folder can't be null here: without one, requireWorkspace has either found the workspace or
    // thrown.
    const workspace = existing ?? workspaceIn(folder!)
    // Fills in the new workspace while nothing is stored yet; a sidebar folder that it made is
    // stored along with the workspace below.
    const sidebarFolder = existing ? null : this.register(workspace, input)
    const account = remote?.claudeAccount
    // An empty folder counts as asked for, since it means the top level; ephemeral counts only
    // when true.
    const isIgnored = existing && (input.folder !== undefined || input.ephemeral)
    // Resolved before the session is pushed, so a refusal, as for a name that two folders share,
    // leaves the workspaces untouched.
    const sessionFolder = resolveSessionFolder(sessionFolders, input.sessionFolder)

    // Spreading undefined or false adds nothing, so absent choices leave no key in the record. For
    // a remote session the command is already in its target, hence no initialCommand, and it is
    // never marked to open in chat.
    const session: TerminalSession = {
      id: randomUUID(),
      name: cutName(input.name ?? '') || cutName(template?.name ?? '') || 'AI Terminal',
      cwd: newSessionFolder(workspace),
      type: 'regular',
      ...(remote ? { remote } : command && { initialCommand: command }),
      ...(template && { templateId: template.id }),
      ...(template && !remote && startCommands.opensInChat(template) && { openInChat: true }),
      aiControl: { client: input.client, since: Date.now() },
      ...(sessionFolder && { sessionFolderId: sessionFolder.folder.id }),
      ...(input.hidden && { hidden: true }),
    }
    applySessionLabels(session, input.labels ?? {})
    // Changes the workspace in place, so the list that holds an existing one can be stored as it
    // is.
    workspace.sessions.push(session)
    // One change for both lists, so that no stored workspace points to a sidebar folder that is
    // missing.
    store.change({
      ...(sidebarFolder?.created && { folders: [...getFolders(store), sidebarFolder.folder] }),
      workspaces: existing ? workspaces : [...workspaces, workspace],
    })
    // Before there is a terminal, so that nothing it prints is missed.
    mirror.attach(session.id)
    if (sessionFolder?.created) broadcast('sessionFolders', sessionFolders.list())
    // The workspace and the sidebar folder go along only when they are new to the windows.
    records.tell({
      type: 'opened',
      workspaceId: workspace.id,
      sessionId: session.id,
      session,
      ...(!existing && { workspace }),
      ...(sidebarFolder?.created && { folder: sidebarFolder.folder }),
      focus: input.focus === true,
    })
    return {
      session,
      workspaceId: workspace.id,
      createdWorkspace: !existing,
      createdFolder: sidebarFolder?.created ?? false,
      notes: [
        ...(isIgnored ? ['The folder was already registered, so folder and ephemeral were ignored.'] : []),
        ...(account?.note
          ? [`Started without a Claude account: ${CLAUDE_ACCOUNT_NOTES[account.note]}.`]
          : []),
      ],
    }
  }

  /** Notes on a new workspace who registered it, and puts it into its sidebar folder. */
  private register(
    workspace: Workspace,
    { client, ephemeral, folder }: OpenSessionInput,
  ): { folder: SidebarFolder; created: boolean } | null {
    // ephemeral is written only when true.
    workspace.aiRegistration = { client, since: Date.now(), ...(ephemeral && { ephemeral: true }) }
    // Null when the workspace belongs at the top level, and then it gets no folderId.
    const found = resolveFolder(this.deps.store, folder)
    if (found) workspace.folderId = found.folder.id
    return found
  }

  /** The note says why it wasn't sent, or what of it was lost. */
  private async sendPrompt(
    sessionId: string,
    prompt: string,
    { command }: SessionStart,
    { host, caller, client, signal, startWithinMs }: OpenSessionInput,
  ): Promise<{ promptSent: boolean; note?: string | undefined }> {
    const { starts, typing, startCommands, noteApiInput } = this.deps
    // Without a command it is a plain shell, and the prompt is typed as shell input.
    const forAgent = startCommands.startsAgent(command ?? '')
    // Typing before this says ready could answer a question of the shell's start file, or land in
    // a shell while the agent is still loading.
    const start = await starts.waitForStartup(sessionId, {
      command,
      startsAgent: forAgent,
      isRemote: host !== undefined,
      timeoutMs: startWithinMs,
    })
    if (start !== 'ready') return { promptSent: false, note: NOT_STARTED[start] }
    let note: string | undefined
    // Keeps the latest loss if there are several.
    const onLoss = (loss: string) => {
      note = loss
    }
    // Taken before typing, so the log has the time when the prompt began and not when it was
    // through.
    const at = Date.now()
    // A refusal from typing must not reach the caller as a failed opening, because the session is
    // already stored, so it is turned into a note.
    try {
      // False means that the text was typed but not taken. It then counts as unsent and is not
      // logged.
      const isSent = await typing.type(sessionId, { text: prompt }, { forAgent, signal, onLoss })
      if (!isSent) return { promptSent: false, note: STUCK }
    } catch (error) {
      return { promptSent: false, note: whyUnsent(error) }
    }
    noteApiInput(sessionId, prompt, { caller, client }, at)
    return { promptSent: true, note }
  }
}

/**
 * Has one entry for each outcome of waitForStartup but ready; a new outcome there needs its text
 * here.
 */
const NOT_STARTED = {
  taken:
    'The agent of another session is in front in this terminal, as in a tmux that terminals share, so nothing was typed there.',
  slow: 'The program did not finish starting, so the prompt was not sent. Read the screen, then send the prompt with send_input.',
  ended:
    'The program did not start, or has ended already, so the prompt was not sent. Read the screen to see why.',
}

const STUCK =
  'The prompt was typed but is still in the input box after pressing Enter three times. Read the screen and press enter with send_input keys.'

/** The session is there all the same. */
function whyUnsent(error: unknown): string {
  // Anything may have been thrown. An error without a known code falls through to the last line,
  // which passes its message on.
  const { code, message } = error as Partial<Refusal>
  if (code === 'awaiting_input') {
    return 'The program is asking a question (for example whether to trust this folder), so the prompt was not sent. Read the screen, answer it with send_input keys (e.g. ["down","enter"]), then send the prompt.'
  }
  if (code === 'input_busy') {
    return 'Somebody has begun to type in the new session, so the prompt was not sent. Read the screen, and send it with send_input once that is gone.'
  }
  return `The prompt was not sent: ${message}`
}

/**
 * Only builds the refusal; throwing it is left to the caller.
 */
function badRequest(message: string): Refusal {
  return new Refusal('bad_request', message)
}
