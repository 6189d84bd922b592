import { mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Application } from './application'
import { Desktop } from './desktop'
import type { MessageBoxOptions } from './dialogs'

/** For a start that goes no further, which prints the message too. Whoever started Orvane by its icon sees only this. */
export async function tellInWindow(app: Application, message: MessageBoxOptions): Promise<void> {
  if (app.isUnattended) return
  const folder = mkdtempSync(join(app.paths.temporary, 'orvane-message-'))
  try {
    const desktop = new Desktop(app, { folder, takenKeys: [], facts: {} })
    await desktop.start()
    await desktop.dialogs.messageBox(message)
    await desktop.stop()
  } catch (error) {
    console.error('There is no window to show this in:', (error as Error).message)
  } finally {
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
  }
}
