/*
 * Shows a message in a window of its own, with a desktop that lives only as long as the message
 * and keeps its data in a temporary folder. When any step of that fails, the message goes out as a
 * system notification instead, and when that fails too, only the console hears of it.
 */
import { execFile } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { Application } from './application'
import { removeProfile } from './browser-profile'
import { Desktop, profileIn } from './desktop'
import type { MessageBoxOptions } from './dialogs'
import { asMarkup } from './notifications'

const NOTIFIED_WITHIN_MS = 5000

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
    // Reached as well when the message was shown but stopping the desktop failed; the notification
    // then repeats it.
    console.error('There is no window to show this in:', (error as Error).message)
    await tellByNotification(app, message)
  } finally {
    // Runs after success and failure alike; the profile's place is derived from the folder's.
    removeProfile(profileIn(folder))
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
  }
}

/** Where no browser opens a window. */
export async function tellByNotification(
  app: Application,
  { message, detail }: MessageBoxOptions,
): Promise<void> {
  if (app.showsNothing || app.isUnattended) return
  // What follows the double dash is never read as an option, even a message that begins with a
  // dash.
  const words = [
    '--app-name',
    app.identity.name,
    '--urgency',
    'critical',
    '--',
    message,
    asMarkup(detail ?? ''),
  ]
  // No shell is involved, so quotes and dollar signs in the message stay as they are. A failure or
  // a timeout is logged and doesn't reach the caller.
  await promisify(execFile)('notify-send', words, { timeout: NOTIFIED_WITHIN_MS }).catch(error =>
    console.error('There is no notification to show this in:', error.message),
  )
}
