import { NO_SPACE } from '../../platform/cannot-start'
import type { MessageBoxOptions } from '../../platform/dialogs'
import { TakenOver } from '../../platform/one-computer'

/**
 * Tells the person when something can't be saved: once, and again only after everything could be saved meanwhile. Saving is
 * tried again all the time, so the log has one line for each kind, too.
 */
export class SaveFailures {
  private readonly failing = new Set<string>()
  private isTakenOver = false

  constructor(private readonly tell: (notice: MessageBoxOptions) => void) {}

  /** Hears of one kind of things how saving it ended; no error means that it went well. */
  heard(kind: string, error: NodeJS.ErrnoException | null): void {
    if (!error) {
      this.failing.delete(kind)
      return
    }
    const isNews = error instanceof TakenOver && !this.isTakenOver
    this.isTakenOver ||= isNews
    if (this.failing.size === 0 || isNews) this.tell(saveFailureNotice(error))
    if (!this.failing.has(kind)) console.error(`[records] The ${kind} can't be saved:`, error)
    this.failing.add(kind)
  }
}

function saveFailureNotice(error: NodeJS.ErrnoException): MessageBoxOptions {
  const { code, message } = error
  if (error instanceof TakenOver) {
    return {
      type: 'warning',
      title: 'Started Elsewhere',
      message,
      detail: 'Here, nothing is saved any more. Your terminals go on until you quit.',
      buttons: ['OK'],
    }
  }
  const isFull = NO_SPACE.includes(code ?? '')
  return {
    type: 'error',
    title: isFull ? 'The Disk Is Full' : 'Saving Failed',
    message: 'Orvane can’t save your workspaces, settings and terminal histories.',
    detail: [
      'Your terminals go on. What you change in Orvane is lost until it can save again.',
      isFull ? 'Free some space on the disk.' : `The reason: ${message}`,
    ].join('\n\n'),
    buttons: ['OK'],
  }
}
