import type { Broadcast } from '../../bridge/types'
import type { DetectedCliSession } from '../../shared/agent-links'
import { resolveShell } from '../agent-programs/shells/shell-choice'
import { type RecordStore, storedSettings, storedWorkspaces } from '../records/store'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import { CodexCaptures } from './codex/captures'
import { CodexResumeCheck, type CodexResumeCheckDependencies } from './codex/resume-check'
import { CodexSessionLocator } from './codex/session-locator'
import { ConversationLinks } from './conversation-links'
import { ExpectedAgents, type ExpectedAgentsDependencies } from './expected-agents'
import { PendingAgents } from './pending-agents'
import { SessionRestores } from './session-restores'
import { loadShellAliases } from './shell-aliases'
import { CLISessionTracker } from './typed-input/cli-session-tracker'
import { usedCommand } from './typed-input/given-ids'
import { commandAtPrompt, isTypedCommand } from './typed-input/typed-command'

interface AgentServicesDependencies {
  store: RecordStore
  broadcast: Broadcast
  codexHome(): string
  /** No conversation of Claude Code was ever kept here. */
  isClaudeNew(): boolean
  /** The terminals' shells by process id. */
  listPtyPids(): ReadonlyMap<number, string>
  screens(): TerminalMirror
  foregroundAgent: CodexResumeCheckDependencies['foregroundAgent']
  frontProgram: ExpectedAgentsDependencies['frontProgram']
  /** Links a conversation by hand, after its checks. */
  connect: CodexResumeCheckDependencies['connect']
  /** Told of every conversation that a typed Claude Code start begins, after its session is linked. */
  noteCliSession(session: DetectedCliSession): void
}

export type AgentServices = ReturnType<typeof createAgentServices>

/**
 * Builds what ties sessions to their agents' conversations. The terminals need the tracker and are built after
 * it, so none of the callbacks is used before this returns.
 */
export function createAgentServices(dependencies: AgentServicesDependencies) {
  const { store, broadcast, codexHome, listPtyPids, screens, foregroundAgent, frontProgram } = dependencies
  const { connect, noteCliSession } = dependencies

  const shellPidOf = (terminalId: string) =>
    [...listPtyPids()].find(([, terminal]) => terminal === terminalId)?.[0]
  const tracker = new CLISessionTracker({
    isAtPrompt: (terminalId, line) => isTypedCommand(terminalId, line, shellPidOf(terminalId), screens()),
    commandAtPrompt: (...line) => commandAtPrompt(screens(), ...line),
    beforeCursor: terminalId => screens().inputLine(terminalId).before,
    usedCommand: terminalId => usedCommand(screens(), terminalId, links.linkOf(terminalId).cliSessionId),
  })

  const readAliases = async () => {
    // The shell that the terminals start, which may stand in for one that isn't installed.
    const shell = resolveShell(storedSettings(store).defaultShell || process.env['SHELL'])
    const aliases = await loadShellAliases(shell)
    if (aliases) tracker.setAliases(aliases)
  }
  let aliasesLoaded: Promise<void> | undefined
  /** The aliases are read once; whoever needs them waits for that one reading. It never fails. */
  const ensureShellAliases = (): Promise<void> => {
    aliasesLoaded ??= readAliases()
    return aliasesLoaded
  }

  const links = new ConversationLinks(store, tracker.resolveAlias, broadcast, tracker.enteredBefore)
  const locator = new CodexSessionLocator(codexHome, {
    isClaimed: id =>
      storedWorkspaces(store).some(workspace =>
        workspace.sessions.some(session => session.cliSessionId === id),
      ),
  })
  const pending = new PendingAgents(broadcast)
  const captures = new CodexCaptures({ store, links, locator, pending, shellPidOf })
  const resumeCheck = new CodexResumeCheck({ store, foregroundAgent, connect })
  const expected = new ExpectedAgents({ links, captures, frontProgram, screens })
  tracker.onSessionDetected = session => {
    expected.expect(session.terminalId, () => links.persistDetectedSession(session))
    noteCliSession(session)
  }
  tracker.onCodexStarted = (id, command) => expected.expect(id, () => captures.startCodexCapture(id, command))
  tracker.onCodexResumed = resumeCheck.check

  return {
    tracker,
    ensureShellAliases,
    links,
    locator,
    pending,
    captures,
    expected,
    resumeCheck,
    restores: new SessionRestores(store, ensureShellAliases, tracker.resolveAlias, dependencies.isClaudeNew),
  }
}
