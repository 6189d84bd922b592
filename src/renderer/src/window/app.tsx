/*
 * Picks one of two root components when the module loads, and lays out the main window. The frame
 * is drawn at once, under a busy overlay while `sessionsRestored` is false. When that flag turns
 * true the overlay goes, the sidebar is told to show its rows, and a short timer starts, after
 * which the later parts are loaded and their dialogs get a slot.
 */
import { useDeferredValue, useEffect, useState } from 'react'
import { useWindow } from '../model/model'
import { Sidebar } from '../sidebar/sidebar'
import { Boundary } from '../ui/boundary'
import { loadLaterParts } from '../ui/later-part'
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

/** The first terminal gets its prompt while nothing else is loaded. */
const PROMPT_COMES_FIRST_MS = 200

/** The whole window. */
export const App = isMainAppWindow ? MainWindow : FullscreenTerminalView

function MainWindow() {
  const isSidebarOpen = useWindow(model => model.isSidebarOpen)
  const isSplit = useWindow(model => model.splitLayout !== null)
  const isRestored = useWindow(model => model.sessionsRestored)
  // The initial value false holds even if the sessions are already back on the first render. The
  // rows then come in a deferred render of lower priority, so the rest of the window doesn't wait
  // for them.
  const showsRows = useDeferredValue(isRestored, false)
  const mayLoadMore = useLaterParts(isRestored)
  return (
    <>
      <div className={styles.window} data-split={isSplit}>
        {isSidebarOpen && (
          <Boundary>
            <Sidebar onShowSessions={showSessions} showsRows={showsRows} />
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
      {mayLoadMore && <Slot name="laterDialogs" />}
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

/** Loads what the first picture can do without. Answers whether that has begun. */
function useLaterParts(isRestored: boolean): boolean {
  const [hasBegun, setHasBegun] = useState(false)
  useEffect(() => {
    if (!isRestored) return
    const timer = setTimeout(() => {
      // Set before the loading has finished: true means begun, so the `laterDialogs` slot can be
      // on the page while its parts are still on their way.
      setHasBegun(true)
      void loadLaterParts()
    }, PROMPT_COMES_FIRST_MS)
    // Unmounting within the 200 ms cancels the timer, and nothing is loaded.
    return () => clearTimeout(timer)
  }, [isRestored])
  return hasBegun
}
