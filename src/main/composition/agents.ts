import { type AgentServices, createAgentServices } from '../agent-links/agent-services'
import type { AgentConversations } from '../agent-links/conversations/agent-conversations'
import { createAgentConversations } from '../agent-links/conversations/create-agent-conversations'
import { registerConversationRequests } from '../agent-links/conversations/requests'
import { registerAgentRequests } from '../agent-links/requests'
import { validateCliSessionIds } from '../agent-links/stored-link-check'
import { createSessionSyncs, type SessionSyncs } from '../agent-links/syncs/session-syncs'
import { agyDataDir } from '../agent-programs/agy/files'
import { claudeConfigDir } from '../agent-programs/claude/files'
import { codexHome } from '../agent-programs/codex/rollouts'
import { AgentCliChecker } from '../agent-programs/installed/agent-cli-checker'
import { checkAgentClis, parseAgentCliFake } from '../agent-programs/installed/agent-cli-probe'
import { loginShell } from '../login-shell/login-shell'
import type { Services } from './services'

/** What ties sessions to their agents' conversations. */
export function composeAgents(services: Services): AgentServices {
  const { app, store, messages } = services
  const agents = createAgentServices({
    store,
    broadcast: messages.broadcast,
    codexHome: codexHome(process.env, app.paths.home),
    listPtyPids: () => services.terminals.host.listPtyPids(),
    screens: () => services.terminals.mirror,
    foregroundAgent: id => services.terminals.host.foregroundAgent(id),
    connect: (...link) => services.agentConversations.connect(...link),
    noteCliSession: session => services.schedule.loops.noteCliSession(session),
  })
  registerAgentRequests(messages, agents)

  const installed = new AgentCliChecker(async () =>
    app.isTest ? parseAgentCliFake(process.env['ORVANE_AGENT_CLI_FAKE'] ?? '') : checkAgentClis(loginShell()),
  )
  messages.handle('agentCliStatus', () => installed.get())
  return agents
}

/** Links the conversations that agents have open in the terminals. */
export function composeSessionSyncs({ app, store, agents, terminals }: Services): SessionSyncs {
  return createSessionSyncs({
    store,
    links: agents.links,
    captures: agents.captures,
    env: process.env,
    homeFolder: app.paths.home,
    listPtyPids: () => terminals.host.listPtyPids(),
    title: id => terminals.mirror.title(id),
  })
}

/** Links conversations by hand. */
export function composeAgentConversations(services: Services): AgentConversations {
  const { app, store, messages, agents, terminals, sessionSyncs } = services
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
export function prepareRestores({ app, store, agents }: Services): void {
  validateCliSessionIds(store, {
    claudeConfigDir: claudeConfigDir(process.env, app.paths.home),
    codexHome: codexHome(process.env, app.paths.home),
    agyDataDir: agyDataDir(process.env, app.paths.home),
  })
  agents.restores.markLinkedSessions()
}
