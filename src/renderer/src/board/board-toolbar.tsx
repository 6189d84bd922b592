/*
 * Draws the controls of the board's bar: pills that narrow it by state, and four menus for
 * grouping, agents, roles and what the cards show. Nothing is stored here. Each control shows what
 * its props say and calls back with the change, and the page answers with new props. Filter
 * changes always pass on a whole new filter, copied from the current one with a single list
 * replaced, so the other choices survive.
 */
import { Eye } from 'lucide-react'
import { AGENTS } from '../../../shared/agents'
import {
  BOARD_AGENT_CHOICES,
  type BoardAgentChoice,
  type BoardFilter,
  type BoardState,
} from '../../../shared/organisation/board'
import {
  BOARD_DISPLAY_KEYS,
  type BoardDisplay,
  type BoardGroup,
} from '../../../shared/organisation/board-display'
import { SESSION_WORK_ROLE_LABELS, SESSION_WORK_ROLES } from '../../../shared/records/session-roles'
import { FilterPill } from '../ui/marks/labels'
import { BoardMenuButton } from './board-menu'
import styles from './board-menu.module.css'

/**
 * In the order in which the pills appear. `who` completes the tooltip, as in "Only the sessions
 * waiting for you". The label may differ from the state: 'done' reads "not seen".
 */
const PILLS = [
  { state: 'waiting', label: 'waiting', who: 'waiting for you' },
  { state: 'error', label: 'error', who: 'whose last turn failed' },
  { state: 'done', label: 'not seen', who: 'that finished while you were not looking' },
] as const

/**
 * Answers a new list and leaves the given one alone, so React sees a change. With ['waiting'],
 * toggling 'error' gives ['waiting', 'error'], and toggling 'waiting' after that gives ['error'].
 */
const toggleIn = <Value,>(list: readonly Value[], value: Value): Value[] =>
  list.includes(value) ? list.filter(other => other !== value) : [...list, value]

interface FilterProps {
  filter: BoardFilter
  onFilter(filter: BoardFilter): void
}

/** How many sessions want the person, each a way to see only those. */
export function StatePills({
  counts,
  filter,
  onFilter,
}: FilterProps & { counts: Readonly<Record<BoardState, number>> }) {
  return PILLS.map(({ state, label, who }) => {
    // Pills are independent of each other, so several states can be on together. They stay enabled
    // at a count of 0, which lets a chosen state be switched off after its last session has left
    // it.
    const isOn = filter.states.includes(state)
    return (
      <FilterPill
        key={state}
        state={state}
        count={counts[state]}
        isOn={isOn}
        disabled={false}
        title={isOn ? 'Show every session again' : `Only the sessions ${who}`}
        onClick={() => onFilter({ ...filter, states: toggleIn(filter.states, state) })}
      >
        {label}
      </FilterPill>
    )
  })
}

const GROUPS = [
  { key: 'lead', label: 'Lead', hint: 'a lane per lead' },
  { key: 'status', label: 'Status', hint: 'what each needs' },
] as const

/**
 * 'none' is answered before the lookup, as it stands for sessions without an agent.
 */
const agentLabel = (agent: BoardAgentChoice) => (agent === 'none' ? 'Shell (no agent)' : AGENTS[agent].name)

/**
 * The extra 'none' lets sessions without a role be chosen like the others; the menu labels it "No
 * role".
 */
const ROLES = [...SESSION_WORK_ROLES, 'none'] as const

/**
 * The `Record` type demands an entry for every display setting, so a new one without a label fails
 * the type check.
 */
const DISPLAY_LABELS: Readonly<Record<keyof BoardDisplay, { label: string; hint?: string }>> = {
  statusIcon: { label: 'Status icon' },
  lastLine: { label: 'Last line', hint: 'or question' },
  agentLogo: { label: 'Agent logo' },
  time: { label: 'Time' },
  subDone: { label: 'Sub-sessions finished', hint: '↳ 1/3' },
  sessionId: { label: 'Session ID', hint: '#7e61' },
  leadName: { label: 'Lead name', hint: 'By status only' },
  tags: { label: 'Tags' },
  workspace: { label: 'Workspace' },
  progressBar: { label: 'Progress bar' },
  counts: { label: 'Counts' },
}

