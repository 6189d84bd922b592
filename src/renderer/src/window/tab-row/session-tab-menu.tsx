/*
 * Draws the context menu of one session tab and routes each choice to where it is carried out.
 * Renaming goes back to the caller; labels, split view and ending the session go straight to their
 * own modules; pinning and closing pass through `actOnTab` with the session's id. What is shown or
 * greyed out is computed on each render from the tab's preview state, the order of the tabs and
 * the split, so the menu keeps no state of its own.
 */
import { Columns2, Pencil, Pin, PinOff, SquareX, Tag, Trash2, X } from 'lucide-react'
import { tabsToClose } from '../../../../shared/organisation/session-tabs'
import { endFromTab } from '../../model/ending/end-sessions'
import { addToSplit, sideBySideBlocked } from '../../model/split/split'
import { canMakePreview } from '../../model/tabs/session-tabs'
import { actOnTab, type TabAction } from '../../model/tabs/tab-actions'
import { requestEditSessionLabels } from '../../session-parts/labels/labels-host'
import { useShortcutEntry, useShortcutHint } from '../../shortcuts/active-shortcuts'
import { Menu, MenuItem, MenuRule } from '../../ui/layers/menu'
import type { MenuPoint } from '../../ui/layers/menu-point'
import type { SessionTabEntry } from './session-tab'

interface SessionTabMenuProps {
  at: MenuPoint
  /**
   * `isPreview` decides whether Keep Open is offered. Ending the session takes the whole entry,
   * whereas labels, split and the tab actions take only the id.
   */
  tab: SessionTabEntry
  /** All tabs of sessions, in order. */
  tabIds: readonly string[]
  onRename(): void
  /**
   * Goes to `Menu` as its way to close. Close Tab doesn't call it but acts on the tab.
   */
  onClose(): void
}

export function SessionTabMenu({ at, tab, tabIds, onRename, onClose }: SessionTabMenuProps) {
  const { id, name } = tab.session
  // Its result is spread before `onChoose` in the items that use it, so the handler written there
  // wins over a prop of the same name.
  const entryOf = useShortcutEntry()
  const hint = useShortcutHint()
  // Returns a handler instead of acting at once, since `act('closeTab')` is evaluated while the
  // menu renders. Keep Open and Unpin both pass `toggleTabPin`; which of them is drawn depends on
  // `isPreview` and `canMakePreview`.
  const act = (action: TabAction) => () => actOnTab(action, id)
  // This list and the next only disable their items when empty. The closing itself gets the action
  // and the id, not these lists.
  const others = tabsToClose(tabIds, id, 'others')
  const toTheRight = tabsToClose(tabIds, id, 'right')
  // Null when nothing stands in the way, else the reason, which replaces the item's tooltip while
  // it is disabled.
  const blocked = sideBySideBlocked(id)
  return (
    <Menu kind="session-tab" label={name} at={at} width={192} onClose={onClose}>
      <MenuItem
        icon={<Pencil size={14} />}
        data-tab-menu-item="rename"
        title={hint('Rename the session', 'renameSession', false)}
        {...entryOf('renameSession')}
        onChoose={onRename}
      >
        Rename…
      </MenuItem>
      <MenuItem
        icon={<Tag size={14} />}
        data-tab-menu-item="labels"
        title="What the session is for (shown as its icon) and tags beside its name"
        onChoose={() => requestEditSessionLabels(id)}
      >
        Role & Tags…
      </MenuItem>
      <MenuRule />
      {tab.isPreview && (
        <>
          <MenuItem
            icon={<Pin size={14} />}
            data-tab-menu-item="keep-open"
            title="Keep this tab — the next session you open gets a tab of its own"
            {...entryOf('toggleTabPin')}
            onChoose={act('toggleTabPin')}
          >
            Keep Open
          </MenuItem>
          <MenuRule />
        </>
      )}
      {canMakePreview(id) && (
        <>
          <MenuItem
            icon={<PinOff size={14} />}
            data-tab-menu-item="make-preview"
            title="Make this a preview tab again — the next session you open takes its place"
            {...entryOf('toggleTabPin')}
            onChoose={act('toggleTabPin')}
          >
            Unpin
          </MenuItem>
          <MenuRule />
        </>
      )}
      <MenuItem
        icon={<X size={14} />}
        data-tab-menu-item="close"
        title="Close the tab — the session keeps running"
        {...entryOf('closeTab')}
        onChoose={act('closeTab')}
      >
        Close Tab
      </MenuItem>
      <MenuItem
        icon={<SquareX size={14} />}
        data-tab-menu-item="close-others"
        disabled={others.length === 0}
        {...entryOf('closeOtherTabs')}
        onChoose={act('closeOtherTabs')}
      >
        Close Other Tabs
      </MenuItem>
      <MenuItem
        icon={<SquareX size={14} />}
        data-tab-menu-item="close-right"
        disabled={toTheRight.length === 0}
        {...entryOf('closeTabsToRight')}
        onChoose={act('closeTabsToRight')}
      >
        Close Tabs to the Right
      </MenuItem>
      <MenuItem
        icon={<SquareX size={14} />}
        data-tab-menu-item="close-all"
        {...entryOf('closeAllTabs')}
        onChoose={act('closeAllTabs')}
      >
        Close All Tabs
      </MenuItem>
      <MenuRule />
      <MenuItem
        icon={<Columns2 size={14} />}
        data-tab-menu-item="side-by-side"
        disabled={blocked !== null}
        title={blocked ?? 'Show it beside the session on screen (split view)'}
        onChoose={() => addToSplit(id)}
      >
        Open Side by Side
      </MenuItem>
      <MenuRule />
      <MenuItem
        danger
        icon={<Trash2 size={14} />}
        data-tab-menu-item="end-session"
        title={hint('End the session and close its tab', 'closeSession', false)}
        {...entryOf('closeSession')}
        onChoose={() => endFromTab(tab)}
      >
        End Session
      </MenuItem>
    </Menu>
  )
}
