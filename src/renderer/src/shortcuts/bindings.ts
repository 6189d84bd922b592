/*
 * Holds the table of actions that can have a shortcut and works out which chord each of them has.
 * Chords are written as short strings and turned into bindings once, when the module loads.
 * platformShortcuts then replaces those that collide with terminal programs outside macOS, and
 * effectiveShortcuts lays the stored bindings over the result. An action without keys stays in the
 * table with an empty code. Chords are compared by code and modifiers, not by the key that is
 * shown.
 */
import type { ShortcutBinding, ShortcutModifier } from '../../../shared/records/settings'
import { fileManagerWords, isMac } from '../ui/mac'

export const SHORTCUT_GROUP_NAMES = {
  navigation: 'Navigation',
  tabs: 'Tabs',
  splitView: 'Split View',
  search: 'Search',
  ui: 'UI',
  actions: 'Actions',
  memo: 'Memo',
  chat: 'Chat View',
  views: 'Views',
} as const

/**
 * Taken from the names above, so a row can't use a group that has no name there.
 */
export type ShortcutGroup = keyof typeof SHORTCUT_GROUP_NAMES

/**
 * One row of the table below, from which an action's default binding and its texts are taken.
 */
interface Shortcut {
  group: ShortcutGroup
  /** The modifiers, then the key. */
  chord: string
  /** Only when the key is shown as another one than is matched. */
  key?: string
  /** The chord outside macOS, where the usual one belongs to the terminal or the desktop, also once Shift is held. */
  besidePrograms?: string
  label: string
  /**
   * Also the second line of the action's tooltip, unless the caller gives another or none.
   */
  description: string
}

/**
 * The parts of a chord are separated by single spaces, with the key last. An empty chord leaves
 * the action unbound until the person gives it keys. No two chords may be the same, neither on
 * macOS nor in the table for other platforms, or one press would stand for two actions. Stored
 * overrides are found by these names, so an override under an old name no longer reaches a renamed
 * action.
 */
