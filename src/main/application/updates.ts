import type { EventEmitter } from 'node:events'
import type { Broadcast, RequestAnswer, WindowRequests } from '../../bridge/types'
import type { UpdateCheck, UpdateStatus } from '../../shared/updates'

/** Time for the windows to draw that an update is being installed. */
const INSTALL_PAINT_DELAY_MS = 150

export interface AppUpdater
  extends EventEmitter<{
    checking: []
    available: [version: string]
    'not-available': [version: string]
    progress: [percent: number]
    downloaded: [version: string]
    error: [error: Error]
  }> {
  checkForUpdates(): Promise<{ version: string }>
  downloadUpdate(): Promise<void>
  quitAndInstall(): void
}

export interface UpdateDependencies {
  updater: AppUpdater
  version: string
  isPackaged: boolean
  broadcast: Broadcast
  quitting: { isQuitting: boolean; saveHistoryBeforeQuit(): Promise<void> }
  killAllTerminals(): Promise<void>
}

/** Checks for updates, downloads and installs them when the person asks, and keeps every window informed. */
export function registerUpdates(requests: WindowRequests, deps: UpdateDependencies): void {
  const { updater, version, quitting } = deps
  let isDownloaded = false
  const send = (status: UpdateStatus) => deps.broadcast('updateStatus', status)

  updater.on('checking', () => {
    console.log('Checking for update...')
    send({ status: 'checking' })
  })
  updater.on('available', found => {
    console.log('Update available:', found)
    send({ status: 'available', version: found })
  })
  updater.on('not-available', () => {
    console.log('Already up to date.')
    send({ status: 'not-available' })
  })
  updater.on('progress', progress => {
    const percent = Math.round(progress)
    console.log('Download progress:', `${percent}%`)
    send({ status: 'downloading', percent })
  })
  updater.on('downloaded', ready => {
    isDownloaded = true
    console.log('Update downloaded:', ready)
    send({ status: 'ready', version: ready })
  })
  updater.on('error', error => {
    console.error('Update error:', error)
    // The application goes on, so a later quit asks about running terminals again.
    quitting.isQuitting = false
    send({ status: 'error', message: error.message })
  })

  requests.handle('checkForUpdate', async (): Promise<UpdateCheck> => {
    if (!deps.isPackaged) return { success: false, error: 'dev-mode', isDev: true }
    console.log('Checking for updates...')
    console.log('Current version:', version)
    try {
      const update = await updater.checkForUpdates()
      console.log('Latest version:', update.version)
      console.log('Update info:', JSON.stringify(update, null, 2))
      const hasUpdate = !!update.version && update.version !== version
      return { success: true, version: hasUpdate ? update.version : version, hasUpdate }
    } catch (error) {
      console.error('Update check error:', error)
      console.error('Error stack:', (error as Error).stack)
      return { success: false, error: (error as Error).message }
    }
  })

  requests.handle('downloadUpdate', async (): Promise<RequestAnswer<'downloadUpdate'>> => {
    try {
      await updater.downloadUpdate()
      return { success: true }
    } catch (error) {
      console.error('Download update error:', error)
      return { success: false, error: (error as Error).message }
    }
  })

  requests.handle('installUpdate', () => {
    if (!isDownloaded) {
      send({ status: 'error', message: 'There is no downloaded update to install' })
      return
    }
    install().catch(error => updater.emit('error', error))
  })

  async function install(): Promise<void> {
    quitting.isQuitting = true
    send({ status: 'installing' })
    await new Promise(resolve => setTimeout(resolve, INSTALL_PAINT_DELAY_MS))
    await quitting.saveHistoryBeforeQuit()
    await deps.killAllTerminals()
    updater.quitAndInstall()
  }
}
