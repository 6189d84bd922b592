/*
 * Builds the parts that tie terminal sessions to agents' conversations, and connects them to the
 * terminals, hooks and window requests. The agent services come first and reach terminals and
 * loops only through functions. Session syncs are then fed by typing, titles and hook events, and
 * linking by hand builds on those syncs. Restores are marked after the stored links have been
 * checked, as the marking must follow the news of lost conversations.
 */
import { templateOpensInChat } from '../../shared/commands/agent-command'
import { startsAgent } from '../../shared/commands/starts-agent'
import { type AgentServices, createAgentServices } from '../agent-links/agent-services'
import type { AgentConversations } from '../agent-links/conversations/agent-conversations'
import { createAgentConversations } from '../agent-links/conversations/create-agent-conversations'
import { registerConversationRequests } from '../agent-links/conversations/requests'
import { registerAgentRequests } from '../agent-links/requests'
import { StoredLinkCheck } from '../agent-links/stored-link-check'
import { createSessionSyncs, type SessionSyncs } from '../agent-links/syncs/session-syncs'
import { claudeConfigDir, hasNoClaudeConversations } from '../agent-programs/claude/files'
import { codexHome } from '../agent-programs/codex/rollouts'
import { AgentCliChecker } from '../agent-programs/installed/agent-cli-checker'
import { checkAgentClis, parseAgentCliFake } from '../agent-programs/installed/agent-cli-probe'
import { AGENT_PROGRAMS } from '../agent-programs/programs'
import { loginShell } from '../login-shell/login-shell'
import { FirstCommands } from '../new-sessions/first-commands'
import type { StartCommandReader } from '../records/add-session'
import type { Services } from './services'
import type { Terminals } from './terminals'

interface AgentNeeds extends Pick<Services, 'app' | 'store' | 'messages'> {
  /**
   * Called only from inside callbacks, so the agent services can be composed before the terminals
   * and loops exist. Calling either one during composition would break that order.
   */
  terminals(): Terminals
  loops(): Services['loops']
  connect: AgentConversations['connect']
}

/** What ties sessions to their agents' conversations. */
export function composeAgents({
  app,
  store,
  messages,
  loops,
  terminals,
  connect,
}: AgentNeeds): AgentServices {
  const agents = createAgentServices({
    store,
    broadcast: messages.broadcast,
    // A function, so the folder is worked out from the environment at each call and not fixed
    // here.
    codexHome: () => codexHome(process.env, app.paths.home),
    isClaudeNew: () => hasNoClaudeConversations(claudeConfigDir(process.env, app.paths.home)),
    listPtyPids: () => terminals().host.listPtyPids(),
    screens: () => terminals().mirror,
    foregroundAgent: id => terminals().host.foregroundAgent(id),
    frontProgram: id => terminals().host.frontProgram(id),
    connect,
    noteCliSession: session => loops().noteCliSession(session),
  })
  // In a test run the answer is parsed from an environment variable, so it doesn't depend on which
  // programs the machine has.
  const installed = new AgentCliChecker(async () =>
    app.isTest ? parseAgentCliFake(process.env['ORVANE_AGENT_CLI_FAKE'] ?? '') : checkAgentClis(loginShell()),
  )
  registerAgentRequests(messages, agents, installed)
  return agents
}

/** How the start commands of new sessions are read. */
export function startCommandReader({ ensureShellAliases, tracker }: AgentServices): StartCommandReader {
  return {
    aliasesLoaded: ensureShellAliases,
    // Both checks are handed the tracker's alias lookup, so a command typed as a shell alias can
    // be judged by what it stands for. `aliasesLoaded` is passed along for that reason.
    opensInChat: template => templateOpensInChat(template, tracker.resolveAlias),
    startsAgent: command => startsAgent(command, tracker.resolveAlias),
  }
}

/** Links the conversations that agents have open in the terminals. */
export function composeSessionSyncs({
  app,
  store,
  agents,
  terminals,
  hooks,
}: Pick<Services, 'app' | 'store' | 'agents' | 'terminals' | 'hooks'>): SessionSyncs {
  const syncs = createSessionSyncs({
    store,
    links: agents.links,
    captures: agents.captures,
    pending: agents.pending,
    env: process.env,
    homeFolder: app.paths.home,
    listPtyPids: () => terminals.host.listPtyPids(),
    title: id => terminals.mirror.title(id),
    messages: (id, agent) => terminals.mirror.messages(id, agent),
  })
  terminals.host.events.on('typed', (_id, data) => {
    // Only input whose last character is a carriage return counts as sent: `ls\r` does, while `ls`
    // alone or a pasted `a\rb` does not.
    if (data.endsWith('\r')) syncs.noteSent()
  })
  // A single slot, not a list of listeners: assigning it again elsewhere would cut the syncs off
  // from titles.
  terminals.mirror.onTitled = syncs.noteTitle
  hooks.bridge.on('agent-event', ({ tool, beganBy = '', startedIn, cliSessionId, cwd = null }) => {
    // One that only starts may be another's, which runs without a person.
    const isChange = tool === 'claude' && ['clear', 'resume'].includes(beganBy)
    // Both ids are needed, the session it started in and the conversation it now has. A Claude
    // event that began by `resume` with both is noted; one with any other beginning, or from
    // another agent, goes no further.
    if (isChange && startedIn && cliSessionId) syncs.noteClaudeChange(startedIn, cliSessionId, cwd)
  })
  return syncs
}

/** Links conversations by hand. */
export function composeAgentConversations({
  app,
  store,
  messages,
  agents,
  terminals,
  sessionSyncs,
}: Pick<
  Services,
  'app' | 'store' | 'messages' | 'agents' | 'terminals' | 'sessionSyncs'
>): AgentConversations {
  const conversations = createAgentConversations({
    store,
    agents,
    terminals: terminals.host,
    mirror: terminals.mirror,
    forget: id => sessionSyncs.forget(id),
    env: process.env,
    homeFolder: app.paths.home,
  })
  registerConversationRequests(messages, conversations)
  return conversations
}

/** Marks the sessions whose conversations are to be resumed, without those whose conversation is gone. */
export async function prepareRestores(services: Pick<Services, 'app' | 'store' | 'agents'>): Promise<void> {
  const { links, restores } = services.agents
  try {
    // `lost` is replaced only when the check succeeds. If it throws, the former value stays, the
    // sessions are still marked, and the error then reaches the caller.
    links.lost = await linkCheck(services).validateCliSessionIds(services.agents.ensureShellAliases)
  } finally {
    // Or what they ran would run again.
    restores.markLinkedSessions()
  }
}

/**
 * Makes a new check at each call. Where an agent keeps its data is looked up per agent, with the
 * environment of that moment.
 */
export const linkCheck = ({ app, store }: Pick<Services, 'app' | 'store'>) =>
  new StoredLinkCheck(store, agent => AGENT_PROGRAMS[agent].dataPath(process.env, app.paths.home))

/** Types what sessions begin with. */
export function composeFirstCommands({
  store,
  agents,
  terminals,
  status,
  hands,
}: Pick<Services, 'store' | 'agents' | 'terminals' | 'status' | 'hands'>): void {
  const commands = new FirstCommands({
    store,
    agents,
    terminals: terminals.host,
    mirror: terminals.mirror,
    restsSince: id => status.activities.restsSince(id),
    inFront: hands.inFront.read,
    inTypingLane: hands.typing.inTypingLane,
  })
  // Composing types nothing. The host calls this when a terminal is first viewed, and the slot
  // holds one function, so another assignment would replace it.
  terminals.host.onFirstView = commands.type
}
