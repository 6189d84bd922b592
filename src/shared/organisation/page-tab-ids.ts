export const BOARD_TAB_ID = 'app:board'
export const MAP_TAB_ID = 'app:map'
export const MONITOR_TAB_ID = 'app:monitor'
export const PLUGINS_TAB_ID = 'app:plugins'
export const LOOP_TAB_ID = 'app:loop'

/** The pages that show what every session is doing: while one is open, the main process keeps reading it. */
export const APP_PAGE_TABS_WITH_STATUS = ['board', 'map'] as const

export const STATUS_TAB_NAMES: Readonly<
  Record<string, (typeof APP_PAGE_TABS_WITH_STATUS)[number] | undefined>
> = { [BOARD_TAB_ID]: 'board', [MAP_TAB_ID]: 'map' }

/** Every other page tab shows a plugin and has its id. */
export const isAppPageTab = (id: string) => id.startsWith('app:')
