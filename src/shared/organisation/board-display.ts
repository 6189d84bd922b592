export type BoardGroup = 'lead' | 'status'

/** What cards and lanes show, by default and under both groupings. */
const DEFAULTS = {
  statusIcon: true,
  lastLine: true,
  agentLogo: true,
  time: true,
  subDone: true,
  sessionId: false,
  leadName: false,
  tags: false,
  workspace: false,
  progressBar: true,
  counts: true,
}

export type BoardDisplay = Record<keyof typeof DEFAULTS, boolean>
export const BOARD_DISPLAY_KEYS = Object.keys(DEFAULTS) as readonly (keyof BoardDisplay)[]

/** In lanes the lead is in sight anyway. */
export const defaultBoardDisplay = (group: BoardGroup): BoardDisplay => ({
  ...DEFAULTS,
  leadName: group === 'status',
})

export const boardDisplayStorageKey = (group: BoardGroup): string => `board-display-${group}`

/** Reads what a window stored; whatever can't be used has its default. */
export function parseBoardDisplay(raw: string | null, group: BoardGroup): BoardDisplay {
  const display = defaultBoardDisplay(group)
  const stored = readObject(raw)
  for (const key of BOARD_DISPLAY_KEYS) {
    const value = stored[key]
    if (typeof value === 'boolean') display[key] = value
  }
  return display
}

export const parseBoardGroup = (raw: string | null): BoardGroup => (raw === 'status' ? 'status' : 'lead')

function readObject(raw: string | null): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(raw ?? '')
    return typeof value === 'object' && value !== null && !Array.isArray(value) ? { ...value } : {}
  } catch {
    return {}
  }
}
