/*
 * Stands between an updater and the windows: the updater's events become `updateStatus`
 * broadcasts, and what the person asks for becomes calls to the updater. Installing needs an
 * earlier `downloaded` event, whichever call led to it. Failed checks and downloads are returned
 * as results, while a failed install goes through the updater's `error` event. An install also
 * sets the quitting flag it shares with the rest of the application, so that the quit it causes
 * isn't held up by a question.
 */
import type { EventEmitter } from 'node:events'
import type { Broadcast } from '../../bridge/types'
import { isNewer } from '../../platform/release-feed'
import type { Outcome } from '../../shared/records/results'
import type { UpdateCheck, UpdateStatus } from '../../shared/updates'

/** Time for the windows to draw that an update is being installed. */
const INSTALL_PAINT_DELAY_MS = 150

export interface AppUpdater
  extends EventEmitter<{
    checking: []
    available: [version: string]
    'not-available': [version: string]
    /**
     * May be a fraction: 42.6 is told to the windows as 43.
     */
    progress: [percent: number]
    downloaded: [version: string]
    error: [error: Error]
  }> {
  readonly hasFeed: boolean
  checkForUpdates(): Promise<{ version: string }>
  downloadUpdate(): Promise<void>
  /**
   * Returns nothing to wait for, so what fails later is heard of through `error`.
   */
  quitAndInstall(): void
}

interface UpdateDependencies {
  updater: AppUpdater
  version: string
  isPackaged: boolean
  broadcast: Broadcast
  /**
   * The flag is written here, so this must be the very object whose flag is read when a quit is
   * requested, not a copy.
   */
  quitting: { isQuitting: boolean; saveHistoryBeforeQuit(): Promise<void> }
  killAllTerminals(): Promise<void>
}

/** Checks for updates, downloads and installs them when the person asks, and keeps every window informed. */
export class Updates {
  /**
   * Stays set when an install fails, so it can be tried again without another download.
   */
  private isDownloaded = false

  /**
   * The listeners are never taken off, so a second instance on the same updater would report each
   * event again.
   */
  constructor(private readonly deps: UpdateDependencies) {
    const { updater, quitting } = deps
    updater.on('checking', () => {
      console.log('Checking for update...')
      this.tell({ status: 'checking' })
    })
    updater.on('available', found => {
      console.log('Update available:', found)
      this.tell({ status: 'available', version: found })
    })
    updater.on('not-available', () => {
      console.log('Already up to date.')
      this.tell({ status: 'not-available' })
    })
    updater.on('progress', progress => {
      const percent = Math.round(progress)
      console.log('Download progress:', `${percent}%`)
      this.tell({ status: 'downloading', percent })
    })
    updater.on('downloaded', ready => {
      this.isDownloaded = true
      console.log('Update downloaded:', ready)
      this.tell({ status: 'ready', version: ready })
    })
    // An emitter throws when `error` has no listener, so `install` relies on this one when it
    // emits its own failures.
    updater.on('error', error => {
      console.error('Update error:', error)
      // The application goes on, so a later quit asks about running terminals again.
      quitting.isQuitting = false
      this.tell({ status: 'error', message: error.message })
    })
  }

  async check(): Promise<UpdateCheck> {
    const { updater, version, isPackaged } = this.deps
    if (!isPackaged) return { success: false, error: 'dev-mode', isDev: true }
    if (!updater.hasFeed) return { success: false, error: 'No release feed is set' }
    console.log('Checking for updates...')
    console.log('Current version:', version)
    try {
      const update = await updater.checkForUpdates()
      console.log('Latest version:', update.version)
      console.log('Update info:', JSON.stringify(update, null, 2))
      // An older version in the feed is no update, so being different isn't enough.
      const hasUpdate = isNewer(update.version, version)
      return { success: true, version: hasUpdate ? update.version : version, hasUpdate }
    } catch (error) {
      console.error('Update check error:', error)
      console.error('Error stack:', (error as Error).stack)
      return { success: false, error: (error as Error).message }
    }
  }

  async download(): Promise<Outcome> {
    try {
      await this.deps.updater.downloadUpdate()
      // Says only that the call went through. What allows an install is the `downloaded` event.
      return { success: true }
    } catch (error) {
      console.error('Download update error:', error)
      return { success: false, error: (error as Error).message }
    }
  }

  install(): void {
    if (this.isDownloaded) this.quitAndInstall().catch(error => this.deps.updater.emit('error', error))
    else this.tell({ status: 'error', message: 'There is no downloaded update to install' })
  }

  /**
   * The order matters. The flag comes first, so that the quit passes; the windows hear of it while
   * they can still draw; the histories are saved before the kill, since they end with the
   * terminals. The updater takes over last.
   */
  private async quitAndInstall(): Promise<void> {
    const { updater, quitting, killAllTerminals } = this.deps
    quitting.isQuitting = true
    this.tell({ status: 'installing' })
    await new Promise(resolve => setTimeout(resolve, INSTALL_PAINT_DELAY_MS))
    await quitting.saveHistoryBeforeQuit()
    await killAllTerminals()
    updater.quitAndInstall()
  }

  private tell(status: UpdateStatus): void {
    this.deps.broadcast('updateStatus', status)
  }
}
