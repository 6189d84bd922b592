/*
 * Shows session tabs and page tabs as one row and lets them be moved by dragging or with the arrow
 * keys. The two lists are merged into a row, which the rendering, the keyboard steps and the drop
 * position all index. Both ways of moving end in arrange, which splits the new row again and
 * stores session order and page places separately. The name being edited lives in a store shared
 * with other code, while the open menu and the drop mark are local state.
 */
import { type DragEvent, type KeyboardEvent, useEffect, useMemo, useRef, useState } from 'react'
import { moveInTabRow, splitTabRow, type TabRowEntry, tabRow } from '../../../../shared/organisation/tab-row'
import { useWindow } from '../../model/model'
import { viewedSessionId } from '../../model/on-screen'
import { arrangePageTabs, type PageTabRecord } from '../../model/tabs/page-tabs'
import { moveTab } from '../../model/tabs/session-tabs'
import { dropTarget } from '../../ui/drop-target'
import { returnKeyboard } from '../../ui/layers/keyboard'
import { type MenuPoint, menuPointOf } from '../../ui/layers/menu-point'
import { scrollSideways } from '../../ui/scroll-sideways'
import { TabList, Tabs } from '../../ui/tab'
import { PageTab } from './page-tab'
import { renameTab, useRenamedTab } from './rename-session'
import { SessionTab, type SessionTabEntry } from './session-tab'
import styles from './session-tab-bar.module.css'
import { SessionTabMenu } from './session-tab-menu'

const TAB_DRAG_TYPE = 'application/x-orvane-tab'

interface SessionTabBarProps {
  tabs: readonly SessionTabEntry[]
  pages: readonly PageTabRecord[]
  isCompact: boolean
}

/** The tabs of sessions and pages in one row that can be put in order by hand. */
export function SessionTabBar({ tabs, pages, isCompact }: SessionTabBarProps) {
  const activePageId = useWindow(model => model.activePageId)
  // Null while a page is in front, so that a session tab and a page tab aren't marked active
  // together.
  const activeId = useWindow(model => (model.activePageId === null ? viewedSessionId(model) : null))
  const row = useMemo(
    () =>
      tabRow(
        tabs.map(({ session }) => session.id),
        pages.map(({ pluginId, slot }) => ({ id: pluginId, slot })),
      ),
    [tabs, pages],
  )
  const list = useActiveInSight(activePageId ?? activeId, row)
  const { dropIndex, dragProps, rowProps } = useTabDrag(row, pages)
  const [menu, setMenu] = useState<{ id: string; at: MenuPoint } | null>(null)
  const renamingId = useRenamedTab(({ id }) => id)
  const menuTab = tabs.find(({ session }) => session.id === menu?.id)
  // A tab that comes back begins anew.
  if (menu && !menuTab) setMenu(null)
  // Clearing the shared store is a side effect and has to wait for the effect below, unlike the
  // menu, which is this component's own state and may be set while rendering.
  const isRenamingGone = renamingId !== null && tabs.every(({ session }) => session.id !== renamingId)
  useEffect(() => {
    if (isRenamingGone) renameTab(null)
  }, [isRenamingGone])

  // dropIndex runs from 0 to row.length. In a row of three, 3 means behind the last tab, which no
  // tab has as its index, so the tab at index 2 is marked 'after' instead.
  const dropMark = (index: number) => ({
    'data-drop':
      dropIndex === index
        ? 'before'
        : dropIndex === row.length && index === row.length - 1
          ? 'after'
          : undefined,
  })
  return (
    <Tabs
      ref={list}
      isCompact={isCompact}
      onWheel={scrollSideways}
      onKeyDown={event => stepThroughTabs(event, row, pages)}
      {...rowProps}
    >
      <TabList label="Open sessions" ids={row.map(({ id }) => id)} />
      {row.map(({ kind, id }, index) => {
        const common = { className: styles.tab, ...dragProps(id), ...dropMark(index) }
        if (kind === 'page') {
          // The row is built from these same pages and tabs, which is why both lookups count on a
          // match.
          const { title } = pages.find(({ pluginId }) => pluginId === id)!
          return <PageTab key={id} id={id} title={title} isActive={id === activePageId} {...common} />
        }
        return (
          <SessionTab
            key={id}
            tab={tabs.find(({ session }) => session.id === id)!}
            isActive={id === activeId}
            isRenaming={id === renamingId}
            onRename={isRenaming => renameTab(isRenaming ? id : null)}
            onContextMenu={event => setMenu({ id, at: menuPointOf(event) })}
            {...common}
          />
        )
      })}
      <span className={styles.filler} />
      {menu && menuTab && (
        <SessionTabMenu
          at={menu.at}
          tab={menuTab}
          tabIds={tabs.map(({ session }) => session.id)}
          onRename={() => renameTab(menu.id)}
          onClose={() => setMenu(null)}
        />
      )}
    </Tabs>
  )
}

