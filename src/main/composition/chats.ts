/*
 * Connects the conversation service to the stores, terminals, remote hosts and pages around it.
 * The service pulls what it needs through callbacks that look things up when asked, so a renamed
 * or removed session needs no notice here. Changes travel the other way, from the service to
 * windows and phones. `chatSession` settles which agent a chat belongs to, and withholds a stored
 * conversation id when it would belong to a different agent or an earlier conversation.
 */
import { keepTemporary } from '../../platform/kept-temporary'
import { threadForkedAt } from '../../shared/organisation/relations'
import { sessionFolder } from '../../shared/records/lists'
import { claudeConfigDir } from '../agent-programs/claude/files'
import { wasLeft } from '../agent-programs/claude/prompt-history'
import { codexHome } from '../agent-programs/codex/rollouts'
import { AGENT_PROGRAMS } from '../agent-programs/programs'
import { ConversationService } from '../conversation/conversation-service'
import type { ChatSession } from '../conversation/dependencies'
import { attachmentsIn, chatAttachmentRoot } from '../conversation/files/attachments'
import { registerChatRequests, registerChatWatches } from '../conversation/requests'
import { dockLocation, openInDock } from '../phone/dock/open-in-dock'
import { storedEntry, storedSession } from '../records/store'
import { createChatCommandLister } from '../transcript/commands/command-lister'
import { TranscriptReader } from '../transcript/transcript-reader'
import type { Phone } from './phone'
import type { Services } from './services'

interface ChatNeeds
  extends Pick<
    Services,
    | 'app'
    | 'desktop'
    | 'store'
    | 'messages'
    | 'drafts'
    | 'agents'
    | 'terminals'
    | 'remote'
    | 'status'
    | 'organisation'
    | 'hands'
    | 'apiInputs'
  > {
  /**
   * Called only when a conversation changes, so the chats can be composed before the phone part
   * exists.
   */
  phone(): Phone
}

/** The conversations behind the chats of windows, phones and the control API. */
export function composeChats(services: ChatNeeds): ConversationService {
  const { app, desktop, store, messages, drafts, agents, terminals, status, organisation, hands, apiInputs } =
    services
  const { remote } = services
  const { home, userData } = app.paths
  const { env } = process
  const folders = {
    claudeConfigDir: () => claudeConfigDir(env, home),
    codexHome: () => codexHome(env, home),
  }
  const nameOf = (id: string) => storedSession(store, id)?.name
  const attachmentRoot = () => chatAttachmentRoot(userData)
  // The drafts are turned into one text, in which attachments under the root are looked for
  // wherever a draft mentions them. As a function, it sees the drafts of the moment it is called,
  // not those at start.
  keepTemporary(() => attachmentsIn(attachmentRoot(), JSON.stringify(drafts.all())))
  const chats = new ConversationService({
    session: id => chatSession(services, id),
    reader: new TranscriptReader({
      data: agent => AGENT_PROGRAMS[agent].dataPath(env, home),
      pinnedFile: remote.copies.fileFor,
    }),
    listCommands: createChatCommandLister({ ...folders, home }),
    remoteCommands: remote.commands,
    home,
    mirror: terminals.mirror,
    terminals: terminals.host,
    typing: hands.typing,
    inFront: hands.inFront.read,
    readerOnceStarted: hands.starts.readerOnceStarted,
    ownState: id => status.activities.ownState(id),
    restsSince: id => status.activities.restsSince(id),
    isShellInFront: id => status.activities.isShellInFront(id),
    inputRefusal: remote.inputRefusal,
    reachesHost: remote.reachesHost,
    hasAgentEnded: remote.hasAgentEnded,
    isConversationLeft: id => {
      // A session that is no longer stored gives two undefined values, and the answer is then
      // false.
      const { cliToolName, cliSessionId } = storedSession(store, id) ?? {}
      // Versions that tell what they do also tell which conversation they show.
      const isSilent = status.agentIn(id) === 'claude' && status.activities.ownState(id) === null
      const isClaudes = cliToolName === 'claude' && cliSessionId !== undefined
      // `wasLeft` comes last, so it is asked only for a silent Claude whose stored conversation is
      // Claude's as well.
      return isSilent && isClaudes && wasLeft(folders.claudeConfigDir(), cliSessionId)
    },
    resolveAlias: agents.tracker.resolveAlias,
    openFork: hands.forks.openFork,
    markApiTurns: (id, turns) => apiInputs.mark(id, turns, nameOf),
    threadForkedAt: id => threadForkedAt(organisation.relations.list(), id),
    // Windows and phones get the same revision number for the same change.
    onChange: (sessionId, revision) => {
      messages.broadcast('conversationChanged', { sessionId, revision })
      services.phone().conversations.emit(sessionId, revision)
    },
    onAnswered: status.noteAnswered,
    attachmentRoot,
    keeper: drafts,
  })
  const watches = registerChatWatches(messages, chats)
  // A page that is gone can't end its own watches, so they are dropped for it here.
  messages.pages.on('gone', pageId => watches.forgetPage(pageId))
  const dock = dockLocation(env, app.system, home)
  registerChatRequests(messages, {
    chats,
    openers: desktop.openers,
    attachmentRoot,
    drafts,
    pages: messages.pages,
    aliasesLoaded: agents.ensureShellAliases,
    openInDock: (path, sessionId) => openInDock(dock, path, sessionId),
  })
  return chats
}

/** What is known of the agent whose chat a session has. */
export function chatSession(
  { store, agents, status, remote: onHosts }: Pick<ChatNeeds, 'store' | 'agents' | 'status' | 'remote'>,
  id: string,
): ChatSession | null {
  const found = storedEntry(store, id)
  if (!found) return null
  const { name, remote, cliToolName, cliSessionId, cliCommand, cliFolder } = found.session
  if (remote) {
    const { host: remoteHost, conversation } = remote
    const drawn = onHosts.agents.agentIn(id, conversation?.agent ?? null)
    // The stored conversation belongs to another agent than the one seen on the host, so its id is
    // left out. With `claude` stored and `codex` seen, the chat is given `codex` and no
    // conversation.
    if (drawn && drawn !== conversation?.agent) return { name, remoteHost, cliToolName: drawn }
    return { name, remoteHost, cliToolName: conversation?.agent, cliSessionId: conversation?.id }
  }
  const inFront = status.agentIn(id)
  // Needs both values: with no agent in front, or none stored, the stored record is used further
  // down. With `claude` stored and `codex` in front, the result names `codex`, without id or
  // command, and takes the session's folder instead of `cliFolder`.
  if (inFront && cliToolName && inFront !== cliToolName) {
    // Another agent was started there. What is known of the last one isn't its own.
    return { name, cwd: sessionFolder(found), cliToolName: inFront }
  }
  // Before its first message, an agent may have no conversation that could be stored. What is stored then is the last one's.
  const waiting = agents.pending.agentIn(id)
  // The stored id is withheld only while the waiting agent is also the one in front. If `claude`
  // waits but nothing is in front, the id stays. The waiting agent gives the tool name only when
  // none is stored.
  return {
    name,
    lostFrom: agents.links.lost.get(id),
    cwd: cliFolder ?? sessionFolder(found),
    otherFolder: cliFolder,
    cliToolName: cliToolName ?? waiting,
    cliSessionId: waiting && waiting === inFront ? undefined : cliSessionId,
    cliCommand,
  }
}
