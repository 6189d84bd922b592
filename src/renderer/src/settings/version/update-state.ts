import { create } from 'zustand'
import type { UpdateCheck, UpdateStatus } from '../../../../shared/updates'

/** What the settings show of an update. It outlives them: a download goes on while they are closed. */
export type ShownUpdate = UpdateStatus | { status: 'idle' }

const useStore = create<{ update: ShownUpdate }>(() => ({ update: { status: 'idle' } }))

export const useShownUpdate = () => useStore(({ update }) => update)

const show = (update: ShownUpdate) => useStore.setState({ update })
const fail = (error: Error) => show({ status: 'error', message: error.message })

/** Takes in what the main process tells, until the answered function is called. */
export const followUpdates = () =>
  window.api.onUpdateStatus(status =>
    useStore.setState(({ update }) => ({ update: afterStatus(update, status) })),
  )

/** The window looks for updates by itself now and then, which takes nothing back that was downloaded. */
export function afterStatus(update: ShownUpdate, next: UpdateStatus): ShownUpdate {
  const isSame = next.status === 'available' && update.status === 'ready' && next.version === update.version
  const isDownloading = next.status === 'available' && update.status === 'downloading'
  const hasDownload = update.status === 'ready' || update.status === 'downloading'
  return isSame || isDownloading || (next.status === 'checking' && hasDownload) ? update : next
}

export async function checkForUpdate(): Promise<void> {
  show({ status: 'checking' })
  try {
    show(afterCheck(await window.api.checkForUpdate()))
  } catch (error) {
    fail(error as Error)
  }
}

function afterCheck(answer: UpdateCheck): ShownUpdate {
  if (!answer.success) return { status: 'error', message: answer.isDev ? 'Dev mode' : answer.error }
  return answer.hasUpdate ? { status: 'available', version: answer.version } : { status: 'not-available' }
}

/** How it goes on, the main process tells. */
export function downloadUpdate(): void {
  show({ status: 'downloading', percent: 0 })
  window.api.downloadUpdate().catch(fail)
}

export const installUpdate = () => window.api.installUpdate().catch(fail)