const SHORTCUTS = {
  nextSession: {
    group: 'navigation',
    chord: 'mod ]',
    besidePrograms: 'mod PageDown',
    label: 'Next Session',
    description: 'Switch to the next session in sidebar order',
  },
  prevSession: {
    group: 'navigation',
    chord: 'mod [',
    besidePrograms: 'mod PageUp',
    label: 'Previous Session',
    description: 'Switch to the previous session in sidebar order',
  },
  sessionHistoryBack: {
    group: 'navigation',
    chord: 'mod alt [',
    label: 'Session History Back',
    description: "Go back to the session shown before, like a browser (the header's ‹)",
  },
  sessionHistoryForward: {
    group: 'navigation',
    chord: 'mod alt ]',
    label: 'Session History Forward',
    description: "Go forward again through the sessions shown (the header's ›)",
  },
  nextTab: {
    group: 'tabs',
    chord: 'mod shift .',
    key: '>',
    label: 'Next Tab',
    description: 'Switch to the next tab in the tab row',
  },
  prevTab: {
    group: 'tabs',
    chord: 'mod shift ,',
    key: '<',
    label: 'Previous Tab',
    description: 'Switch to the previous tab in the tab row',
  },
  toggleTabPin: {
    group: 'tabs',
    chord: 'mod shift p',
    label: 'Keep Tab Open / Unpin',
    description: 'Keep the preview tab on screen, or make a kept one a preview again',
  },
  closeTab: {
    group: 'tabs',
    chord: 'mod shift w',
    label: 'Close Tab',
    description: 'Close the tab on screen — its session keeps running',
  },
  closeOtherTabs: {
    group: 'tabs',
    chord: '',
    label: 'Close Other Tabs',
    description: 'Close every tab but the one on screen',
  },
  closeTabsToRight: {
    group: 'tabs',
    chord: '',
    label: 'Close Tabs to the Right',
    description: 'Close the tabs right of the one on screen',
  },
  closeAllTabs: {
    group: 'tabs',
    chord: '',
    label: 'Close All Tabs',
    description: 'Close every tab — the sessions keep running',
  },
  nextWorkspace: {
    group: 'navigation',
    chord: 'mod shift ]',
    label: 'Next Workspace',
    description: 'Switch to the next workspace',
  },
  prevWorkspace: {
    group: 'navigation',
    chord: 'mod shift [',
    label: 'Previous Workspace',
    description: 'Switch to the previous workspace',
  },
  nextSplitPane: {
    group: 'splitView',
    chord: 'mod alt ArrowDown',
    besidePrograms: 'mod `',
    label: 'Next Split Pane',
    description: 'Focus next pane in split view',
  },
  prevSplitPane: {
    group: 'splitView',
    chord: 'mod alt ArrowUp',
    besidePrograms: 'mod shift `',
    label: 'Previous Split Pane',
    description: 'Focus previous pane in split view',
  },
  toggleSidebar: {
    group: 'ui',
    chord: 'mod b',
    label: 'Toggle Sidebar',
    description: 'Show or hide the sidebar',
  },
  toggleSettings: {
    group: 'ui',
    chord: 'mod ,',
    label: 'Toggle Settings',
    description: 'Open or close settings',
  },
  fileSearch: {
    group: 'search',
    chord: 'mod p',
    besidePrograms: 'mod alt p',
    label: 'File Search',
    description: 'Search files by name',
  },
  contentSearch: {
    group: 'search',
    chord: 'mod shift f',
    label: 'Content Search',
    description: 'Search inside file contents',
  },
  searchSessions: {
    group: 'search',
    chord: 'mod shift s',
    label: 'Search Sessions',
    description: 'Search projects and sessions in the sidebar',
  },
  newSession: {
    group: 'actions',
    chord: 'mod t',
    label: 'New Tab',
    description: 'Create a new terminal tab',
  },
  closeSession: {
    group: 'actions',
    chord: 'mod w',
    besidePrograms: 'mod alt w',
    label: 'Close Session',
    description: 'End the current session and go to the tab beside it',
  },
  clearSession: {
    group: 'actions',
    chord: 'mod k',
    label: 'Clear Terminal',
    description: 'Clear terminal scrollback buffer',
  },
  renameSession: {
    group: 'actions',
    chord: 'mod r',
    label: 'Rename Tab',
    description: 'Rename the current tab',
  },
  toggleMemo: {
    group: 'memo',
    chord: 'mod j',
    besidePrograms: 'mod alt j',
    label: 'Toggle Memo',
    description: 'Open or close session memo',
  },
  toggleRelated: {
    group: 'actions',
    chord: 'mod shift l',
    label: 'Map — Around This Session',
    description: 'Open the Map tab around this session (its related sessions), or go back to the session',
  },
  toggleChecklists: {
    group: 'actions',
    chord: 'mod shift j',
    label: 'Checklists',
    description: 'Open or close the checklist panel in the header',
  },
  revealInFinder: {
    group: 'actions',
    chord: 'mod shift o',
    label: fileManagerWords().reveal,
    description: fileManagerWords().description,
  },
  openInEditor: {
    group: 'actions',
    chord: 'mod shift e',
    label: 'Open in Editor',
    description: 'Open the selected path in the editor, or the session folder',
  },
  memoNewPage: {
    group: 'memo',
    chord: 'mod alt n',
    label: 'New Memo Page',
    description: 'Add a page to the memo (opens it if closed)',
  },
  memoPrevPage: {
    group: 'memo',
    chord: 'mod alt ArrowLeft',
    besidePrograms: 'mod alt PageUp',
    label: 'Previous Memo Page',
    description: 'Show the previous memo page',
  },
  memoNextPage: {
    group: 'memo',
    chord: 'mod alt ArrowRight',
    besidePrograms: 'mod alt PageDown',
    label: 'Next Memo Page',
    description: 'Show the next memo page',
  },
  memoDeletePage: {
    group: 'memo',
    chord: 'mod alt Backspace',
    label: 'Delete Memo Page',
    description: 'Delete the page shown — press twice when it has text',
  },
  memoCopyPage: {
    group: 'memo',
    chord: 'mod alt c',
    label: 'Copy Memo Page',
    description: 'Copy the page shown to the clipboard',
  },
  toggleChatView: {
    group: 'chat',
    chord: 'mod shift m',
    label: 'Terminal / Chat',
    description: 'Switch the session between its terminal and its chat',
  },
  focusChatInput: {
    group: 'chat',
    chord: 'mod shift i',
    label: 'Focus Message Box',
    description: "Put the cursor in the chat's message box (the terminal in Terminal view)",
  },
  scrollPaneUp: {
    group: 'chat',
    chord: 'mod shift PageUp',
    label: 'Scroll Up a Page',
    description: 'Scroll the chat (or the terminal) up a page, keeping one line',
  },
  scrollPaneDown: {
    group: 'chat',
    chord: 'mod shift PageDown',
    label: 'Scroll Down a Page',
    description: 'Scroll the chat (or the terminal) down a page, keeping one line',
  },
  toggleDictation: {
    group: 'chat',
    chord: 'mod shift d',
    label: 'Dictate',
    description: "Start or stop speech to text in the chat's message box (macOS). It types; you send",
  },
  findInChat: {
    group: 'chat',
    chord: 'mod f',
    // It acts in chats only, and there is no program.
    besidePrograms: 'mod f',
    label: 'Find in Chat',
    description: 'Find words in the chat on screen — Enter for the next match, Esc to close',
  },
  chatOnlyMine: {
    group: 'chat',
    chord: 'mod alt m',
    label: 'Only My Messages',
    description: 'Show only what you sent in the chat on screen, or the whole chat again (the Mine chip)',
  },
  chatHideAgents: {
    group: 'chat',
    chord: 'mod alt g',
    label: "Hide Agents' Messages",
    description: 'Hide or show what other sessions sent, in every chat (the Agents chip)',
  },
  viewFolders: {
    group: 'views',
    chord: 'mod 1',
    label: 'Folders View',
    description: 'Show sessions under their workspace folders in the sidebar (opens the sidebar)',
  },
  viewList: {
    group: 'views',
    chord: 'mod 2',
    label: 'List View',
    description: 'Show every session as a list in the sidebar (opens the sidebar)',
  },
  viewTree: {
    group: 'views',
    chord: 'mod 3',
    label: 'Tree View',
    description: 'Show each session under the session that opened it (needs Show Session Tree)',
  },
  openBoard: {
    group: 'views',
    chord: 'mod 4',
    label: 'Board Tab',
    description: 'Open the Board tab, or bring it to the front',
  },
  openMap: {
    group: 'views',
    chord: 'mod 5',
    label: 'Map Tab',
    description: 'Open the Map tab on all sessions, or bring it to the front',
  },
} satisfies Record<string, Shortcut>

