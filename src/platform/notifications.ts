import { type ChildProcess, execFile } from 'node:child_process'
import { promisify } from 'node:util'
import type { AppWindow } from './app-window'
import type { WindowLayer } from './windows'

export interface DesktopNotification {
  title: string
  body: string
  /** The person pressed it. */
  onPress?(): void
}

interface NotificationOptions {
  /** Takes what would be shown, in test mode. */
  record: ((what: { notification: DesktopNotification } | { badge: string }) => void) | null
  /** The program that shows notifications under the application's own name and picture, on systems that have one. */
  program: string | null
  /** The program that shows them while there is no window, on macOS, where people close it and leave the application running. */
  scripts: string | null
  /** The desktop entry whose windows GNOME shows by itself when one is pressed; null on other desktops. */
  entry?(): string | null
  name: string
  picture: string
  /** The person pressed one. */
  onPress(): void
}

/** Whoever brings the window to the front so soon before or after a notification goes has pressed that. */
const PRESS_MS = 1000

/** Each program waits until its notification is closed, which some desktops do only when the person comes back. */
const MOST_WAITING = 5

/** Notifications, and the count in the windows' titles. In test mode notifications are recorded and not shown. */
export class Notifications {
  private badge = ''
  /** The programs that still wait, the oldest first. */
  private readonly waiting = new Set<ChildProcess>()
  private frontAt = Number.NEGATIVE_INFINITY
  /** What a window shows that comes to the front in time. */
  private awaited: { lead(): void; until: number } | null = null

  constructor(
    private readonly windows: WindowLayer,
    private readonly options: NotificationOptions,
  ) {
    windows.on('opened', window => {
      window.on('loaded', () => this.badge && this.showBadge(window))
      window.on('focus', () => {
        this.frontAt = performance.now()
        if (this.awaited && this.frontAt < this.awaited.until) this.awaited.lead()
        this.awaited = null
      })
    })
  }

  get isSupported(): boolean {
    return this.options.scripts !== null || this.windows.all().length > 0
  }

  async show(notification: DesktopNotification): Promise<void> {
    const { record, program } = this.options
    if (record) record({ notification })
    else if (!program || !(await this.showBy(program, notification))) this.showByBrowser(notification)
  }

  /** Answers whether it was shown, once it is gone. */
  private async showBy(program: string, { title, body, onPress }: DesktopNotification): Promise<boolean> {
    const { name, picture } = this.options
    const entry = this.options.entry?.()
    const words = ['--app-name', name, '--icon', picture, '--', title, asMarkup(body)]
    // Older ones can't tell that it was pressed, and refuse to be asked.
    const ways = [['--action', 'default=Show'], []]
    if (entry) ways.unshift(['--wait', '--hint', `string:desktop-entry:${entry}`])
    for (const asked of ways) {
      const shown = promisify(execFile)(program, [...asked, ...words])
      this.waiting.add(shown.child)
      this.endOldest(this.waiting.size - MOST_WAITING)
      try {
        const { stdout } = await shown
        if (stdout.trim() === 'default') this.pressed(onPress)
        else if (onPress && asked[0] === '--wait') this.whenInFront(onPress)
        return true
      } catch (error) {
        if (shown.child.killed) return true
        if ((error as NodeJS.ErrnoException).code === 'ENOENT') return false
      } finally {
        this.waiting.delete(shown.child)
      }
    }
    return false
  }

  private pressed(lead?: () => void): void {
    this.options.onPress()
    lead?.()
  }

  /** GNOME doesn't tell whether one was pressed or closed. */
  private whenInFront(lead: () => void): void {
    const now = performance.now()
    if (now - this.frontAt < PRESS_MS) lead()
    else this.awaited = { lead, until: now + PRESS_MS }
  }

  /** Those that stand on the screen stay there, and pressing them does nothing any more. */
  stop(): void {
    this.endOldest(this.waiting.size)
  }

  private endOldest(count: number): void {
    if (count <= 0) return
    for (const program of [...this.waiting].slice(0, count)) {
      this.waiting.delete(program)
      program.kill()
    }
  }

  /** Under the browser's name. */
  private showByBrowser({ title, body, onPress }: DesktopNotification): void {
    const window = this.windows.all().find(({ hasCrashed }) => !hasCrashed)
    const { scripts, name } = this.options
    // The name comes first: no word of an agent can then be taken for an option.
    if (!window && scripts) execFile(scripts, [...SHOW, name, title, body], error => error && report(error))
    if (!window) return
    const isPressed = `new Promise(resolve => {
      const shown = new Notification(${JSON.stringify(title)}, { body: ${JSON.stringify(body)} })
      shown.onclick = () => {
        resolve(true)
        shown.close()
      }
      shown.onclose = () => resolve(false)
    })`
    window
      .send('Runtime.evaluate', { expression: isPressed, awaitPromise: true, returnByValue: true })
      .then(({ result }) => result.value === true && this.pressed(onPress))
      .catch(report)
  }

  /**
   * A short text before the titles of the windows, or the empty text. The icon has no place for it: browsers give one to
   * installed pages only.
   */
  setBadge(text: string): void {
    this.options.record?.({ badge: text })
    this.badge = text
    for (const window of this.windows.all()) if (!window.hasCrashed) this.showBadge(window)
  }

  private showBadge(window: AppWindow): void {
    const before = JSON.stringify(this.badge && `(${this.badge}) `)
    run(window, `document.title = ${before} + document.title.replace(/^\\(.*?\\) /, '')`)
  }
}

function run(window: AppWindow, expression: string): void {
  window.send('Runtime.evaluate', { expression }).catch(report)
}

const report = (error: unknown) => console.error('[notifications]', error)

/** Texts are arguments, never part of the script. */
const SHOW = [
  'on run argv',
  'display notification (item 3 of argv) with title (item 1 of argv) subtitle (item 2 of argv)',
  'end run',
].flatMap(line => ['-e', line])

/** Desktops read tags in a notification's text. */
export const asMarkup = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
