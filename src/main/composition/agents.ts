import { codexHome } from '../agents/agent-folders'
import { type AgentServices, createAgentServices } from '../agents/agent-services'
import { registerAgentRequests } from '../agents/requests'
import type { Services } from './services'

export type Agents = AgentServices

/** What ties sessions to their agents' conversations. */
export function composeAgents(services: Services): Agents {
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
    noteCliSession: () => {},
  })
  registerAgentRequests(messages, agents)
  return agents
}
