/*
 * Maps each shortcut action to what it does and to the conditions under which it counts. The table
 * is built once, when the module loads, so its entries read the model at the moment of the key
 * press and not before. Most session actions go through `inView`, which supplies the viewed
 * session's id, and chat commands go on through `askChat`. Some entries choose by the state of the
 * window: next and previous session step through the panes while there is a split, and the tree
 * view is requested unless its setting is false.
 */
import { BOARD_TAB_ID, MAP_TAB_ID } from '../../../../shared/organisation/page-tab-ids'
import { type ChatCommand, sendChatCommand } from '../../chat/chat-commands'
import { checklistsAreOpen, toggleChecklists } from '../../checklists/panel-open'
import { openFileSearch } from '../../files/search/search-state'
import { type MemoAction, memoInReach } from '../../memo/memo-handles'
import { handleClearSession } from '../../model/edits/sessions'
import { changeModel, readModel } from '../../model/model'
import { viewedSessionId } from '../../model/on-screen'
import { focusSessionNow, hasJustCome, showsChat } from '../../model/session-view/input-focus'
import { openAppPage, toggleMapAround } from '../../model/tabs/map-tab'
import { handleStepTab, handleTabShortcut } from '../../model/tabs/tab-actions'
import { toggleChatView } from '../../session-chat/switch-session-view'
import { toggleSettings } from '../../settings/open-settings'
import type { ShortcutAction } from '../../shortcuts/bindings'
import { requestSidebarSearch } from '../../sidebar/sidebar-state'
import { requestSidebarView } from '../../sidebar/sidebar-view'
import { requestOpenTerminalPath, requestTerminalPage } from '../../terminal/page-events'
import { dialogInFront } from '../../ui/layers/keyboard'
import { showFromHistory } from '../header/session-history-buttons'
import { renameSession } from '../tab-row/rename-session'
import { closeViewedSession } from './close-viewed'
import { goToPane, goToSession, goToWorkspace } from './go-to'
import { startNewTab } from './new-tab'

/**
 * Describes one action for whoever handles the keys. The optional fields only state conditions:
 * `run` doesn't check them itself, so calling it directly bypasses them.
 */
export interface KeyAction {
  /**
   * The result may be anything, which lets entries be short expressions such as `a && b` or a call
   * that happens to return something.
   */
  run(): unknown
  /** Held down, it acts again and again. */
  repeats?: true
  /** What must be in sight, and not behind a page. */
  needs?: 'session' | 'chat' | 'terminal'
  /** Fields that leave it its keys: every one, or only those within sessions, such as a chat's search. */
  fields?: 'all' | 'session'
  /** Whether it acts though something lies over the window. */
  actsOver?: () => boolean
}

