import type { AppSettings } from '../../../shared/records/settings'
import { followGettingStarted } from '../first-run/getting-started'
import { showWelcome } from '../first-run/welcome'
import { followDrafts } from '../model/drafts'
import { applyAfterLoad } from '../model/during-load'
import { storedWorkspaceOrder } from '../model/edits/orders'
import { refreshWorkspacesFromStore } from '../model/edits/workspaces'
import { changeModel, follow, readModel, type WindowModel } from '../model/model'
import { viewedSessionId } from '../model/on-screen'
import { followPlugins } from '../model/plugins/plugin-places'
import { startRemoteSessionStates } from '../model/pushed/remote-states'
import { setScreenStatusOptions } from '../model/pushed/screen-status'
import { followHistory } from '../model/session-history'
import {
  setActiveSplitSession,
  takeKeyboard,
  trackSessionInputFocus,
} from '../model/session-view/input-focus'
import { followDocPanes } from '../model/split/doc-panes'
import { followEndedPanes } from '../model/split/split'
import { followPageTabs } from '../model/tabs/page-tabs'
import { readStoredTabs, restoreSessionTabs } from '../model/tabs/session-tabs'
import { followUpdates } from '../settings/version/update-state'
import { setActiveShortcuts } from '../shortcuts/active-shortcuts'
import { loadTerminalFont } from '../terminal/emulator'
import { loadGpuDrawing } from '../terminal/gpu-rendering'
import { dropWhatIsThrown, takeDragsAnywhere } from '../ui/drop-target'
import { answerGridKeys } from './grid/grid-keys'
import { answerShortcuts } from './keyboard/dispatcher'
import { keepMiddlePressesFromPasting } from './middle-press'
import { followPushedEvents } from './pushed-events'
import { reportToMainProcess } from './reports'
import { tellOfUncaughtFailures } from './uncaught-failures'
import { isMainAppWindow } from './window-mode'

/** Fills the window's model and keeps it current for as long as the page lives. */
export async function startWindow(): Promise<void> {
  tellOfUncaughtFailures()
  trackSessionInputFocus()
  keepMiddlePressesFromPasting()
  followPushedEvents()
  reportToMainProcess()
  startRemoteSessionStates()
  follow(({ settings }) => settings, applySettings)
  if (isMainAppWindow) followScreen()
  else answerGridKeys()

  // Everything is read before anything is shown: each session on screen starts a terminal, and what is asked for
  // after that waits behind them all.
  const storedTabs = isMainAppWindow ? readStoredTabs() : null
  const [records, tabs] = await Promise.all([
    readRecords(),
    storedTabs,
    loadTerminalFont(),
    loadGpuDrawing(),
    followDrafts(),
  ])
  changeModel(records)
  applyAfterLoad()
  if (tabs) restoreSessionTabs(tabs)
  changeModel({ sessionsRestored: true })
  void takeOverWorktrees()
}

async function takeOverWorktrees(): Promise<void> {
  if (followsWorktrees() && (await syncWorktrees())) await refreshWorkspacesFromStore()
}

/** What only a window with a screen of its own to arrange needs. */
function followScreen(): void {
  answerShortcuts()
  takeDragsAnywhere()
  dropWhatIsThrown()
  followEndedPanes()
  followDocPanes()
  followPageTabs()
  followPlugins()
  followHistory()
  followGettingStarted()
  followUpdates()
  follow(model => (model.splitLayout ? viewedSessionId(model) : null), setActiveSplitSession)
  follow(viewedSessionId, id => id !== null && takeKeyboard(id))
}

/** Some stores keep what they need of the settings, for the many rows and buttons that read it there. */
function applySettings(settings: AppSettings): void {
  setActiveShortcuts(settings.keyboard?.shortcuts)
  setScreenStatusOptions({
    markUnseenDone: settings.markUnseenDone ?? true,
    statusSummary: settings.statusSummary ?? true,
    summarizeBranches: settings.summarizeCollapsedBranches ?? true,
  })
}

/** What can't be read is left out, so that the window can be used however this ends. */
async function readRecords(): Promise<Partial<WindowModel>> {
  const [, lacksWorktrees, workspaces, folders] = await Promise.all([
    readSettings(),
    window.api.lacksWorktrees().catch(notRead),
    window.api.getWorkspaces().catch(notRead),
    window.api.getFolders().catch(notRead),
  ])
  const records = { workspaceOrder: storedWorkspaceOrder(), ...(folders && { folders }) }
  // Git may take its time, so the sessions are shown first. But a shell can't start in a folder that is gone.
  const isOutdated = lacksWorktrees && followsWorktrees() && (await syncWorktrees())
  const current = isOutdated ? await window.api.getWorkspaces().catch(notRead) : workspaces
  return { ...records, ...(current && { workspaces: current }) }
}

const notRead = (error: unknown) => console.error('Failed to load workspaces:', error)

async function readSettings(): Promise<void> {
  try {
    const settings = await window.api.getSettings()
    if (settings) changeModel({ settings })
    if (settings && !settings.hasCompletedOnboarding && isMainAppWindow) showWelcome()
  } catch (error) {
    console.error('Failed to load settings:', error)
  }
}

/** The main window wouldn't hear of what another one changes. */
const followsWorktrees = () => isMainAppWindow && (readModel().settings.showWorktrees ?? true)

/** Answers whether worktrees have come or gone since the last run; without git the stored ones are shown. */
async function syncWorktrees(): Promise<boolean> {
  try {
    const answer = await window.api.syncWorktreeWorkspaces()
    if (answer.success) return Object.values(answer.data).some(count => count > 0)
    console.error('[startup-sync]', answer.error)
  } catch (error) {
    console.error('[startup-sync]', error)
  }
  return false
}
