import type { Terminal } from '@xterm/xterm'
import { isPrompt } from '../../../shared/commands/prompt'
import { watchStartupPrompts } from './agents/startup-prompts'
import type { TerminalViewProps } from './terminal-view'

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

/** Waits until the shell reads commands, or for so long that it should. */
async function shellReads({ emulator, gone }: StartedTerminal, command: string): Promise<void> {
  const isShort = new TextEncoder().encode(command).length <= SHORT_BYTES
  const end = Date.now() + (isShort ? LONGEST_WAIT_MS : LONGEST_WAIT_OF_LONG_MS)
  while (Date.now() < end && (gone.aborted || !showsPrompt(emulator))) {
    await new Promise(resolve => setTimeout(resolve, LOOK_MS))
  }
}

function showsPrompt({ modes, buffer: { active } }: Terminal): boolean {
  const line = active.getLine(active.baseY + active.cursorY)?.translateToString(false, 0, active.cursorX)
  return isPrompt(line ?? '', modes.bracketedPasteMode)
}

async function resumeConversation(terminal: StartedTerminal): Promise<void> {
  const { id, emulator, gone, warn } = terminal
  if (gone.aborted) return
  try {
    const command = await window.api.getSessionResumeCommand(id)
    if (!command) return
    await shellReads(terminal, command)
    if (gone.aborted) return
    window.api.writeRestoredTerminal(id, `${command}\n`)
    // Refused once the agent has ended: typed by a person, the same Enter starts a new shell then.
    const stop = watchStartupPrompts(emulator, key => window.api.sendTextToTerminal(id, key))
    gone.addEventListener('abort', stop)
  } catch (error) {
    warn('resume command unavailable:', error)
  }
}

/** Typed even when the view is gone by now: no other view will do it. */
async function start(terminal: StartedTerminal, command: string, workspaceId?: string): Promise<void> {
  const { id, warn } = terminal
  const { api } = window
  await shellReads(terminal, command)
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
