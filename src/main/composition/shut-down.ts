import { linkCheck } from './agents'
import type { Services } from './services'

/** Whatever works in the background is ended in this way. */
interface Running {
  stop(): void | Promise<void>
}

/** Nobody waits longer than this, such as for a server with open connections. */
const PATIENCE_MS = 5000

/** Ends everything that lives as long as the application, and then installs an update that waits for that. */
export async function shutDown(services: Services): Promise<void> {
  const {
    drafts,
    hooks,
    crons,
    loops,
    apiInputs,
    controlApi,
    phone,
    status,
    usage,
    monitor,
    sessionSyncs,
    organisation,
    chats,
  } = services
  const { terminals, remote, dictation, plugins, desktop, updater } = services
  await stopAll([
    { stop: () => linkCheck(services).noteKnown() },
    crons,
    loops,
    controlApi.server,
    phone.server,
    hooks.bridge,
    status.reported,
    status.poller,
    usage,
    monitor.ports,
    organisation.threadWatch,
    chats,
    sessionSyncs,
    remote,
    terminals.scrollback,
    terminals,
    { stop: () => apiInputs.flush() },
    { stop: () => drafts.saved() },
    { stop: () => dictation.service.end() },
    plugins,
    desktop,
  ])
  updater.installDownloaded()
}

/** What fails or hangs keeps nothing else from ending. */
export async function stopAll(running: Running[], patience = PATIENCE_MS): Promise<void> {
  const stopped = running.map(async one => {
    try {
      await one.stop()
    } catch (error) {
      console.error('[application] Not everything could be ended:', error)
    }
  })
  let timer: NodeJS.Timeout | undefined
  const tooLate = new Promise(resolve => {
    timer = setTimeout(resolve, patience)
  })
  await Promise.race([Promise.all(stopped), tooLate])
  clearTimeout(timer)
}