/**
 * satisfies checks the rows but keeps their literal names, so a new row is an action at once.
 */
export type ShortcutAction = keyof typeof SHORTCUTS
/**
 * The type promises a binding for each action. At run time, a table from effectiveShortcuts can
 * also hold stored names that are no actions.
 */
export type ShortcutTable = Readonly<Record<ShortcutAction, ShortcutBinding>>

/** Every action in the order of the settings. */
export const SHORTCUT_ACTIONS = Object.keys(SHORTCUTS) as ShortcutAction[]

/**
 * The same objects under a narrower type: readers get no chord from here, because the one in force
 * may differ.
 */
export const SHORTCUT_LABELS: Readonly<
  Record<ShortcutAction, Pick<Shortcut, 'label' | 'description' | 'group'>>
> = SHORTCUTS

/**
 * The empty code is what marks an action without keys; matching and formatting test just that.
 * Several actions share this one object, so it must not be changed. It has to stand above
 * DEFAULT_SHORTCUTS, which reads it while the module loads.
 */
export const UNBOUND: ShortcutBinding = { key: '', modifiers: [], code: '' }

/** As on macOS, where no chord takes a key from the programs in the terminals. */
export const DEFAULT_SHORTCUTS = Object.fromEntries(
  SHORTCUT_ACTIONS.map(action => [action, defaultBinding(SHORTCUTS[action])]),
) as ShortcutTable

/**
 * Turns a row's chord into a binding. "mod shift ." with the key ">" gives the modifiers mod and
 * shift and the code ".", shown as ">". Without a key of its own, a single letter is shown in
 * upper case: "mod b" has the code "b" and the key "B". Longer names such as PageUp stay as they
 * are.
 */
function defaultBinding({ chord, key }: Shortcut): ShortcutBinding {
  if (chord === '') return UNBOUND
  const modifiers = chord.split(' ')
  // Takes the key off the end, which leaves just the modifiers in the array. There is always a
  // last part, since split gives at least one.
  const code = modifiers.pop()!
  return {
    key: key ?? (code.length === 1 ? code.toUpperCase() : code),
    modifiers: modifiers as ShortcutModifier[],
    code,
  }
}

/**
 * The defaults of a platform. Outside macOS, Control with a letter or a bracket belongs to the programs in the
 * terminals: such a chord takes Shift as well there, or another one where Shift makes it that of another action.
 */
