/*
 * Describes the application's own pages in one table keyed by tab id, from which the tab row's
 * icons and tooltips and the page to render are looked up. Each page's module is imported inside a
 * function given to `laterPart`, so it isn't loaded along with this table. Ids outside the table
 * are answered with a fallback.
 */
import { Columns3, Monitor, Puzzle, Repeat, Waypoints } from 'lucide-react'
import type { ComponentType } from 'react'
import {
  BOARD_TAB_ID,
  isAppPageTab,
  LOOP_TAB_ID,
  MAP_TAB_ID,
  MONITOR_TAB_ID,
  PLUGINS_TAB_ID,
} from '../../../../shared/organisation/page-tab-ids'
import { laterPart } from '../../ui/later-part'
import { computerWord } from '../../ui/mac'
import type { PageProps } from '../../ui/page/page'

interface AppPage {
  /**
   * `OpenPages` prefers this title to the one stored with the tab.
   */
  title: string
  /** Follows the title in the tooltip of its tab. */
  description: string
  icon: ComponentType<{ size: number }>
  Page: ComponentType<PageProps>
}

/** The application's own pages. A new one is listed here; its tab, its place and its keys follow. */
export const APP_PAGES: Readonly<Record<string, AppPage | undefined>> = {
  [BOARD_TAB_ID]: {
    title: 'Board',
    description: 'every session as a card',
    icon: Columns3,
    Page: laterPart(() => import('../../board/board-page'), 'BoardPage'),
  },
  [MAP_TAB_ID]: {
    title: 'Map',
    description: 'who opened whom',
    icon: Waypoints,
    Page: laterPart(() => import('../../map/map-page'), 'MapPage'),
  },
  [LOOP_TAB_ID]: {
    title: 'Loop',
    description: 'promoted /loop terminals and Autocron jobs',
    icon: Repeat,
    Page: laterPart(() => import('../../loops/loop-page'), 'LoopPage'),
  },
  [MONITOR_TAB_ID]: {
    title: 'System Monitor',
    description: `this ${computerWord}'s CPU, memory, disk and queues`,
    icon: Monitor,
    Page: laterPart(() => import('../../system-monitor/system-monitor-page'), 'SystemMonitorPage'),
  },
  [PLUGINS_TAB_ID]: {
    title: 'Plugins',
    description: 'install, browse and turn plugins on or off',
    icon: Puzzle,
    Page: laterPart(() => import('../../plugins/plugins-page'), 'PluginsPage'),
  },
}

/**
 * Ids without an entry, such as those of plugins' pages, share the icon of the Plugins page.
 */
export const pageIcon = (id: string) => APP_PAGES[id]?.icon ?? Puzzle

/**
 * The board's tab reads “Board — every session as a card”. An application id without an entry gets
 * its bare title.
 */
export function pageTooltip(id: string, title: string): string {
  if (!isAppPageTab(id)) return `${title} — a plugin's page`
  const page = APP_PAGES[id]
  return page ? `${title} — ${page.description}` : title
}
