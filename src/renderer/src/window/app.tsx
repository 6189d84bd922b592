import { useWindow } from '../model/model'
import { Sidebar } from '../sidebar/sidebar'
import { BusyOverlay } from '../ui/layers/busy-overlay'
import { Tooltips } from '../ui/layers/tooltips'
import { HandoffNoticeToast } from '../ui/notices/handoff-notice'
import { Toasts } from '../ui/notices/toast'
import styles from './app.module.css'
import { ConfirmationDialog } from './confirmation-dialog'
import { Header } from './header/header'
import { SessionArea } from './session-area/session-area'
import { Slot } from './slots'

/** The whole window. */
export function App() {
  const isSidebarOpen = useWindow(model => model.isSidebarOpen)
  const isRestored = useWindow(model => model.sessionsRestored)
  return (
    <>
      <div className={styles.window}>
        {isSidebarOpen && <Sidebar />}
        <main className={styles.panel}>
          <Header />
          <Slot name="tabRow" />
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
      {!isRestored && <BusyOverlay title="Restoring sessions…" />}
    </>
  )
}
