import { BOARD_TAB_ID, MAP_TAB_ID } from '../../../../shared/organisation/page-tab-ids'
import { withoutThreadSessions } from '../../../../shared/organisation/relations'
import { sidebarWorkspaceOrder } from '../../../../shared/organisation/sidebar-order'
import { findSession, findWorkspace } from '../../../../shared/records/lists'
import type { ShortcutBinding } from '../../../../shared/records/settings'
import type { CustomTemplate } from '../../../../shared/records/workspaces'
import { type ChatCommand, sendChatCommand } from '../../chat/chat-commands'
import { toggleChecklists } from '../../checklists/panel-open'
import { MEMO_ACTIONS, type MemoAction, memoInReach } from '../../memo/memo-handles'
import { sortedWorkspaces } from '../../model/display-order'
import { handleClearSession, openTerminal } from '../../model/edits/sessions'
import { handleCloseSession, handleEndFromPage } from '../../model/ending/end-sessions'
import { changeModel, readModel, type WindowModel } from '../../model/model'
import { onScreenSessionIds, viewedSessionId } from '../../model/on-screen'
import { handleSelect } from '../../model/select-session'
import { focusSessionNow, showsChat } from '../../model/session-view/input-focus'
import { isDocPaneId } from '../../model/split/split-rules'
import { openAppPage, toggleMapAround } from '../../model/tabs/map-tab'
import { closePageTab } from '../../model/tabs/page-tabs'
import { handleStepTab, handleTabShortcut, type TabAction } from '../../model/tabs/tab-actions'
import { toggleChatView } from '../../session-chat/switch-session-view'
import { toggleSettings } from '../../settings/open-settings'
import { activeShortcuts } from '../../shortcuts/active-shortcuts'
import type { ShortcutAction, WorkingAction } from '../../shortcuts/bindings'
import { keyFromCode, matchShortcut } from '../../shortcuts/platform-keys'
import { isRecordingShortcut } from '../../shortcuts/recording'
import { stepThroughAllSessions } from '../../sidebar/all-sessions/visible-order'
import { requestSidebarSearch } from '../../sidebar/sidebar-state'
import { requestSidebarView } from '../../sidebar/sidebar-view'
import { requestOpenTerminalPath, requestTerminalPage } from '../../terminal/page-events'
import { dialogInFront } from '../../ui/layers/keyboard'
import { showFromHistory } from '../header/session-history-buttons'
import { typingElsewhere, typingInField } from './focus-place'
import { NewTabChord } from './new-tab-chord'
import { type Direction, stepSession, stepWorkspace } from './steps'
import { typeAheadInto, typedAhead } from './type-ahead'

/** Answers the window's shortcuts before the focused element gets the key. */
export function answerShortcuts(): void {
  window.addEventListener('keydown', event => isTaken(event) && take(event), true)
}

function take(event: KeyboardEvent): void {
  event.preventDefault()
  event.stopPropagation()
}

function isTaken(event: KeyboardEvent): boolean {
  if (isRecordingShortcut()) return false
  const table = activeShortcuts()
  const matches = (action: ShortcutAction) => matchShortcut(event, table[action])
  // Held down, it opens one tab.
  if (event.repeat && matches('newSession') && newTab.isWaiting) return true
  if (newTab.press(chordKey(event, table.newSession))) return true
  if (!typingInField(event) && !dialogInFront() && typedAhead(event)) return true
  if (!event.metaKey && !event.ctrlKey && !event.shiftKey && !event.altKey) return false

  if (matches('toggleSettings')) {
    if (!event.repeat) toggleSettings()
    return true
  }
  if (matches('toggleChecklists')) {
    if (!event.repeat && !dialogInFront()) toggleChecklists()
    return true
  }
  if (matches('toggleMemo')) {
    if (!event.repeat) memoForKeys()?.toggle()
    return true
  }
  const model = readModel()
  const sessionId = viewedSessionId(model)
  // With AltGr, the same keys are characters.
  const isCharacter = event.getModifierState('AltGraph')
  const pane = dialogInFront() ? undefined : actionsOf(PANE_ACTIONS).find(matches)
  const isLeftAlone =
    pane && ((isCharacter && CHIPS.includes(pane)) || (IN_CHAT.includes(pane) && typingElsewhere()))
  if (pane && !isLeftAlone && sessionId !== null && model.activePageId === null) {
    if (!event.repeat || !ONCE.includes(pane)) PANE_ACTIONS[pane](sessionId)
    return true
  }
  const memoAction = MEMO_ACTIONS.find(matches)
  if (memoAction && !dialogInFront() && !event.getModifierState('AltGraph')) {
    if (!event.repeat) memoForKeys()?.run(memoAction)
    return true
  }
  if (matches('closeSession')) {
    if (!event.repeat && !dialogInFront()) closeViewedSession()
    return true
  }
  const tabAction = TAB_ACTIONS.find(matches)
  if (tabAction) {
    const isAllowed = tabAction === 'closeTab' || !typingInField(event)
    if (!event.repeat && !dialogInFront() && isAllowed) handleTabShortcut(tabAction)
    return true
  }
  if (typingInField(event) || dialogInFront()) return false
  if (matches('newSession')) return event.repeat || startNewTab()

  const action = actionsOf(ACTIONS).find(matches)
  if (!action) return false
  if (isCharacter && HISTORY_ACTIONS.includes(action)) return false
  if (!event.repeat || !ONCE.includes(action)) ACTIONS[action]()
  return true
}

