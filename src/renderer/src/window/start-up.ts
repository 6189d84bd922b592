import type { AppSettings } from '../../../shared/records/settings'
import { setActiveShortcuts } from '../shortcuts/active-shortcuts'
import { startRemoteSessionStates } from '../sidebar/remote/remote-states'
import { setScreenStatusOptions } from '../sidebar/status/screen-status'
import { answerShortcuts } from './keyboard/dispatcher'
import { applyAfterLoad } from './model/during-load'
import { changeModel, follow } from './model/model'
import { followPushedEvents } from './pushed-events'
import { reportToMainProcess } from './reports'
import { restoreSessionTabs } from './session-tabs'
import { trackSessionInputFocus } from './session-view/input-focus'
import { isMainAppWindow } from './window-mode'

/** Fills the window's model and keeps it current for as long as the page lives. */
export async function startWindow(): Promise<void> {
  trackSessionInputFocus()
  followPushedEvents()
  reportToMainProcess()
  startRemoteSessionStates()
  follow(({ settings }) => settings, applySettings)
  if (isMainAppWindow) answerShortcuts()
  await loadModel()
  await restoreSessionTabs()
  changeModel({ sessionsRestored: true })
}

/** Some stores keep what they need of the settings, for the many rows and buttons that read it there. */
function applySettings(settings: AppSettings): void {
  setActiveShortcuts(settings.keyboard?.['shortcuts'] as Parameters<typeof setActiveShortcuts>[0])
  setScreenStatusOptions({
    markUnseenDone: settings.markUnseenDone ?? true,
    statusSummary: (settings.statusSummary as boolean | undefined) ?? true,
    summarizeBranches: settings.summarizeCollapsedBranches ?? true,
  })
}

/** However it ends, the window can be used afterwards. */
async function loadModel(): Promise<void> {
  const settings = window.api.getSettings()
  settings
    .then(settings => settings && changeModel({ settings }))
    .catch(error => console.error('Failed to load settings:', error))

  try {
    const showWorktrees = (await settings.catch(() => null))?.showWorktrees ?? true
    if (showWorktrees) await syncWorktrees()
    const workspaces = await window.api.getWorkspaces()
    changeModel({ workspaces })
    changeModel({ folders: await window.api.getFolders() })
  } catch (error) {
    console.error('Failed to load workspaces:', error)
  }
  applyAfterLoad()
}

/** Worktrees may have come and gone since the last run; without git the stored ones are shown. */
async function syncWorktrees(): Promise<void> {
  try {
    const answer = await window.api.syncWorktreeWorkspaces()
    if (!answer.success) console.error('[startup-sync]', answer.error)
  } catch (error) {
    console.error('[startup-sync]', error)
  }
}
