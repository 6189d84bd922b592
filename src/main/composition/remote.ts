/*
 * Joins sessions that run over SSH to the terminals, the store and the windows. A terminal asks
 * `ownProgram` what to start, and `RemoteSessions` then follows the connection through the
 * terminal's output and exit. `TranscriptCopies` works on the connected sessions; a conversation
 * it finds is stored and broadcast, and a changed start goes back to `RemoteSessions`. These parts
 * refer to each other through closures, some to constants declared later, so the closures must not
 * run before `composeRemote` has built them all.
 */
import { homedir } from 'node:os'
import { join } from 'node:path'
import { findSession } from '../../shared/records/lists'
import type { RemoteTarget } from '../../shared/records/workspaces'
import { remoteHostDestination } from '../../shared/remote/host-name'
import { claudeStart } from '../agent-links/started-command'
import type { RemoteHosts } from '../control-api/organising/host-edits'
import { orvaneFolder } from '../disk/orvane-folder'
import type { RemoteSessionHosts } from '../records/add-session'
import { type RecordStore, storedSession, storedWorkspaces } from '../records/store'
import { DrawnAgents } from '../remote/agents/drawn-agents'
import { HostCommands, notConnected } from '../remote/agents/host-commands'
import { TranscriptCopies } from '../remote/agents/transcript-copies'
import { RemoteSessions, STALE_AFTER_MS } from '../remote/connection/remote-sessions'
import { type LeftRunning, listTmuxSessions, RemoteEnds } from '../remote/connection/tmux-sessions'
import { chooseClaudeAccount } from '../remote/hosts/claude-account'
import { checkRemoteHost } from '../remote/hosts/host-check'
import { heldTmuxSessions, remoteSessionsOf, resolveNewSessionHost } from '../remote/hosts/new-session-host'
import { RemoteHostStore } from '../remote/hosts/remote-host-store'
import { readRemoteTarget } from '../remote/hosts/target'
import { registerRemoteRequests } from '../remote/requests'
import { KeptConnections } from '../remote/ssh/kept-connections'
import { runOstrelInLoginShell } from '../usage/account-switcher'
import type { Services } from './services'
import type { Windows } from './windows'

const SSH = 'ssh'

/** Sessions on other machines. */
export interface Remote {
  savedHosts: RemoteHosts
  sessions: RemoteSessions
  copies: Pick<TranscriptCopies, 'fileFor'>
  agents: Pick<DrawnAgents, 'agentIn'>
  /** Its agent there is gone, or the session has no connection any more. */
  hasAgentEnded(sessionId: string): boolean
  /** What a new session needs to know of the machine that it is to run on. */
  newSessionHosts: RemoteSessionHosts
  /** The skills and commands that a session's agent has there. */
  commands: {
    read(sessionId: string): ReturnType<HostCommands['forHost']>
    cached(sessionId: string): ReturnType<HostCommands['peek']>
  }
  /** Why nothing may be typed into a session now; null for those of this machine. */
  inputRefusal(sessionId: string): string | null
  reachesHost(sessionId: string): Promise<boolean>
  /** As `RemoteSessions.runOf`. */
  runElsewhere(sessionId: string): string | null
  /** As `RemoteSessions.restartedAt`. */
  restartedAt(sessionId: string): number
  start(): void
  stop(): void
  /** The session is closed for good, and still stored. */
  forgetSession(sessionId: string): void
}

interface RemoteNeeds
  extends Pick<Services, 'app' | 'desktop' | 'store' | 'messages' | 'agents' | 'terminals'> {
  /**
   * Called only when a request comes in, so the windows needn't exist yet while this is composed.
   */
  windows(): Windows
}

