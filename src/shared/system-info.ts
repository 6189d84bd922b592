/** One reading of the machine that everything runs on. Texts are ready to be shown. */
export interface SystemInfo {
  cpu: {
    model: string
    count: number
    usage: CpuShares
    /** How busy each core is, in percent; empty when that can't be told. */
    perCore: number[]
    /** Such as "10 cores (8 P + 2 E)". */
    coreSummary: string
  }
  memory: { totalGB: string; usedGB: string; freeGB: string; usagePercent: number }
  /** Each "-" when the disk can't be read; the percentage is written with its sign. */
  disk: { total: string; used: string; available: string; usagePercent: string }
  /** Null for a machine without one. */
  battery: BatteryInfo | null
  uptime: { formatted: string; seconds: number }
  terminal: {
    activeSessionCount: number
    workspaceCount: number
    workingCount: number
    waitingCount: number
  }
}

/** In percent. `total` is what is busy. */
export interface CpuShares {
  user: number
  sys: number
  idle: number
  total: number
}

export interface BatteryInfo {
  percent: number
  status: 'charging' | 'discharging' | 'charged' | 'unknown'
  powerSource: 'AC' | 'Battery'
}