/**
 * Taken out of "Show on cards" below and listed under a heading of their own, so they don't appear
 * in both sections.
 */
const LANE_HEADER_KEYS: readonly (keyof BoardDisplay)[] = ['progressBar', 'counts']

interface BoardToolbarProps extends FilterProps {
  group: BoardGroup
  onGroup(group: BoardGroup): void
  display: BoardDisplay
  onToggleDisplay(key: keyof BoardDisplay): void
  onResetDisplay(): void
  agentCounts: Readonly<Record<BoardAgentChoice, number>>
}

/** How the board is grouped, what it is narrowed to and what its cards show. */
export function BoardToolbar({ filter, onFilter, group, display, agentCounts, ...props }: BoardToolbarProps) {
  const { agents, roles } = filter
  // Relies on `GROUPS` having an entry for every `BoardGroup`; a grouping added without one would
  // throw here.
  const groupLabel = GROUPS.find(({ key }) => key === group)!.label
  const displayItems = (keys: readonly (keyof BoardDisplay)[]) =>
    keys.map(key => ({ key, ...DISPLAY_LABELS[key], checked: display[key] }))
  // For an empty list this is false, which React draws as nothing: the button reads "Agent", and
  // "Agent · 2" once two are chosen.
  const count = (chosen: readonly unknown[]) => chosen.length > 0 && ` · ${chosen.length}`
  // An agent without sessions can't be chosen, unless it is chosen already: otherwise it could not
  // be taken out of the filter once its last session is gone. The widths are more than looks,
  // because `BoardMenuButton` places a right-aligned menu by them. With the display button's right
  // edge at 900, its menu of 250 starts at 650.
  return (
    <>
      <BoardMenuButton
        id="board-group"
        label={
          <>
            Group: <b>{groupLabel}</b>
          </>
        }
        ariaLabel={`Group: ${groupLabel}`}
        kind="radio"
        width={190}
        sections={[{ items: GROUPS.map(choice => ({ ...choice, checked: choice.key === group })) }]}
        onToggle={props.onGroup}
      />
      <BoardMenuButton
        id="board-agents"
        label={<span>Agent{count(agents)}</span>}
        ariaLabel="Filter by agent"
        kind="check"
        width={210}
        active={agents.length > 0}
        sections={[
          {
            items: BOARD_AGENT_CHOICES.map(key => ({
              key,
              label: agentLabel(key),
              hint: String(agentCounts[key]),
              checked: agents.includes(key),
              disabled: agentCounts[key] === 0 && !agents.includes(key),
            })),
          },
        ]}
        onToggle={agent => onFilter({ ...filter, agents: toggleIn(agents, agent) })}
      />
      <BoardMenuButton
        id="board-roles"
        label={<span>Role{count(roles)}</span>}
        ariaLabel="Filter by role"
        kind="check"
        width={170}
        active={roles.length > 0}
        sections={[
          {
            items: ROLES.map(key => ({
              key,
              label: key === 'none' ? 'No role' : SESSION_WORK_ROLE_LABELS[key],
              checked: roles.includes(key),
            })),
          },
        ]}
        onToggle={role => onFilter({ ...filter, roles: toggleIn(roles, role) })}
      />
      <BoardMenuButton
        id="board-display"
        icon={<Eye size={16} />}
        ariaLabel="Display — what the cards show"
        kind="check"
        width={250}
        alignRight
        sections={[
          {
            title: 'Show on cards',
            items: displayItems(BOARD_DISPLAY_KEYS.filter(key => !LANE_HEADER_KEYS.includes(key))),
          },
          { title: 'Lane header', items: displayItems(LANE_HEADER_KEYS) },
        ]}
        footer={
          <div className={styles.footer}>
            Saved for this board ·
            <button type="button" role="menuitem" onClick={props.onResetDisplay}>
              Reset
            </button>
          </div>
        }
        onToggle={props.onToggleDisplay}
      />
    </>
  )
}