export function composeRemote({
  app,
  desktop,
  store,
  messages,
  agents: { tracker },
  terminals,
  windows,
}: RemoteNeeds): Remote {
  const { home, userData } = app.paths
  const { host: terminalHost } = terminals
  // Looks the session up afresh each time, so a changed name or host is seen and a removed session
  // gives nothing.
  const stored = (id: string) => storedSession(store, id)
  const hosts = new RemoteHostStore(store, list => messages.broadcast('remoteHostsChanged', list))
  const connections = new KeptConnections(SSH)

  const sessions = new RemoteSessions({
    folder: join(orvaneFolder(process.env, home), 'remote'),
    ssh: SSH,
    terminalPid: id => terminalHost.shellPid(id),
    typedAt: id => terminalHost.typedAt(id),
    // The windows hear of each state, even for a session that is no longer stored. A login is
    // noted only when the state is `connected` and the store still has a remote target, because
    // the host's name comes from there.
    onState: (sessionId, info) => {
      messages.broadcast('remoteSessionState', { sessionId, info })
      const target = info?.state === 'connected' && stored(sessionId)?.remote
      if (target) connections.noteLogin(target.host)
    },
  })
  // Null for a session of this machine and for an unknown one. It uses `copies`, which is declared
  // further down, so it can't be called while this function is still building.
  const startOf = (id: string) => {
    const target = stored(id)?.remote
    return target ? copies.startOf(id, target) : null
  }
  // A session of this machine gives null, as it has no remote start. For the others, `prepare`
  // turns the start into what the terminal is to run.
  terminalHost.ownProgram = id => {
    const start = startOf(id)
    return start && sessions.prepare(id, start)
  }
  terminalHost.events.on('output', (id, data) => sessions.noteOutput(id, data))
  terminalHost.events.on('exited', id => sessions.noteExited(id))

  const connected = () => {
    // Spares the walk through all stored workspaces while nothing is connected.
    if (!sessions.isAnyConnected) return []
    // `busyAt` below is the later of the last output and the last typing: printed at 5000 and
    // typed at 7000 gives 7000.
    return remoteSessionsOf(storedWorkspaces(store))
      .filter(({ sessionId }) => sessions.state(sessionId) === 'connected')
      .map(({ sessionId, target }) => ({
        sessionId,
        target,
        hostPid: sessions.hostPid(sessionId),
        busyAt: Math.max(sessions.printedAt(sessionId), terminalHost.typedAt(sessionId)),
      }))
  }
  const copies = new TranscriptCopies({
    folder: join(userData, 'remote-transcripts'),
    connections,
    sessions: connected,
    // Only news is broadcast. If the same conversation with the same command is already stored,
    // `storeConversation` gives null and the windows hear nothing.
    onConversation: (sessionId, found, startedAt) => {
      const news = storeConversation(store, sessionId, found, tracker.enteredBefore(sessionId, startedAt))
      if (news) messages.broadcast('remoteConversation', { ...news, sessionId })
    },
    // The start is worked out anew and handed to the session. One that was removed in the meantime
    // has no start and is skipped.
    onStartChanged: sessionId => {
      const start = startOf(sessionId)
      if (start) sessions.changeStart(sessionId, start)
    },
    onAnswer: (...answer) => sessions.noteAnswer(...answer),
  })
  const agents = new DrawnAgents(terminals.mirror, id => sessions.inputRefusal(id) !== null)
  const commands = new HostCommands(connections, home)
  const ends = new RemoteEnds(SSH, left => void desktop.dialogs.messageBox(leftRunningNotice(left)))

  // The tmux sessions that stored sessions already hold on this host are gathered at each call, so
  // one that was added a moment ago counts too.
  const listTmux = (host: string) =>
    listTmuxSessions(SSH, host, heldTmuxSessions(storedWorkspaces(store), host))
  registerRemoteRequests(messages, {
    hosts,
    sessions,
    ssh: SSH,
    sshConfigPath: join(homedir(), '.ssh', 'config'),
    home,
    listTmuxSessions: listTmux,
    startOf,
    isMainWindow: caller => windows().application.isMainPage(caller),
  })

  // Set at suspend and cleared at resume, so each sleep is measured once. A resume without a
  // suspend before it counts as 0 ms.
  let sleptSince: number | null = null
  desktop.power.on('suspend', at => {
    sleptSince = at
  })
  desktop.power.on('resume', () => {
    const sleptMs = sleptSince === null ? 0 : Date.now() - sleptSince
    sleptSince = null
    // Comes before `woke`, so that `connected()` still lists the sessions by the states they had
    // before `woke` can change them. After a shorter sleep the kept connections stay.
    if (sleptMs >= STALE_AFTER_MS) connections.drop(connected().map(({ target }) => target.host))
    sessions.woke(sleptMs)
  })
  desktop.power.on('unlock-screen', () => void sessions.retryAll('wake'))

  return {
    savedHosts: {
      list: () => hosts.list(),
      find: reference => hosts.find(reference),
      destination: remoteHostDestination,
      add: (...host) => hosts.add(...host),
      update: (...change) => hosts.update(...change),
      remove: id => hosts.remove(id),
      check: destination => checkRemoteHost(destination, { ssh: SSH, home }),
    },
    sessions,
    copies,
    agents,
    // An exited terminal counts only if the session is stored as remote; `copies` can also report
    // the end while the terminal still runs.
    hasAgentEnded: id =>
      copies.hasAgentEnded(id) || (terminals.mirror.hasExited(id) && stored(id)?.remote !== undefined),
    newSessionHosts: {
      resolve: request => resolveNewSessionHost(hosts, request),
      normalizeTarget: readRemoteTarget,
      tmuxHeld: host => heldTmuxSessions(storedWorkspaces(store), host),
      claudeAccountFor: choice =>
        chooseClaudeAccount(choice, runOstrelInLoginShell(undefined, undefined, 'status')),
    },
    commands: {
      // A session without a remote host has an empty list. One whose connection is down gets the
      // `notConnected` answer for its host, and only a connected one leads to a question to the
      // host.
      read: async id => {
        const host = stored(id)?.remote?.host
        if (host === undefined) return { commands: [] }
        return sessions.state(id) === 'connected' ? commands.forHost(host) : notConnected(host)
      },
      cached: id => commands.peek(stored(id)?.remote?.host ?? ''),
    },
    // Either a live state or a stored target marks a session as remote, so a refusal is still
    // given when just one of them is there. With neither, typing is never refused here.
    inputRefusal: id => (sessions.state(id) || stored(id)?.remote ? sessions.inputRefusal(id) : null),
    reachesHost: id => sessions.reachesHost(id),
    runElsewhere: id => sessions.runOf(id),
    restartedAt: id => sessions.restartedAt(id),
    start: () => copies.start(remoteSessionsOf(storedWorkspaces(store))),
    stop: () => {
      copies.stop()
    },
    forgetSession: id => {
      // The name and the host come from the store, so this must be called before the session is
      // taken out of it. Afterwards it returns at once, and nothing is ended or forgotten.
      const session = stored(id)
      if (!session?.remote) return
      // Without tmux, it ends with its connection.
      if (sessions.hostPid(id) === null) ends.end(id, session.name, session.remote, sessions.hasRun(id))
      // Stays behind the line above, which still asks `sessions` for the host's process and
      // whether the session has run.
      sessions.forget(id)
      copies.forget(id)
      agents.forget(id)
    },
  }
}

