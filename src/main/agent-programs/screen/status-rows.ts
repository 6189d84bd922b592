import { rowsUnderLowestRule } from './input-box'

/** Shells and agents that Claude Code runs in the background. */
export interface BackgroundCounts {
  shells: number
  agents: number
}

const MODE_ROW = /^\s*(?:⏵⏵|⏸)\s*(.+?)\s+on\b/
const MODE_WORDS: Record<string, string> = {
  'bypass permissions': 'bypass',
  'plan mode': 'plan',
  'auto mode': 'auto',
}

const BACKGROUND_SHELLS = /(?:^|[·\s])(\d+)\s+shells?\b/
const BACKGROUND_AGENTS = /(?:^|[·←\s])(\d+)\s+(?:background\s+)?agents?\b/

/** The agent's mode as its status rows name it, or null. */
export function screenAgentMode(rows: readonly string[]): string | null {
  for (const row of rowsUnderLowestRule(rows) ?? []) {
    const words = MODE_ROW.exec(row)?.[1]?.toLowerCase()
    if (words !== undefined) return MODE_WORDS[words] ?? words
  }
  return null
}

/** What runs in the background by the agent's status rows, or null when nothing does. */
export function screenBackground(rows: readonly string[]): BackgroundCounts | null {
  const statusRows = rowsUnderLowestRule(rows) ?? []
  const shells = largestCount(statusRows, BACKGROUND_SHELLS)
  const agents = largestCount(statusRows, BACKGROUND_AGENTS)
  return shells > 0 || agents > 0 ? { shells, agents } : null
}

function largestCount(rows: readonly string[], pattern: RegExp): number {
  return Math.max(0, ...rows.map(row => Number(pattern.exec(row)?.[1] ?? 0)))
}
