/*
 * Turns sessions into what a board shows, grouped either by lead or by status. For leads, flat
 * rows with depths become a tree, whose branches become lanes sorted by urgency; for status, ids
 * are sorted into fixed columns. Both ask the caller's stateOf for states and rank them by the one
 * order in BOARD_STATES. Filters then narrow a finished board or judge single sessions, and the
 * counting functions supply the numbers beside them.
 */
import { AGENT_KINDS, type AgentKind, agentNamed } from '../agents'
import type { SessionRole } from '../records/workspaces'

/** What a session's card says of it, the most urgent first. */
const BOARD_STATES = ['waiting', 'error', 'done', 'working', 'idle'] as const
export type BoardState = (typeof BOARD_STATES)[number]
/**
 * Maps each state to its place in the list, waiting to 0 and idle to 4, so a smaller number is
 * more urgent. Reordering BOARD_STATES changes the sorting everywhere below.
 */
const BOARD_STATE_ORDER = Object.fromEntries(BOARD_STATES.map((state, place) => [state, place])) as Readonly<
  Record<BoardState, number>
>

/**
 * Asked again for the same session while sorting, so its answers must not change during one call.
 */
type StateOf = (sessionId: string) => BoardState

/** A session with those below it. */
interface BoardNode {
  id: string
  children: BoardNode[]
}

/** The sessions that one session leads. */
interface BoardLane {
  leadId: string
  /** The lead's children have depth 0. */
  cards: { id: string; depth: number }[]
  /** Every session below the lead, as the tree has them. */
  members: string[]
}

export interface LeadBoard {
  /** The sessions that have leads below them. */
  chiefs: string[]
  lanes: BoardLane[]
  /** What works for a chief without leading anything. */
  direct: { chiefId: string; ids: string[] }[]
  /**
   * Sessions from outside the tree that lead nothing, the most urgent first.
   */
  loose: string[]
}

/** A row more than one level below the one before it becomes that one's child. */
export function treeFromRows(rows: readonly { id: string; depth: number }[]): BoardNode[] {
  const roots: BoardNode[] = []
  const path: BoardNode[] = []
  for (const { id, depth } of rows) {
    const node = { id, children: [] }
    // The path holds the ancestors of the row before, and that row itself. Cutting it to the depth
    // leaves the new row's parent at its end. With depths 0, 1, 3 the path has two entries at the
    // third row, so that row lands under the second. A negative depth counts as 0.
    path.length = Math.min(Math.max(depth, 0), path.length)
    // An empty path means that the row is a root.
    const siblings = path.at(-1)?.children ?? roots
    siblings.push(node)
    path.push(node)
  }
  return roots
}

const descendantIds = (node: BoardNode): string[] =>
  node.children.flatMap(child => [child.id, ...descendantIds(child)])

/** A session is as urgent as the most urgent one below it. */
const urgencyOf = (node: BoardNode, stateOf: StateOf): number =>
  Math.min(...[node.id, ...descendantIds(node)].map(id => BOARD_STATE_ORDER[stateOf(id)]))

function byUrgency(nodes: readonly BoardNode[], stateOf: StateOf): BoardNode[] {
  // Urgency is worked out once for each node, since it takes a walk through the whole branch and
  // sort would otherwise repeat that at each comparison.
  const urgency = new Map(nodes.map(node => [node, urgencyOf(node, stateOf)]))
  // Sorts a copy, so the tree keeps its order. Equally urgent nodes stay as they were, because
  // sort is stable.
  return [...nodes].sort((a, b) => urgency.get(a)! - urgency.get(b)!)
}

const mostUrgentFirst = (ids: readonly string[], stateOf: StateOf): string[] =>
  [...ids].sort((a, b) => BOARD_STATE_ORDER[stateOf(a)] - BOARD_STATE_ORDER[stateOf(b)])