/** None while something covers the sessions: nobody would see what is done to it. */
const memoForKeys = () => (dialogInFront() || readModel().activePageId !== null ? undefined : memoInReach())

const actionsOf = <Action extends ShortcutAction>(actions: Record<Action, unknown>) =>
  Object.keys(actions) as Action[]

const TAB_ACTIONS: readonly TabAction[] = [
  'toggleTabPin',
  'closeTab',
  'closeOtherTabs',
  'closeTabsToRight',
  'closeAllTabs',
]

const HISTORY_ACTIONS: readonly ShortcutAction[] = ['sessionHistoryBack', 'sessionHistoryForward']
/** The chips under a chat that leave out a part of it. */
const CHIPS: readonly ShortcutAction[] = ['chatOnlyMine', 'chatHideAgents']
/** A field beside the session may have its own use for these keys. */
const IN_CHAT: readonly ShortcutAction[] = ['findInChat', ...CHIPS]
/** Held down, these act once. */
const ONCE: readonly ShortcutAction[] = [
  ...HISTORY_ACTIONS,
  ...CHIPS,
  'toggleChatView',
  'toggleRelated',
  'viewFolders',
  'viewList',
  'viewTree',
  'toggleSidebar',
  'revealInFinder',
  'openInEditor',
]

/** The key that follows New Tab. With Shift still held from that shortcut, a digit is one all the same. */
function chordKey({ key, code, shiftKey }: KeyboardEvent, { modifiers }: ShortcutBinding): string {
  return (shiftKey && modifiers.includes('shift') && keyFromCode(code)) || key
}

/** What also works from a field beside the session. */
const PANE_ACTIONS = {
  toggleChatView,
  focusChatInput: focusSessionNow,
  scrollPaneUp: (sessionId: string) => askChat(sessionId, 'pageUp') || requestTerminalPage(sessionId, -1),
  scrollPaneDown: (sessionId: string) => askChat(sessionId, 'pageDown') || requestTerminalPage(sessionId, 1),
  toggleDictation: (sessionId: string) => askChat(sessionId, 'dictation'),
  findInChat: (sessionId: string) => askChat(sessionId, 'find'),
  chatOnlyMine: (sessionId: string) => askChat(sessionId, 'onlyMine'),
  chatHideAgents: (sessionId: string) => askChat(sessionId, 'hideAgents'),
} satisfies Partial<Record<ShortcutAction, (sessionId: string) => unknown>>

/** Answers whether a chat has heard it. */
const askChat = (sessionId: string, command: ChatCommand) =>
  showsChat(sessionId) && sendChatCommand(sessionId, command)

type OtherAction = Exclude<
  WorkingAction,
  | 'toggleSettings'
  | 'toggleChecklists'
  | 'toggleMemo'
  | 'newSession'
  | 'closeSession'
  | MemoAction
  | TabAction
  | keyof typeof PANE_ACTIONS
>

