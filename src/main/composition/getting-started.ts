/*
 * Feeds the getting-started checklist with functions that look at the store, terminals, chats and
 * control API, so that each step is judged by the present state and not by a copy. Its own
 * progress is kept in the store under `gettingStarted`.
 */
import { dirname } from 'node:path'
import { ControlApiGuides, isSkillInstalled } from '../getting-started/agent-skill'
import { GettingStarted } from '../getting-started/getting-started'
import { registerGettingStartedRequests } from '../getting-started/requests'
import { storedWorkspaces } from '../records/store'
import type { Services } from './services'

/** The checklist that leads new people to a working agent. */
export function composeGettingStarted({
  app,
  desktop,
  store,
  messages,
  agents,
  terminals,
  controlApi,
  chats,
}: Pick<
  Services,
  'app' | 'desktop' | 'store' | 'messages' | 'agents' | 'terminals' | 'controlApi' | 'chats'
>): void {
  const checklist = new GettingStarted({
    load: () => store.get('gettingStarted'),
    save: state => store.set('gettingStarted', state),
    workspaces: () => storedWorkspaces(store),
    // Either sign is enough: a Codex that still awaits its first message, or a stored session
    // whose tool is `claude` or `codex`. The first covers a start that no record names yet.
    agentStarted: () =>
      agents.captures.codexAwaitingFirstMessage.size > 0 ||
      storedWorkspaces(store).some(({ sessions }) =>
        sessions.some(({ cliToolName }) => cliToolName === 'claude' || cliToolName === 'codex'),
      ),
    foregroundAgents: () => terminals.host.foregroundAgentKinds(),
    hasConversation: id => chats.hasConversation(id),
    // Asks the server itself, since being turned on in the settings doesn't mean that it listens.
    controlApiRunning: () => controlApi.server.state().running,
    skillInstalled: () => isSkillInstalled(app.paths.home),
  })
  const guides = new ControlApiGuides(dirname(app.paths.resources))
  registerGettingStartedRequests(messages, checklist, guides, desktop.openers)
}
