/*
 * Builds the conversation service from the record store, the terminals and the agent trackers.
 * Sessions, the foreground program and the agents' folders are passed as functions, so each is
 * asked for anew at every call and a check repeated after a wait sees the present state.
 */
import { sessionFolder } from '../../../shared/records/lists'
import { claudeConfigDir } from '../../agent-programs/claude/files'
import { codexHome } from '../../agent-programs/codex/rollouts'
import { type RecordStore, storedWorkspaces } from '../../records/store'
import type { TerminalMirror } from '../../terminal/mirror/terminal-mirror'
import type { TerminalManager } from '../../terminal/terminal-manager'
import type { AgentServices } from '../agent-services'
import { AgentConversations } from './agent-conversations'
import { connectGuards } from './connect-guards'

interface Collaborators {
  store: RecordStore
  agents: Pick<AgentServices, 'tracker' | 'links' | 'captures' | 'restores'>
  terminals: Pick<TerminalManager, 'foregroundAgent' | 'writeInput'>
  mirror: TerminalMirror
  /** Told of every session that was linked by hand. */
  forget(sessionId: string): void
  env: NodeJS.ProcessEnv
  homeFolder: string
}

export function createAgentConversations(collaborators: Collaborators): AgentConversations {
  const { store, agents, terminals, mirror, forget, env, homeFolder } = collaborators
  const { tracker, links, captures } = agents
  const { pendingSessionRestores } = agents.restores
  return new AgentConversations({
    // `cwd` comes after the spread, so the folder worked out from workspace and session replaces
    // any that the session itself holds.
    sessions: () =>
      storedWorkspaces(store).flatMap(workspace =>
        workspace.sessions.map(session => ({ ...session, cwd: sessionFolder({ workspace, session }) })),
      ),
    foreground: sessionId => terminals.foregroundAgent(sessionId),
    resolveAlias: tracker.resolveAlias,
    ...connectGuards({ pendingSessionRestores, tracker, mirror }),
    // `cliCommand` is stored under the name `baseCommand`; `cliSessionId` and `cliToolName` pass
    // through in `link`.
    update: (terminalId, { cliCommand: baseCommand, ...link }) => {
      // Stopped before the link is stored, so that no capture for this terminal runs on beside a
      // conversation chosen by hand.
      captures.stopCodexCapture(terminalId)
      links.persistDetectedSession({ terminalId, baseCommand, ...link })
    },
    write: (sessionId, text) => terminals.writeInput(sessionId, text),
    forget,
    codexHome: () => codexHome(env, homeFolder),
    claudeConfigDir: () => claudeConfigDir(env, homeFolder),
  })
}
