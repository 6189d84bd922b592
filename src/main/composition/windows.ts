/*
 * Puts together the application's windows and the object that governs quitting, each of which
 * reaches the other parts through small functions. Nothing listens until `start` is called: it
 * sets the menu, attends to opened windows and ties closing, quitting and activation together. The
 * last visible window isn't simply closed where that would end the application; the close is
 * stopped and a quit is asked for instead.
 */
import type { Screen } from '../../platform/screen'
import { readLogo } from '../application/logo'
import { applicationMenu } from '../application/menu'
import { PluginFrameClose } from '../application/plugin-frame-close'
import { Quitting } from '../application/quitting'
import { ApplicationWindows } from '../application/windows'
import { storedSettings } from '../records/store'
import type { CronService } from '../schedule/cron-service'
import type { Services } from './services'

export interface Windows {
  application: ApplicationWindows
  quitting: Quitting
  /** To be called before the first window opens. */
  start(): void
}

interface WindowNeeds
  extends Pick<
    Services,
    'app' | 'desktop' | 'store' | 'messages' | 'terminals' | 'sessionSyncs' | 'status' | 'chats'
  > {
  /**
   * A function, because the service is fetched only when history is saved, not while the windows
   * are composed.
   */
  crons(): CronService
}

/** The windows, the menu, and what becomes of the terminals when the application is to end. */
export function composeWindows({
  app,
  desktop,
  store,
  messages,
  terminals,
  sessionSyncs,
  status,
  chats,
  crons,
}: WindowNeeds): Windows {
  const pluginFrameClose = new PluginFrameClose()
  const application = new ApplicationWindows({
    layer: () => desktop.windows,
    mainPlace: desktop.mainPlace,
    gridPlace: desktop.gridPlace,
    pluginFrameClose,
    openAddress: address => desktop.openers.openAddress(address),
    // Looked up at each call, so a change in the settings holds for windows that are already open.
    linkSchemes: () => storedSettings(store).terminalLinkSchemes,
    recordEvent: (event, detail) => terminals.eventLog.recordApp(event, detail),
    clearPageTabs: status.clearPageTabs,
    nudgeScreenStatus: () => status.poller.nudge(),
  })
  const quitting = new Quitting({
    terminals: terminals.host,
    waitingMessages: () => chats.waitingCount(),
    // Drafts and background work are noted first, one after the other. The two slower steps then
    // run side by side, and if either fails the whole saving fails.
    saveHistory: async () => {
      chats.keepTypedDrafts()
      crons().noteBackground()
      await Promise.all([terminals.scrollback.saveDirty(), sessionSyncs.look()])
    },
    goOn: () => chats.dropTypedDrafts(),
    ask: options => desktop.dialogs.messageBox(options),
    // Behind the "^C" that the terminal shows.
    tellTerminal: text => process.stdout.write(`\n${text}\n`),
    // A getter, since `hasGivenUp` can change later; a plain property would keep the value from
    // the moment of composing.
    get isUnattended() {
      return app.isUnattended || desktop.windows.hasGivenUp
    },
    logo: () => readLogo(app.paths.resources),
    quit: () => app.quit(),
    showTray: (tooltip, onClick) => desktop.showTray(tooltip, onClick),
    removeTray: () => desktop.removeTray(),
    windows: () => desktop.windows.all(),
    hasMainWindow: () => application.mainWindow !== null,
    createWindow: () => application.createWindow(),
  })

  const start = () => {
    desktop.menu.set(
      applicationMenu({
        applicationName: app.identity.name,
        isMac: app.isMac,
        mainWindow: () => application.mainWindow,
        pluginFrameClose,
      }),
    )
    // On a Mac the application outlives its windows. In background mode it is meant to run without
    // them, and once it is quitting it needs no second quit.
    const endsWithLastWindow = () => !quitting.isBackgroundMode && !quitting.isQuitting && !app.isMac
    desktop.windows.on('opened', window => {
      messages.attend(window)
      window.on('before-close', request => {
        // A hidden one, such as schedules open, is of no use to the person.
        const isLast = !desktop.windows.all().some(other => other !== window && other.isVisible)
        // With the main window visible and another one hidden, closing the main window counts as
        // closing the last. With two visible windows the first one closes as usual.
        if (!isLast || !endsWithLastWindow()) return
        // What becomes of the terminals is asked while the window still stands.
        request.stop()
        // Leads to 'before-quit' and so to `quitting.beforeQuit`. Once `isQuitting` is true, the
        // check above lets the window close without stopping it again.
        app.quit()
      })
    })
    // Covers windows that went away without a stopped close, such as a hidden one that was the
    // last left.
    desktop.windows.on('all-closed', () => endsWithLastWindow() && app.quit())
    app.on('before-quit', quitting.beforeQuit)
    app.on('activate', screen => void comeForward(screen))
  }

  /** Chosen in the dock, or started again while it runs. */
  const comeForward = async (screen?: Screen) => {
    // Comes before the window is looked up, so what is read below is the state after the move.
    if (screen) await desktop.comeTo(screen)
    const { mainWindow } = application
    // Background mode is asked about first, as leaving it is up to `quitting`, whether or not
    // there is a main window.
    if (quitting.isBackgroundMode) await quitting.showFromBackground()
    else if (mainWindow) await application.bringMainWindowForward()
    else await application.createWindow()
  }

  return { application, quitting, start }
}
