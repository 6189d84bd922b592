/** One limit of an agent's subscription. */
export interface UsageWindow {
  /** 0 to 100. */
  usedPercent: number
  /** In seconds since the epoch; null when that isn't known. */
  resetsAt: number | null
  windowMinutes: number
  label: UsageLabel
}

export type UsageLabel = '5h' | '7d'

/** What is known of the agents' limits. Each part is there once it was seen; `updatedAt` is in milliseconds. */
export interface UsageSnapshot {
  claude?: {
    fiveHour?: UsageWindow
    sevenDay?: UsageWindow
    /** How full the context is of whichever session told last. */
    contextPercent?: number
    updatedAt: number
  }
  codex?: {
    weekly: UsageWindow
    /** As Codex names it. */
    planType?: string
    updatedAt: number
  }
}

/** A limit of which more is used than the person wants to be told about. */
export interface UsageAlert {
  tool: 'claude' | 'codex'
  label: UsageLabel
  usedPercent: number
  threshold: number
  /** In seconds since the epoch. */
  resetsAt: number | null
}

/** One limit as it is told outside the windows. */
export interface AppUsageWindow {
  usedPercent: number
  /** As ISO 8601 writes it. */
  resetsAt: string | null
}

/** The usage for the phone, and for agents and scripts. */
export interface AppUsage {
  claude?: { fiveHour?: AppUsageWindow; sevenDay?: AppUsageWindow; updatedAt: number }
  codex?: { weekly?: AppUsageWindow; updatedAt: number }
}

/** The Claude Code accounts that the account switcher `oxsw` keeps, with their usage. */
export interface OstrelAccountList {
  accounts: OstrelAccount[]
  codex?: { primary?: AppUsageWindow; secondary?: AppUsageWindow }
  /** In milliseconds since the epoch. */
  readAt: number
}

export interface OstrelAccount {
  /** Its alias, or its e-mail address with most of the name left out. */
  label: string
  active: boolean
  /** In the switcher's own word. */
  status: string
  fiveHour?: AppUsageWindow
  sevenDay?: AppUsageWindow & { projectedExhaustionAt?: string; willLastToReset?: boolean }
  /** How old the figures are. */
  ageSeconds?: number
}