function laneFor(lead: BoardNode, stateOf: StateOf): BoardLane {
  // Sorts siblings at each level and puts a child's own cards right behind it. A branch therefore
  // moves as one, and a waiting session far down lifts its ancestors with it.
  const cardsBelow = (node: BoardNode, depth: number): BoardLane['cards'] =>
    byUrgency(node.children, stateOf).flatMap(child => [
      { id: child.id, depth },
      ...cardsBelow(child, depth + 1),
    ])
  return { leadId: lead.id, cards: cardsBelow(lead, 0), members: descendantIds(lead) }
}

/**
 * Decides by a root's direct children. If none of them leads, the root has a lane itself, even an
 * empty one. If one does, the root is a chief, each leading child has a lane and the others go to
 * direct. For a with b and x, and c below b, that makes a the chief, b the lane with card c, and x
 * direct.
 */
export function leadBoard(
  rows: readonly { id: string; depth: number }[],
  unlinked: readonly string[],
  stateOf: StateOf,
  isLead: (sessionId: string) => boolean = () => false,
): LeadBoard {
  const board: LeadBoard = { chiefs: [], lanes: [], direct: [], loose: [] }
  const leads = (node: BoardNode) => node.children.length > 0 || isLead(node.id)
  for (const root of treeFromRows(rows)) {
    // Leads further down get no lane of their own; they remain cards in the lane of the child
    // above them.
    const leading = root.children.filter(leads)
    if (leading.length === 0) {
      board.lanes.push(laneFor(root, stateOf))
      continue
    }
    board.chiefs.push(root.id)
    board.lanes.push(...leading.map(child => laneFor(child, stateOf)))
    const others = root.children.filter(child => !leads(child)).map(child => child.id)
    if (others.length > 0) board.direct.push({ chiefId: root.id, ids: mostUrgentFirst(others, stateOf) })
  }
  // Leads outside the tree have no known children, so their lanes are empty and follow those of
  // the tree.
  board.lanes.push(...unlinked.filter(isLead).map(leadId => ({ leadId, cards: [], members: [] })))
  board.loose = mostUrgentFirst(
    unlinked.filter(id => !isLead(id)),
    stateOf,
  )
  return board
}

/** Keeps a lane as long as something of it passes. */
export function filterLeadBoard(board: LeadBoard, passes: (sessionId: string) => boolean): LeadBoard {
  // The members of a lane stay complete, so leadIndex still finds the sessions whose cards were
  // filtered out. Cards that are left keep their depth even when the card above them is gone.
  return {
    chiefs: board.chiefs.filter(passes),
    lanes: board.lanes
      .map(lane => ({ ...lane, cards: lane.cards.filter(({ id }) => passes(id)) }))
      .filter(({ leadId, cards }) => passes(leadId) || cards.length > 0),
    direct: board.direct
      .map(({ chiefId, ids }) => ({ chiefId, ids: ids.filter(passes) }))
      .filter(({ ids }) => ids.length > 0),
    loose: board.loose.filter(passes),
  }
}

/**
 * Each state belongs to exactly one column, so no session is missing or shown twice. A new state
 * needs a place here as well, or its sessions would be in no column.
 */
const STATUS_COLUMNS = [
  { key: 'needs', title: 'Needs you', states: ['waiting', 'error'] },
  { key: 'done', title: 'Done, not seen', states: ['done'] },
  { key: 'working', title: 'Working', states: ['working'] },
  { key: 'idle', title: 'Idle', states: ['idle'] },
] as const satisfies readonly { key: string; title: string; states: readonly BoardState[] }[]

/** The cards that a column shows before it is unfolded. */
export const STATUS_COLUMN_LIMIT = 10

export type StatusColumn = (typeof STATUS_COLUMNS)[number] & { ids: string[] }

export function statusBoard(ids: readonly string[], stateOf: StateOf): StatusColumn[] {
  return STATUS_COLUMNS.map(column => {
    const states: readonly BoardState[] = column.states
    return {
      ...column,
      ids: mostUrgentFirst(
        ids.filter(id => states.includes(stateOf(id))),
        stateOf,
      ),
    }
  })
}

/**
 * Has all five states in its result, with 0 for those that no session is in.
 */
