import type { WindowRequests } from '../../bridge/types'
import type { AgentCliChecker } from '../agent-programs/installed/agent-cli-checker'
import type { AgentServices } from './agent-services'

export function registerAgentRequests(
  requests: WindowRequests,
  services: AgentServices,
  installed: Pick<AgentCliChecker, 'get'>,
): void {
  const { tracker, ensureShellAliases, links, captures, expected, resumeCheck, restores } = services

  /** The window is about to type a start command of the session's. */
  requests.handle('updateSessionCliInfo', (_, workspaceId, sessionId, ...link) =>
    expected.expect(sessionId, () => links.update(workspaceId, sessionId, ...link)),
  )
  requests.handle('clearSessionCliInfo', (_, workspaceId, sessionId) => links.clear(workspaceId, sessionId))
  requests.handle('getSessionResumeCommand', (_, sessionId) => restores.getSessionResumeCommand(sessionId))

  requests.handle('firstCommandWaits', (_, sessionId) => restores.firstCommandWaits(sessionId))
  requests.handle('agentCliStatus', () => installed.get())

  /** The window typed a start command of the session's; answers whether it starts or resumes a Codex. */
  requests.handle('watchCodexSession', (_, sessionId, command) => {
    const resume = tracker.codexResume(command)
    if (resume) void resumeCheck.check(sessionId, resume.id, resume.baseCommand)
    else if (tracker.isCodexStart(command))
      expected.expect(sessionId, () => captures.startCodexCapture(sessionId, command.trim()))
    else return false
    return true
  })

  requests.handle('rewriteCliCommand', async (_, command) => {
    await ensureShellAliases()
    const rewrite = tracker.rewriteCommand(command)
    const outcome = rewrite ? `"${rewrite.command}" (id=${rewrite.cliSessionId})` : 'null (not a CLI tool)'
    console.log(`[rewrite-cli-command] "${command}" → ${outcome}`)
    return rewrite
  })
}