export function platformShortcuts(mac = isMac): ShortcutTable {
  // The mac argument exists beside isMac so that either table can be had on any platform, as the
  // tests do.
  if (mac) return DEFAULT_SHORTCUTS
  const bindings = SHORTCUT_ACTIONS.map(action => [action, besidePrograms(action)])
  return Object.fromEntries(bindings)
}

/**
 * Gives an action's binding outside macOS. A default that needs no change is handed on as the same
 * object, and effectiveShortcuts relies on that identity to tell which defaults differ from those
 * of macOS.
 */
function besidePrograms(action: ShortcutAction): ShortcutBinding {
  // The annotation widens the row to Shortcut. satisfies keeps each row's own type, and those
  // without besidePrograms would not let it be read.
  const { besidePrograms: chord }: Shortcut = SHORTCUTS[action]
  const binding = DEFAULT_SHORTCUTS[action]
  // The row's key comes along in the spread, so a row with both fields would show that key for
  // this chord too. No row has both.
  if (chord) return defaultBinding({ ...SHORTCUTS[action], chord })
  // toggleSidebar goes from "mod b" to mod, shift and b this way. It only works while no other
  // action has the chord with Shift: "mod w" would become that of closeTab, which is why
  // closeSession names another one. Digits, commas and chords with more modifiers pass unchanged.
  return belongsToPrograms(binding) ? { ...binding, modifiers: ['mod', 'shift'] } : binding
}

/** Outside macOS: what shells and the programs in them have used for longer than there are windows. */
export const belongsToPrograms = ({ modifiers, code }: ShortcutBinding) =>
  modifiers.join() === 'mod' && /^[a-z[\]]$/i.test(code)

/** macOS goes to the application's next window with these. They were defaults once, and "Reset all" stored them. */
const isKeptByMac = ({ modifiers, code }: ShortcutBinding) => code === '`' && modifiers.includes('mod')

/** Lays the person's bindings over the defaults. A default gives way to any binding that holds its chord. */
export function effectiveShortcuts(
  overrides: Readonly<Record<string, ShortcutBinding>> | null | undefined,
  mac = isMac,
): ShortcutTable {
  // Three steps follow: stored bindings that don't fit the platform are dropped, defaults whose
  // chord is taken are unbound, and the remaining stored bindings go on top.
  const defaults = platformShortcuts(mac)
  // Settings that were brought along from macOS may name every action. They don't take the programs' keys here.
  const isForeign = (action: ShortcutAction, binding: ShortcutBinding) =>
    mac
      ? isKeptByMac(binding)
      : defaults[action] !== DEFAULT_SHORTCUTS[action] && isSameChord(binding, DEFAULT_SHORTCUTS[action])
  // An empty code passes, as it is how an action is left without keys. Outside macOS, a stored
  // "mod b" for toggleSidebar is dropped, being the macOS default where another applies, while
  // "mod y" stays. For a name that is no action both defaults are undefined and thus equal, so
  // isSameChord is never reached with undefined.
  const own = Object.fromEntries(
    Object.entries(overrides ?? {}).filter(
      ([action, binding]) => !binding.code || !isForeign(action as ShortcutAction, binding),
    ),
  )
  // Bindings under names that are no actions count as well and still take their chord from a
  // default.
  const taken = Object.values(own).filter(binding => binding.code)
  // Stored bindings are held against the defaults only, not against each other, so two of them may
  // share a chord. On macOS, "mod b" stored for toggleMemo leaves toggleSidebar unbound.
  const free = SHORTCUT_ACTIONS.map(action => {
    const binding = defaults[action]
    return [action, taken.some(other => isSameChord(other, binding)) ? UNBOUND : binding]
  })
  // The stored bindings must come last. An override that equals its action's own default has just
  // unbound that default, and gets the chord back here.
  return { ...Object.fromEntries(free), ...own }
}

/**
 * Leaves out key, which is only for show. Upper and lower case of the code and the order of the
 * modifiers make no difference. With equal lengths, checking one direction is enough as long as no
 * modifier is listed twice. Two unbound bindings count as the same.
 */
export function isSameChord(a: ShortcutBinding, b: ShortcutBinding): boolean {
  return (
    a.code.toLowerCase() === b.code.toLowerCase() &&
    a.modifiers.length === b.modifiers.length &&
    a.modifiers.every(modifier => b.modifiers.includes(modifier))
  )
}
