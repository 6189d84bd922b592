import type { WindowLayer } from './windows'

export interface DesktopNotification {
  title: string
  body: string
}

/** Notifications and the badge of the application's icon. In test mode they are recorded and not shown. */
export class Notifications {
  constructor(
    private readonly windows: WindowLayer,
    private readonly record:
      | ((what: { notification: DesktopNotification } | { badge: string }) => void)
      | null,
  ) {}

  get isSupported(): boolean {
    return this.windows.all().length > 0
  }

  show({ title, body }: DesktopNotification): void {
    if (this.record) {
      this.record({ notification: { title, body } })
      return
    }
    const expression = `new Notification(${JSON.stringify(title)}, { body: ${JSON.stringify(body)} }).onclick = () => window.focus()`
    this.windows
      .all()
      .find(window => !window.hasCrashed)
      ?.send('Runtime.evaluate', { expression })
      .catch(error => console.error('[notifications]', error))
  }

  /** A short text on the application's icon, or the empty text; only some systems have one. */
  setBadge(text: string): void {
    if (this.record) {
      this.record({ badge: text })
      return
    }
    const expression = text ? `navigator.setAppBadge?.(${Number(text) || ''})` : 'navigator.clearAppBadge?.()'
    this.windows
      .all()
      .find(window => !window.hasCrashed)
      ?.send('Runtime.evaluate', { expression })
      .catch(error => console.error('[notifications]', error))
  }
}
