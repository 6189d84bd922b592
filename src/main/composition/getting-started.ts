import { dirname } from 'node:path'
import { findSession } from '../../shared/records/lists'
import { agyDataDir } from '../agent-programs/agy/files'
import { claudeConfigDir } from '../agent-programs/claude/files'
import { codexHome } from '../agent-programs/codex/rollouts'
import { opencodeDatabasePath } from '../agent-programs/opencode/files'
import { ControlApiGuides, isSkillInstalled } from '../getting-started/agent-skill'
import { GettingStarted } from '../getting-started/getting-started'
import { registerGettingStartedRequests } from '../getting-started/requests'
import { type RecordStore, storedWorkspaces } from '../records/store'
import { TranscriptReader } from '../transcript/transcript-reader'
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
}: Pick<Services, 'app' | 'desktop' | 'store' | 'messages' | 'agents' | 'terminals' | 'controlApi'>): void {
  const checklist = new GettingStarted({
    load: () => store.get('gettingStarted'),
    save: state => store.set('gettingStarted', state),
    workspaces: () => storedWorkspaces(store),
    agentStarted: () =>
      agents.captures.codexAwaitingFirstMessage.size > 0 ||
      storedWorkspaces(store).some(({ sessions }) =>
        sessions.some(({ cliToolName }) => cliToolName === 'claude' || cliToolName === 'codex'),
      ),
    foregroundAgents: () => terminals.host.foregroundAgentKinds(),
    hasConversation: conversationCheck(store, app.paths.home),
    controlApiRunning: () => controlApi.server.state().running,
    skillInstalled: () => isSkillInstalled(app.paths.home),
  })
  const guides = new ControlApiGuides(dirname(app.paths.resources))
  registerGettingStartedRequests(messages, checklist, guides, desktop.openers)
}

/** Looks into the agents' own records for a message from the person. */
function conversationCheck(store: RecordStore, home: string) {
  const transcripts = new TranscriptReader({
    claudeConfigDir: () => claudeConfigDir(process.env, home),
    codexHome: () => codexHome(process.env, home),
    agyHome: () => agyDataDir(process.env, home),
    opencodeStore: () => opencodeDatabasePath(process.env, home),
  })
  return async (sessionId: string): Promise<boolean | null> => {
    const session = findSession(storedWorkspaces(store), sessionId)?.session
    if (!session?.cliToolName || !session.cliSessionId) return null
    const conversation = [sessionId, session.cliToolName, session.cliSessionId, session.cwd] as const
    try {
      await transcripts.prepare(...conversation)
      const turns = transcripts.read(...conversation)?.turns
      return turns ? turns.some(({ role }) => role === 'user') : null
    } catch (error) {
      console.error('[conversation] getting-started read failed', error)
      return null
    } finally {
      transcripts.forget(sessionId)
    }
  }
}