/** What the keys of each action do, and where they count. Of two with the same keys, the first one answers. */
export const KEY_ACTIONS: Readonly<Record<ShortcutAction, KeyAction>> = {
  toggleSettings: { run: toggleSettings, fields: 'all', actsOver: () => true },
  toggleMemo: { run: () => memoInReach()?.toggle(), needs: 'session', fields: 'all' },
  toggleChecklists: {
    run: toggleChecklists,
    fields: 'all',
    // With the checklists open, the same keys must be able to close them again. A dialog in front
    // takes that away, and with the checklists closed the action doesn't reach through other
    // layers.
    actsOver: () => checklistsAreOpen() && !dialogInFront(),
  },

  toggleChatView: { run: inView(toggleChatView), needs: 'session', fields: 'all' },
  focusChatInput: { run: inView(focusSessionNow), needs: 'session', fields: 'all' },
  scrollPaneUp: { run: inView(id => scroll(id, -1)), repeats: true, needs: 'session', fields: 'all' },
  scrollPaneDown: { run: inView(id => scroll(id, 1)), repeats: true, needs: 'session', fields: 'all' },
  toggleDictation: { run: inView(id => askChat(id, 'dictation')), needs: 'chat', fields: 'all' },
  findInChat: { run: inView(id => askChat(id, 'find')), needs: 'chat', fields: 'session' },
  chatOnlyMine: { run: inView(id => askChat(id, 'onlyMine')), needs: 'chat', fields: 'session' },
  chatHideAgents: { run: inView(id => askChat(id, 'hideAgents')), needs: 'chat', fields: 'session' },

  memoNewPage: inMemo('memoNewPage'),
  memoPrevPage: inMemo('memoPrevPage'),
  memoNextPage: inMemo('memoNextPage'),
  memoDeletePage: inMemo('memoDeletePage'),
  memoCopyPage: inMemo('memoCopyPage'),

  closeSession: { run: closeViewedSession, fields: 'all' },
  toggleTabPin: { run: () => handleTabShortcut('toggleTabPin') },
  closeTab: { run: () => handleTabShortcut('closeTab'), fields: 'all' },
  closeOtherTabs: { run: () => handleTabShortcut('closeOtherTabs') },
  closeTabsToRight: { run: () => handleTabShortcut('closeTabsToRight') },
  closeAllTabs: { run: () => handleTabShortcut('closeAllTabs') },
  newSession: { run: startNewTab },

  viewFolders: { run: () => requestSidebarView('folders') },
  viewList: { run: () => requestSidebarView('list') },
  viewTree: { run: () => (readModel().settings.showSessionTree ?? true) && requestSidebarView('tree') },
  openBoard: { run: () => openAppPage(BOARD_TAB_ID, 'Board') },
  openMap: { run: () => openAppPage(MAP_TAB_ID, 'Map') },

  nextSession: { run: () => (readModel().splitLayout ? goToPane(1) : goToSession(1)), repeats: true },
  prevSession: { run: () => (readModel().splitLayout ? goToPane(-1) : goToSession(-1)), repeats: true },
  sessionHistoryBack: { run: () => showFromHistory('back') },
  sessionHistoryForward: { run: () => showFromHistory('forward') },
  nextTab: { run: () => handleStepTab(1), repeats: true },
  prevTab: { run: () => handleStepTab(-1), repeats: true },
  nextWorkspace: { run: () => goToWorkspace(1), repeats: true },
  prevWorkspace: { run: () => goToWorkspace(-1), repeats: true },
  nextSplitPane: { run: () => goToPane(1), repeats: true },
  prevSplitPane: { run: () => goToPane(-1), repeats: true },

  fileSearch: { run: () => openFileSearch('files'), fields: 'session' },
  contentSearch: { run: () => openFileSearch('content'), fields: 'session' },
  toggleSidebar: { run: () => changeModel(({ isSidebarOpen }) => ({ isSidebarOpen: !isSidebarOpen })) },
  searchSessions: { run: requestSidebarSearch },
  toggleRelated: { run: toggleMapAround },
  clearSession: { run: inView(id => hasJustCome(id) || handleClearSession(id)), needs: 'terminal' },
  renameSession: { run: inView(renameSession) },
  revealInFinder: { run: inView(id => requestOpenTerminalPath(id, 'finder')) },
  openInEditor: { run: inView(id => requestOpenTerminalPath(id, 'editor')) },
}

/** Acts on the session in view, if there is one. */
function inView(act: (sessionId: string) => unknown): () => void {
  // Returns a function instead of acting at once: the table is filled at load, and the session in
  // view is a different one by the time a key is pressed.
  return () => {
    const sessionId = viewedSessionId(readModel())
    // Without a session the key does nothing. The result of `act` is dropped, so an `||` inside it
    // only decides what runs: in `clearSession`, a true `hasJustCome(id)` keeps
    // `handleClearSession` from being called.
    if (sessionId !== null) act(sessionId)
  }
}

/**
 * Gives the memo's page actions the same conditions, so that they can't drift apart. The memo is
 * looked up at each press, and if none is in reach nothing happens.
 */
function inMemo(action: MemoAction): KeyAction {
  return { run: () => memoInReach()?.run(action), needs: 'session', fields: 'all' }
}

/** Answers whether a chat has heard it. */
const askChat = (sessionId: string, command: ChatCommand) =>
  showsChat(sessionId) && sendChatCommand(sessionId, command)

/**
 * Asks the chat first and the terminal only if no chat took the command. For `scrollPaneUp` the
 * direction is -1: a session that shows its chat is sent "pageUp", while for one that doesn't,
 * `askChat` is false and the terminal gets the request with -1.
 */
const scroll = (sessionId: string, direction: -1 | 1) =>
  askChat(sessionId, direction === 1 ? 'pageDown' : 'pageUp') || requestTerminalPage(sessionId, direction)
