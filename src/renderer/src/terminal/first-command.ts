import type { Terminal } from '@xterm/xterm'
import { watchStartupPrompts } from './agents/startup-prompts'
import type { TerminalViewProps } from './terminal-view'

/** The shell reads its start files first. */
const FIRST_COMMAND_DELAY_MS = 500

interface StartedTerminal {
  id: string
  emulator: Terminal
  /** Aborted when the view goes away. */
  gone: AbortSignal
  warn(what: string, error: unknown): void
}

type Commands = Pick<TerminalViewProps, 'resumes' | 'initialCommand' | 'workspaceId'>

/** Types what a session begins with into the shell that was just started for it. */
export async function typeFirstCommand(terminal: StartedTerminal, commands: Commands): Promise<void> {
  const { initialCommand, workspaceId } = commands
  if (!commands.resumes && !initialCommand) return
  await new Promise(resolve => setTimeout(resolve, FIRST_COMMAND_DELAY_MS))
  if (commands.resumes) await resumeConversation(terminal)
  else if (initialCommand) await start(terminal, initialCommand, workspaceId)
}

async function resumeConversation({ id, emulator, gone, warn }: StartedTerminal): Promise<void> {
  if (gone.aborted) return
  try {
    const command = await window.api.getSessionResumeCommand(id)
    if (!command || gone.aborted) return
    window.api.writeRestoredTerminal(id, `${command}\n`)
    // Refused once the agent has ended: typed by a person, the same Enter starts a new shell then.
    const stop = watchStartupPrompts(emulator, key => window.api.sendTextToTerminal(id, key))
    gone.addEventListener('abort', stop)
  } catch (error) {
    warn('resume command unavailable:', error)
  }
}

/** Typed even when the view is gone by now: no other view will do it. */
async function start({ id, warn }: StartedTerminal, command: string, workspaceId?: string): Promise<void> {
  const { api } = window
  if (await api.firstCommandWaits(id)) {
    // Each line break would run what stands before it.
    if (!command.includes('\n')) api.writeTerminal(id, command)
    return
  }
  try {
    const rewrite = await api.rewriteCliCommand(command)
    if (rewrite && workspaceId) {
      const { cliSessionId, cliToolName, baseCommand } = rewrite
      await api.updateSessionCliInfo(workspaceId, id, cliSessionId, cliToolName, baseCommand)
      api.writeTerminal(id, `${rewrite.command}\n`)
      return
    }
  } catch (error) {
    warn('the conversation could not be linked:', error)
  }
  api.writeTerminal(id, `${command}\n`)
  await api.watchCodexSession(id, command)
}