/** `entered` started its agent, as in `claudeStart`. Answers what is stored now, and in which workspace, if this is news. */
function storeConversation(
  store: RecordStore,
  sessionId: string,
  found: NonNullable<RemoteTarget['conversation']>,
  entered: string | null,
) {
  const workspaces = storedWorkspaces(store)
  const entry = findSession(workspaces, sessionId)
  const remote = entry?.session.remote
  if (!remote) return null
  const { command: first = '', conversation: before } = remote
  // The command stored with the last conversation goes before the one that the session began with,
  // so an earlier change isn't lost when nothing new was entered.
  const command = claudeStart(entered, before?.command ?? first)
  // The command is kept only where it differs from the session's own. With `claude` stored, a
  // result of `claude --verbose` is written into the conversation, while a result of `claude`
  // leaves the field out.
  const conversation = { ...found, ...(command !== first && { command }) }
  // The id and the command alone decide what is news; a difference in another field of `found`
  // causes neither a write nor a broadcast.
  if (before?.id === conversation.id && before.command === conversation.command) return null
  // `remote` belongs to an entry of `workspaces`, so this changes the list that the next line
  // saves.
  remote.conversation = conversation
  store.set('workspaces', workspaces)
  return { workspaceId: entry.workspace.id, conversation }
}

/**
 * Whether there is a `command` picks the text: with one, the host refused the login; without one,
 * it couldn't be reached. One name gives “a” still runs, two give “a”, “b” still run, and `them`
 * follows the same count.
 */
function leftRunningNotice({ host, names, command }: LeftRunning) {
  const sessions = names.map(name => `“${name}”`).join(', ')
  const them = names.length === 1 ? 'it' : 'them'
  return {
    type: 'warning' as const,
    message: `${sessions} still ${names.length === 1 ? 'runs' : 'run'} on ${host}`,
    detail: command
      ? `${host} refused the login: Orvane can’t answer when it asks for a password or a second factor. To end ${them}, run this in a terminal:\n\n${command}`
      : `${host} could not be reached, so nothing was ended there. Attach ${them} with New Session › Session once the host answers, and end ${them} then.`,
  }
}
