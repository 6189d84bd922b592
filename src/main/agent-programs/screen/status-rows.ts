import type { BackgroundCounts } from '../../../shared/conversation/snapshot'
import { codexLastRows, opencodeBusyRow } from './busy'
import { inputBoxTop, rowsUnderLowestRule } from './input-box'
import { collapseSpaces } from './text'

/** With vim's keys, the way in which they act stands in front, unless they are commands. */
const VIM_MODE = /^\s*-- [A-Z ]+ --/
/** On the right below Codex's composer. */
const CODEX_INSERTS = /\s{2}INSERT(?: ·|\s*$)/
const MODE_ROW = /^\s*(?:-- [A-Z ]+ --\s*)?(?:⏵⏵|⏸)\s*(.+?)\s+on\b/
const MODE_WORDS: Record<string, string> = {
  'bypass permissions': 'bypass',
  'plan mode': 'plan',
  'auto mode': 'auto',
}

const BACKGROUND_SHELLS = /(?:^|[·\s])(\d+)\s+shells?\b/
const BACKGROUND_AGENTS = /(?:^|[·←\s])(\d+)\s+(?:background\s+)?agents?\b/
const BACKGROUND_TASKS = /(?:^|[·\s])(\d+)\s+background tasks\b/
/** One agent each, in a list below the status row. A low terminal cuts it off. */
const AGENT_ROW = /^\s*◯\s/
/** The last thing said while the conversation itself rests. */
const RETRIES = /^\S (.+) · retrying in .*· attempt (\d+\/\d+)/
/** Where there is little room, some of these words are missing. */
const OPENCODE_RETRIES = /^(.+?)\.? \[re.* attempt (#\d+)\]/
const WAITS_FOR_AGENTS = /^\S Waiting for (\d+) (?:background )?agents? to finish/

/** The agent's mode as its status rows name it, or null. */
export function screenAgentMode(rows: readonly string[]): string | null {
  for (const row of rowsUnderLowestRule(rows) ?? []) {
    const words = MODE_ROW.exec(row)?.[1]?.toLowerCase()
    if (words !== undefined) return MODE_WORDS[words] ?? words
  }
  return null
}

/** The agent's box has vim's keys, and Escape would only make them commands. */
export function escapeLeavesVimMode(rows: readonly string[]): boolean {
  const isClaudes = rowsUnderLowestRule(rows)?.some(row => VIM_MODE.test(row)) ?? false
  return isClaudes || codexLastRows(rows).some(row => CODEX_INSERTS.test(row))
}

/** What runs in the background by the agent's status rows, or null when nothing does. */
export function screenBackground(rows: readonly string[]): BackgroundCounts | null {
  const underBox = rowsUnderLowestRule(rows) ?? []
  // The person's own status line stands above the row with the mode.
  const own = underBox.findLastIndex(row => MODE_ROW.test(row))
  const statusRows = underBox.slice(Math.max(0, own))
  const tasks = largestCount(statusRows, BACKGROUND_TASKS)
  if (tasks > 0) return { shells: 0, agents: 0, tasks }
  const shells = largestCount(statusRows, BACKGROUND_SHELLS)
  const listed = statusRows.filter(row => AGENT_ROW.test(row)).length
  const agents = Math.max(largestCount(statusRows, BACKGROUND_AGENTS), listed, awaitedAgents(rows))
  return shells > 0 || agents > 0 ? { shells, agents } : null
}

/** Why Claude Code or OpenCode tries a request again, and how often it has; null while it doesn't. */
export function retriedRequest(rows: readonly string[]): string | null {
  const opencode = opencodeBusyRow(rows)
  if (opencode !== null) return retriesIn(opencode.replace(/[■⬝]/g, ' '), OPENCODE_RETRIES)
  const above = rows.slice(0, inputBoxTop(rows) ?? 0)
  const last = above.findLastIndex(row => /^\S/.test(row))
  return retriesIn(above.slice(Math.max(0, last)).join(' '), RETRIES)
}

function retriesIn(text: string, pattern: RegExp): string | null {
  const [, why, attempt] = pattern.exec(collapseSpaces(text)) ?? []
  return why === undefined ? null : `${why} · attempt ${attempt}`
}

/** How many agents in the background Claude Code waits for, while its conversation takes the next message. */
export function awaitedAgents(rows: readonly string[]): number {
  const lastSaid = rows.slice(0, inputBoxTop(rows) ?? 0).findLast(row => /^\S/.test(row))
  return Number(WAITS_FOR_AGENTS.exec(lastSaid ?? '')?.[1] ?? 0)
}

function largestCount(rows: readonly string[], pattern: RegExp): number {
  return Math.max(0, ...rows.map(row => Number(pattern.exec(row)?.[1] ?? 0)))
}
