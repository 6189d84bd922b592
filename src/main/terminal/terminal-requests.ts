/*
 * Binds what pages ask to one terminal host, passing the terminal's id along with each request.
 * Creating a terminal answers with a token, and its output stays held back until the page sends
 * that token back or the hold runs out.
 */
import type { WindowRequests } from '../../bridge/types'
import { clampPtySize } from './pty-size'
import type { TerminalManager } from './terminal-manager'

const ENTER = '\r'

/** What the pages ask of the terminals. */
export function registerTerminalRequests(requests: WindowRequests, host: TerminalManager): void {
  requests.handle('createTerminal', (_caller, id, cwd, cols, rows, shell) => {
    const size = clampPtySize(cols, rows)
    return host.attachView(id, cwd, size.cols, size.rows, shell)
  })
  requests.listen('terminalAttached', (_caller, id, attachToken) => host.releaseHold(id, attachToken))
  requests.listen('writeTerminal', (_caller, id, data) => {
    // Enter in a terminal whose shell has ended starts a new one and is used up by that, even if
    // the start fails. With a running shell, restartShell answers false and Enter is typed like
    // other input.
    if (data !== ENTER || !host.restartShell(id)) host.writeInput(id, data)
  })
  requests.listen('writeRestoredTerminal', (_caller, id, data) => host.writeRestoredInput(id, data))
  requests.handle('resizeTerminal', (_caller, id, cols, rows) => host.resizeTerminal(id, cols, rows))
  requests.handle('killTerminal', (_caller, id) => host.killTerminal(id))
  requests.handle('hasRunningProcess', (_caller, id) => host.hasRunningProcess(id))
  requests.handle('getTerminalPreview', (_caller, id, lineCount) => host.getPreview(id, lineCount))
  requests.listen('clearTerminal', (_caller, id) => host.clearTerminal(id))
}
