import { agyDataDir, claudeConfigDir, codexHome } from '../agents/agent-folders'
import { type AgentServices, createAgentServices } from '../agents/agent-services'
import { AgentCliChecker } from '../agents/installed/agent-cli-checker'
import { checkAgentClis, parseAgentCliFake } from '../agents/installed/agent-cli-probe'
import { registerAgentRequests } from '../agents/requests'
import { validateCliSessionIds } from '../agents/stored-link-check'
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
    foregroundAgent: id => services.terminals.host.foregroundAgent(id),
    connect: async () => {
      throw new Error('Conversations cannot be linked by hand yet')
    },
    noteCliSession: session => services.schedule.loops.noteCliSession(session),
  })
  registerAgentRequests(messages, agents)

  const installed = new AgentCliChecker(async () =>
    app.isTest ? parseAgentCliFake(process.env['ORVANE_AGENT_CLI_FAKE'] ?? '') : checkAgentClis(loginShell()),
  )
  messages.handle('agentCliStatus', () => installed.get())
  return agents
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
