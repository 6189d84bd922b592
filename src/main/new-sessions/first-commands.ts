import { setTimeout as sleep } from 'node:timers/promises'
import { canResume } from '../../shared/agents'
import { isPrompt } from '../../shared/commands/prompt'
import { startsAgent } from '../../shared/commands/starts-agent'
import type { AgentServices } from '../agent-links/agent-services'
import { isConversationRunning } from '../agent-programs/running-conversation'
import { type RecordStore, storedEntry } from '../records/store'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import type { TerminalManager } from '../terminal/terminal-manager'
import { EarlyKeys, type EarlyKeysDependencies } from './early-keys'
import { answerStartupPrompts } from './startup-prompts'

/** The shell reads its start files first. */
const FIRST_COMMAND_DELAY_MS = 500
/** Not every prompt can be told from other output. */
const LONGEST_WAIT_MS = 3000
/**
 * Until the shell's own editor reads, a terminal cuts off what a line has beyond 1,023 bytes on macOS, and with it the
 * Enter. Links to conversations make a command a little longer.
 */
const SHORT_BYTES = 900
const LONGEST_WAIT_OF_LONG_MS = 30_000
const LOOK_MS = 50
/** An agent of the last run may still be ending. */
const LONGEST_ENDING_MS = 3000
/** A command that is over at once leaves no other trace than the next prompt. */
const LONGEST_ENTERING_MS = 1000

interface FirstCommandDependencies extends EarlyKeysDependencies {
  store: RecordStore
  agents: Pick<
    AgentServices,
    'tracker' | 'ensureShellAliases' | 'links' | 'captures' | 'expected' | 'resumeCheck' | 'restores'
  >
  terminals: TerminalManager
  mirror: TerminalMirror
}

/** Types what sessions begin with into the shells that were just started for them. */
export class FirstCommands {
  /** Sessions whose shell ended before it read commands, as in a folder that is gone. The next shell gets theirs. */
  private readonly due = new Set<string>()

  constructor(private readonly deps: FirstCommandDependencies) {
    deps.terminals.events.on('restarted', id => this.due.has(id) && this.type(id))
  }

  /** From now on, what people type there waits for it. */
  readonly type = (sessionId: string): void => {
    this.due.delete(sessionId)
    const found = storedEntry(this.deps.store, sessionId)
    if (!found || found.session.remote) return
    const { workspace, session } = found
    const { initialCommand, cliToolName, cliSessionId } = session
    const resumes = canResume(cliToolName, cliSessionId)
    if (!resumes && !initialCommand) return
    const keys = new EarlyKeys(sessionId, this.deps)
    const begin = async () => {
      await sleep(FIRST_COMMAND_DELAY_MS)
      const isAgentDue = resumes
        ? await this.resume(sessionId, cliSessionId!, keys)
        : await this.start(workspace.id, sessionId, initialCommand!, keys)
      if (isAgentDue) await keys.giveToAgent()
    }
    begin()
      .catch(error => console.error(`[first-command] ${sessionId}:`, error))
      .finally(() => keys.release())
  }

  /** Answers whether an agent is on its way. */
  private async resume(id: string, conversationId: string, keys: EarlyKeys): Promise<boolean> {
    const { agents, terminals } = this.deps
    const command = await agents.restores.getSessionResumeCommand(id)
    if (!command || !(await this.shellReads(id, command, keys))) return false
    // In a tmux, say, it may have outlived Orvane. Two agents on one conversation would work without knowing of each other.
    if (agents.restores.resumeWaits(id) || (await staysOpen(conversationId))) {
      if (!command.includes('\n') && keys.isEmpty) terminals.writeInput(id, command)
      return false
    }
    if (terminals.writeRestoredInput(id, `${command}\n`)) {
      answerStartupPrompts(id, this.deps).catch(error => console.error(`[first-command] ${id}:`, error))
    }
    return true
  }

  /** Answers whether an agent is on its way. */
  private async start(workspaceId: string, id: string, command: string, keys: EarlyKeys): Promise<boolean> {
    const { agents, terminals, mirror } = this.deps
    const waits = await agents.restores.firstCommandWaits(id)
    await agents.ensureShellAliases()
    if (!(await this.shellReads(id, command, keys))) return false
    if (waits) {
      // Each line break would run what stands before it, and so would the Enter of somebody who types already.
      if (!command.includes('\n') && keys.isEmpty) terminals.writeInput(id, command)
      return false
    }
    const prompt = mirror.inputLine(id).before
    terminals.writeInput(id, `${this.link(workspaceId, id, command)}\n`)
    if (startsAgent(command, agents.tracker.resolveAlias)) return true
    await this.leavesPrompt(id, prompt)
    return false
  }

  /** Until the shell has taken the line, its editor would change what is typed for the program behind it. */
  private async leavesPrompt(id: string, prompt: string): Promise<void> {
    const { mirror } = this.deps
    const end = Date.now() + LONGEST_ENTERING_MS
    while (Date.now() < end && mirror.inputLine(id).before.startsWith(prompt)) {
      await sleep(LOOK_MS)
      await mirror.flush(id)
    }
  }

  /** Waits until the shell reads commands, or for so long that it should. False when there is none any more. */
  private async shellReads(id: string, command: string, keys: EarlyKeys): Promise<boolean> {
    const { terminals, mirror } = this.deps
    const patience = Buffer.byteLength(command) <= SHORT_BYTES ? LONGEST_WAIT_MS : LONGEST_WAIT_OF_LONG_MS
    let end = Date.now() + patience
    while (terminals.hasTerminal(id) && !mirror.hasExited(id)) {
      await mirror.flush(id)
      // A start file asks for a passphrase, say, and goes on after it.
      if (keys.isAskedInLine()) end = Date.now() + patience
      else if (isPrompt(mirror.inputLine(id).before, mirror.bracketedPaste(id)) || Date.now() >= end)
        return this.isFree(id, command, keys)
      await sleep(LOOK_MS)
    }
    if (terminals.hasTerminal(id)) this.due.add(id)
    return false
  }

  /** Where terminals share a tmux, the agent of another session may be in front. */
  private async isFree(id: string, command: string, keys: EarlyKeys): Promise<boolean> {
    const { agent } = await this.deps.inFront(id)
    if (!agent) return true
    keys.leaveText()
    // What it draws for that text would take the line away.
    await sleep(FIRST_COMMAND_DELAY_MS)
    this.deps.terminals.printOnTop(id, `An agent runs here already, so this was not typed: ${command}`)
    return false
  }

  /** Links the session to the conversation that its command begins. Answers the command as it is to be typed. */
  private link(workspaceId: string, id: string, command: string): string {
    const { tracker, links, captures, expected, resumeCheck } = this.deps.agents
    const rewrite = tracker.rewriteCommand(command)
    if (rewrite) {
      const { cliSessionId, cliToolName, baseCommand } = rewrite
      try {
        expected.expect(id, () => links.update(workspaceId, id, cliSessionId, cliToolName, baseCommand))
        return rewrite.command
      } catch (error) {
        console.error('[first-command] the conversation could not be linked:', error)
        return command
      }
    }
    const resume = tracker.codexResume(command)
    if (resume) void resumeCheck.check(id, resume.id, resume.baseCommand)
    else if (tracker.isCodexStart(command))
      expected.expect(id, () => captures.startCodexCapture(id, command.trim()))
    return command
  }
}

async function staysOpen(conversationId: string): Promise<boolean> {
  const end = Date.now() + LONGEST_ENDING_MS
  while (await isConversationRunning(conversationId)) {
    if (Date.now() >= end) return true
    await sleep(LOOK_MS)
  }
  return false
}