/** Where two have the same keys, the first one answers. */
const ACTIONS: Record<OtherAction, () => unknown> = {
  viewFolders: () => requestSidebarView('folders'),
  viewList: () => requestSidebarView('list'),
  viewTree: () => (readModel().settings.showSessionTree ?? true) && requestSidebarView('tree'),
  openBoard: () => openAppPage(BOARD_TAB_ID, 'Board'),
  openMap: () => openAppPage(MAP_TAB_ID, 'Map'),
  toggleRelated: toggleMapAround,
  nextSession: () => (readModel().splitLayout ? goToPane(1) : goToSession(1)),
  prevSession: () => (readModel().splitLayout ? goToPane(-1) : goToSession(-1)),
  sessionHistoryBack: () => showFromHistory('back'),
  sessionHistoryForward: () => showFromHistory('forward'),
  nextTab: () => handleStepTab(1),
  prevTab: () => handleStepTab(-1),
  nextWorkspace: () => goToWorkspace(1),
  prevWorkspace: () => goToWorkspace(-1),
  nextSplitPane: () => goToPane(1),
  prevSplitPane: () => goToPane(-1),
  toggleSidebar: () => changeModel(({ isSidebarOpen }) => ({ isSidebarOpen: !isSidebarOpen })),
  searchSessions: requestSidebarSearch,
  // Behind a page, nobody would see what is lost.
  clearSession: () => readModel().activePageId === null && withViewedSession(handleClearSession),
  renameSession: () =>
    withViewedSession(sessionId =>
      window.dispatchEvent(new CustomEvent('rename-session-request', { detail: { sessionId } })),
    ),
  revealInFinder: () => withViewedSession(sessionId => requestOpenTerminalPath(sessionId, 'finder')),
  openInEditor: () => withViewedSession(sessionId => requestOpenTerminalPath(sessionId, 'editor')),
}

const newTab = new NewTabChord(
  () => window.api.getTemplates(),
  (workspaceId: string, template?: CustomTemplate) => {
    const opening = openTerminal(workspaceId, template)
    // A split keeps the new session out of sight, and a template's command is typed first.
    if (!template && readModel().splitLayout === null) void typeAheadInto(opening)
  },
)

function startNewTab(): boolean {
  const { activeWorkspaceId } = readModel()
  if (activeWorkspaceId !== null) newTab.start(activeWorkspaceId)
  return activeWorkspaceId !== null
}

function withViewedSession(act: (sessionId: string) => void): void {
  const sessionId = viewedSessionId(readModel())
  if (sessionId !== null) act(sessionId)
}

function closeViewedSession(): void {
  const model = readModel()
  const entry = findSession(model.workspaces, viewedSessionId(model))
  if (model.activePageId !== null) closePeekOrPage(model, model.activePageId)
  else if (entry) void handleCloseSession(entry.workspace.id, entry.session.id)
}

/** A session that a page shows beside itself goes first. */
function closePeekOrPage({ pagePeeks, workspaces }: WindowModel, pageId: string): void {
  const peeked = findSession(workspaces, pagePeeks[pageId] ?? null)
  if (peeked) void handleEndFromPage(peeked.workspace.id, peeked.session.id)
  else closePageTab(pageId)
}

/** What the sidebar lists, in its order. */
function navigationWorkspaces(model: WindowModel) {
  const { showWorktrees = true, showPlayground = true } = model.settings
  const listed = sidebarWorkspaceOrder(sortedWorkspaces(model), model.folders, showWorktrees, showPlayground)
  const hidden = listed.flatMap(({ sessions }) => sessions.filter(session => session.hidden))
  return withoutThreadSessions(listed, new Set(hidden.map(session => session.id)), onScreenSessionIds(model))
}

/** Goes to the next pane of the split, around both ends, and takes the keyboard along. */
function goToPane(direction: Direction): void {
  const { splitLayout, activeSplitIndex } = readModel()
  const ids = splitLayout?.sessionIds ?? []
  const id = ids.at((activeSplitIndex + direction) % ids.length)
  if (id === undefined) return
  changeModel({ activeSplitIndex: ids.indexOf(id) })
  if (isDocPaneId(id)) document.querySelector<HTMLElement>(`[data-doc-pane="${CSS.escape(id)}"]`)?.focus()
  else focusSessionNow(id)
}

function goToSession(direction: Direction): void {
  if (stepThroughAllSessions(direction)) return
  const model = readModel()
  // The one on screen may be of a kind that the sidebar doesn't show.
  const workspace =
    findWorkspace(navigationWorkspaces(model), model.activeWorkspaceId) ??
    findWorkspace(sortedWorkspaces(model), model.activeWorkspaceId)
  const entry = stepSession(workspace, viewedSessionId(model), direction)
  if (entry) handleSelect(entry.workspace, entry.session)
}

function goToWorkspace(direction: Direction): void {
  const model = readModel()
  const entry = stepWorkspace(navigationWorkspaces(model), model.activeWorkspaceId, direction)
  if (entry) handleSelect(entry.workspace, entry.session)
}
