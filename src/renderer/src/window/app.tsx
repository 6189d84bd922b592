import { useWindow } from '../model/model'
import { Sidebar } from '../sidebar/sidebar'
import { Boundary } from '../ui/boundary'
import { BusyOverlay } from '../ui/layers/busy-overlay'
import { Tooltips } from '../ui/layers/tooltips'
import { HandoffNoticeToast } from '../ui/notices/handoff-notice'
import { Toasts } from '../ui/notices/toast'
import styles from './app.module.css'
import { ConfirmationDialog } from './confirmation-dialog'
import { FullscreenTerminalView } from './grid/fullscreen-terminal-view'
import { Header } from './header/header'
import { SessionArea } from './session-area/session-area'
import { SessionCatalog } from './session-catalog'
import { showSessions } from './show-sessions'
import { Slot } from './slots'
import { TabRow } from './tab-row/tab-row'
import { WaitingNews } from './waiting-news'
import { isMainAppWindow } from './window-mode'

/** The whole window. */
export const App = isMainAppWindow ? MainWindow : FullscreenTerminalView

function MainWindow() {
  const isSidebarOpen = useWindow(model => model.isSidebarOpen)
  const isSplit = useWindow(model => model.splitLayout !== null)
  const isRestored = useWindow(model => model.sessionsRestored)
  return (
    <>
      <div className={styles.window} data-split={isSplit}>
        {isSidebarOpen && (
          <Boundary>
            <Sidebar onShowSessions={showSessions} />
          </Boundary>
        )}
        <main className={styles.panel}>
          <Boundary>
            <Header />
          </Boundary>
          <Boundary>
            <TabRow />
          </Boundary>
          <SessionArea />
          <Slot name="statusBar" />
        </main>
      </div>
      <Slot name="dialogs" />
      <ConfirmationDialog />
      <Toasts>
        <HandoffNoticeToast />
      </Toasts>
      <Tooltips />
      <SessionCatalog />
      <WaitingNews />
      {!isRestored && <BusyOverlay title="Restoring sessions…" />}
    </>
  )
}