export function countStates(ids: readonly string[], stateOf: StateOf): Record<BoardState, number> {
  const counts = { waiting: 0, error: 0, done: 0, working: 0, idle: 0 }
  for (const id of ids) counts[stateOf(id)]++
  return counts
}

/** How many of the sessions below a card have nothing left to do. */
export function subProgress(
  node: BoardNode | undefined,
  stateOf: StateOf,
): { finished: number; total: number } | null {
  // Without anything below there is no progress to show, so total is never 0 in a result and can
  // be divided by.
  if (!node || node.children.length === 0) return null
  const below = descendantIds(node)
  const { idle, done } = countStates(below, stateOf)
  return { finished: idle + done, total: below.length }
}

/**
 * Holds the nodes of the tree itself, not copies. Should an id occur twice, the later node
 * replaces the earlier one.
 */
export function nodeIndex(roots: readonly BoardNode[]): Map<string, BoardNode> {
  const index = new Map<string, BoardNode>()
  const add = (node: BoardNode) => {
    index.set(node.id, node)
    node.children.forEach(add)
  }
  roots.forEach(add)
  return index
}

/** The lead of each session in a lane, the lead itself included. */
export const leadIndex = ({ lanes }: LeadBoard): Map<string, string> =>
  new Map(lanes.flatMap(({ leadId, members }) => [leadId, ...members].map(id => [id, leadId] as const)))

/**
 * With 12 items and a limit of 10 it shows ten and reports 2 more; exactly ten are shown whole.
 * Expanded, the limit has no effect.
 */
export function splitMore<Item>(
  items: readonly Item[],
  limit: number,
  expanded: boolean,
): { shown: readonly Item[]; more: number } {
  if (expanded || items.length <= limit) return { shown: items, more: 0 }
  return { shown: items.slice(0, limit), more: items.length - limit }
}

export type BoardAgentChoice = AgentKind | 'none'
export const BOARD_AGENT_CHOICES: readonly BoardAgentChoice[] = [...AGENT_KINDS, 'none']

export function countBoardAgents(agents: readonly (string | undefined)[]): Record<BoardAgentChoice, number> {
  // Starts each choice at 0, so agents that no session uses are in the result, too. A name that
  // agentNamed does not know counts as "none".
  const counts = Object.fromEntries(BOARD_AGENT_CHOICES.map(choice => [choice, 0]))
  for (const agent of agents) counts[agentNamed(agent) ?? 'none']!++
  return counts as Record<BoardAgentChoice, number>
}

/** What the board is narrowed to; an empty list narrows nothing. */
export interface BoardFilter {
  states: readonly BoardState[]
  agents: readonly BoardAgentChoice[]
  roles: readonly (SessionRole | 'none')[]
}

export const EMPTY_BOARD_FILTER: BoardFilter = { states: [], agents: [], roles: [] }

export const isFilterActive = ({ states, agents, roles }: BoardFilter): boolean =>
  [states, agents, roles].some(choices => choices.length > 0)

/**
 * A session must pass all three lists, and within a list one match is enough. Missing roles and
 * missing or unknown agents are matched by "none", so they fail a list that names only real ones.
 */
export function matchesBoardFilter(
  { state, agent, role }: { state: BoardState; agent?: string; role?: SessionRole },
  { states, agents, roles }: BoardFilter,
): boolean {
  return (
    (states.length === 0 || states.includes(state)) &&
    (agents.length === 0 || agents.includes(agentNamed(agent) ?? 'none')) &&
    (roles.length === 0 || roles.includes(role ?? 'none'))
  )
}

export const boardEmptyMessage = (filtered: boolean): string =>
  filtered ? 'No sessions match.' : 'No sessions yet.'

/**
 * Drops the dashes before cutting, so "1C-9f03" becomes "1c9f". Different ids can share the
 * result, so it is for display and not for lookups.
 */
export const shortSessionId = (id: string): string =>
  id
    .replace(/[^a-z0-9]/gi, '')
    .slice(0, 4)
    .toLowerCase()
