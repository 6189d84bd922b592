/*
 * Connects the requests of the pages to the terminals. Most go straight on to the terminal
 * manager; the mirror answers what was printed and whether a program has exited. Typed keys are
 * the exception: they are translated first, and some of them act on the terminal instead of
 * reaching a program.
 */
import type { WindowRequests } from '../../bridge/types'
import type { TerminalContext } from '../../shared/feedback/terminal-context'
import type { MaskOptions } from '../../shared/mask-secrets'
import type { Result } from '../../shared/records/results'
import { SHIFT_ENTER } from '../../shared/terminal'
import type { TerminalEventLog } from './event-log'
import { buildFeedbackTerminalContext } from './feedback-context'
import type { TerminalMirror } from './mirror/terminal-mirror'
import type { TerminalSight } from './output/terminal-sight'
import { clampPtySize } from './pty-size'
import type { TerminalManager } from './terminal-manager'

interface TerminalRequestDependencies {
  host: TerminalManager
  mirror: TerminalMirror
  sight: TerminalSight
  eventLog: TerminalEventLog
  agentStatus(id: string): TerminalContext['agentStatus']
  /** The input box of an agent has the keyboard there. */
  isInAgentsBox(id: string): boolean
  /** What reports must not hold. */
  mask: MaskOptions
}

const ENTER = '\r'
/** Begins a new line in the input boxes of Claude Code 2, Codex 0.177 and OpenCode 1.19. */
const NEW_LINE = '\x1b\r'
const CTRL_O = '\x0f'

/** What the pages ask of the terminals. */
export function registerTerminalRequests(
  requests: WindowRequests,
  { host, mirror, sight, eventLog, agentStatus, isInAgentsBox, mask }: TerminalRequestDependencies,
): void {
  requests.handle('createTerminal', (_caller, id, cwd, cols, rows, shell) => {
    // The size comes from a page and may be anything, so it is brought within the limits before a
    // terminal gets it.
    const size = clampPtySize(cols, rows)
    return host.attachView(id, cwd, size.cols, size.rows, shell)
  })
  requests.listen('terminalAttached', (_caller, id, attachToken) => host.releaseHold(id, attachToken))
  requests.listen('writeTerminal', (_caller, id, typed) => {
    // Shift+Enter is a key of its own only in an agent's input box. Elsewhere it becomes a plain
    // Enter, and so can also restart a shell in the next line.
    const data = typed !== SHIFT_ENTER ? typed : isInAgentsBox(id) ? NEW_LINE : ENTER
    // An Enter that restarts the shell is used up by that and is not written as input as well.
    if (data === ENTER && host.restartShell(id)) return
    // Ctrl+O has this meaning only once the program has exited; until then it is input like any
    // other key.
    if (data === CTRL_O && mirror.hasExited(id)) host.onLostFolder(id)
    else host.writeFromView(id, data)
  })
  requests.handle('sendTextToTerminal', (_caller, id, text): Result<null> => {
    try {
      // A terminal whose program has ended takes input too, and nobody reads it.
      if (!mirror.hasExited(id) && host.writeFromView(id, text)) return { success: true, data: null }
      // Thrown to the `catch` just below, so that a refusal and an error from the calls above
      // reach the page as the same kind of failed result.
      throw new Error(`No program runs in terminal ${id}`)
    } catch (error) {
      return { success: false, error: (error as Error).message, errorType: 'UNKNOWN_ERROR' }
    }
  })
  requests.handle('resizeTerminal', (_caller, id, cols, rows) => host.resizeTerminal(id, cols, rows))
  // The page id is taken from the caller, not from the arguments, so a page reports only for
  // itself.
  requests.handle('setTerminalsInSight', ({ pageId }, ids) => sight.set(pageId, ids))
  requests.handle('killTerminal', (_caller, id) => host.killTerminal(id))
  requests.handle('hasRunningProcess', (_caller, id) => host.hasChildProcess(id))
  requests.handle('getTerminalPreview', async (_caller, id, lineCount = 5) => {
    // The preview is read only after the flush has finished, or it could lack output that is still
    // on its way to the mirror.
    await mirror.flush(id)
    return mirror.preview(id, lineCount)
  })
  requests.listen('clearTerminal', (_caller, id) => host.clearTerminal(id))
  requests.handle('feedbackTerminalContext', (_caller, id) =>
    buildFeedbackTerminalContext(id, { terminals: host, mirror, log: eventLog, agentStatus, mask }),
  )
}