/** The arrow keys go from tab to tab; with Alt, they take the tab along. */
function stepThroughTabs(
  event: KeyboardEvent<HTMLElement>,
  row: TabRowEntry[],
  pages: readonly PageTabRecord[],
): void {
  // Any other key gives undefined and ends at the check below.
  const by = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
  const tabs = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')]
  // Gives -1 when the key was pressed in something other than a tab, so the arrows keep their
  // usual effect there.
  const index = tabs.indexOf(event.target as HTMLElement)
  // There is no wrapping: at the first tab, row[-1] is undefined, as is row[row.length] beyond the
  // last. Using one index for both lists requires the tabs on the page to stand in the order of
  // the row.
  if (!by || index < 0 || !row[index + by] || event.ctrlKey || event.metaKey || event.shiftKey) return
  event.preventDefault()
  if (event.altKey) arrange(row, pages, row[index]!, index + by)
  else tabs[index + by]!.focus()
}

/** Keeps the tab of what is in front in sight, whatever changes in the row or about its size. */
function useActiveInSight(activeId: string | null, row: readonly TabRowEntry[]) {
  const list = useRef<HTMLDivElement>(null)
  // Joined into a string so that the effect compares the order itself; a new row array with the
  // same ids doesn't run it again.
  const order = row.map(({ id }) => id).join()
  // biome-ignore lint/correctness/useExhaustiveDependencies: each change may have moved it out of sight
  useEffect(() => {
    const show = () =>
      list.current!.querySelector('[data-active]')?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    // An observer also reports once when it begins to observe, so this does the first scroll as
    // well as those after a change of size.
    const observer = new ResizeObserver(show)
    observer.observe(list.current!)
    return () => observer.disconnect()
  }, [activeId, order])
  return list
}

function useTabDrag(row: TabRowEntry[], pages: readonly PageTabRecord[]) {
  /** The place in the row before which the tab would land. */
  const [dropIndex, setDropIndex] = useState<number | null>(null)
  const rowProps = dropTarget({
    // While a drag is under way the browser reveals only the types of its data, not the data, so
    // the tab's own type has to tell it from other drags.
    accepts: ({ dataTransfer }) => dataTransfer.types.includes(TAB_DRAG_TYPE),
    onOver: event => setDropIndex(dropIndexAt(event)),
    onLeave: () => setDropIndex(null),
    onDrop: event => {
      const id = event.dataTransfer.getData(TAB_DRAG_TYPE)
      const from = row.findIndex(entry => entry.id === id)
      const to = dropIndexAt(event)
      // The target was counted with the dragged tab still in the row, and taking it out moves all
      // behind it up by one. In A B C D, dropping A before D gives from 0 and to 3, so it lands at
      // 2: B C A D. An id that isn't in this row gives -1 and is ignored.
      if (from >= 0) arrange(row, pages, row[from]!, to > from ? to - 1 : to)
    },
  })
  const dragProps = (id: string) => ({
    draggable: true,
    onDragStart: ({ dataTransfer }: DragEvent) => {
      dataTransfer.setData(TAB_DRAG_TYPE, id)
      dataTransfer.effectAllowed = 'move'
    },
    // Also runs when a drag is cancelled, so no drop mark stays behind.
    onDragEnd: (event: DragEvent<HTMLElement>) => {
      setDropIndex(null)
      event.currentTarget.querySelector<HTMLElement>('[role="tab"]')!.blur()
      returnKeyboard(null)
    },
  })
  return { dropIndex, rowProps, dragProps }
}

/** Before the first tab whose middle lies to the right of the pointer. */
function dropIndexAt({ currentTarget, clientX }: DragEvent): number {
  // Takes both kinds of tab but not the filler, so that positions here match those in the row.
  const tabs = [...currentTarget.querySelectorAll('[data-session-tab], [data-page-tab]')]
  // For a tab at 100 that is 80 wide the middle is 140: a pointer at 139 lands before it, one at
  // 140 goes on to the next tab.
  const index = tabs.findIndex(tab => {
    const { left, width } = tab.getBoundingClientRect()
    return clientX < left + width / 2
  })
  return index < 0 ? tabs.length : index
}

/** Puts a tab into its new place, and page tabs beside their new neighbours. */
function arrange(
  row: TabRowEntry[],
  pages: readonly PageTabRecord[],
  dragged: TabRowEntry,
  toIndex: number,
): void {
  const moved = moveInTabRow(row, dragged.id, toIndex)
  // A page that is being dragged isn't free, even if it had no slot until now.
  const free = pages.filter(({ slot, pluginId }) => !slot && pluginId !== dragged.id)
  // Sessions need their place among sessions alone: in page, S1, S2 the last has index 2 in the
  // row but 1 in sessionIds.
  const split = splitTabRow(
    moved,
    free.map(({ pluginId }) => pluginId),
  )
  // Also where nothing moved: what was dragged stays open.
  if (dragged.kind === 'session') moveTab(dragged.id, split.sessionIds.indexOf(dragged.id))
  // Page places are stored only if some position now holds another id than before.
  if (moved.some(({ id }, index) => id !== row[index]!.id)) arrangePageTabs(split.pages)
}
