/*
 * Draws a grid of interface pieces against the states they can be in. PIECES pairs a name with a
 * function from state to element, and Matrix calls that function once for each entry of STATES.
 * Disabled, chosen and filled are set through props here; hover, focus and pressed are mostly left
 * to whoever forces them from outside, with data-shown on the cell to find it by. Handlers do
 * nothing, so controlled pieces stay as drawn.
 */
import { Folder, Pencil, Plus, Search, Trash2, X } from 'lucide-react'
import { Fragment, type ReactNode } from 'react'
import { Button, IconButton } from '../ui/button'
import { Checkbox, Segments, Switch } from '../ui/choices'
import { SearchField, TextField } from '../ui/field'
import { MenuItem } from '../ui/layers/menu'
import { Select } from '../ui/layers/select'
import { AgentLogo } from '../ui/marks/agent-logo'
import { FilterPill } from '../ui/marks/labels'
import { StatusDot } from '../ui/marks/status-dot'
import { GroupRow, RowAction } from '../ui/rows/group-row'
import { Row, RowActions, RowButton, RowEnd } from '../ui/rows/row'
import { Tab } from '../ui/tab'
import styles from './pieces.module.css'

/**
 * The order is that of the columns. The chosen state is looked up as STATES[4] throughout, so a
 * state inserted before it would silently shift that meaning to another column; the other states
 * are compared by their text.
 */
const STATES = ['Rest', 'Hover', 'Focus', 'Pressed', 'Chosen, filled', 'Disabled'] as const
/**
 * Derived from the list, so comparing with a misspelt state is a type error.
 */
type State = (typeof STATES)[number]

/**
 * For pieces that ask for a handler although nothing should happen here.
 */
const nothing = () => {}

/**
 * Takes the props first and returns the function that PIECES needs. disabled comes after the
 * spread, so the state decides it even if the props name it. A plain button has no chosen state
 * and leaves that cell empty.
 */
const button = (props: Partial<Parameters<typeof Button>[0]>) => (state: State) =>
  state === STATES[4] ? null : <Button {...props} disabled={state === 'Disabled'} />

/**
 * A single choice is enough, as the closed field is what the cell shows.
 */
const WEBSHOP = [{ value: 'webshop', label: 'webshop' }]

/** Null where a piece has no such state. */
const PIECES: readonly (readonly [string, (state: State) => ReactNode] | null)[] = [
  ['Button', button({ children: 'Open Folder' })],
  ['Main', button({ kind: 'primary', icon: <Plus size={14} />, children: 'New session' })],
  ['Danger', button({ kind: 'danger', children: 'End Session' })],
  ['Quiet', button({ kind: 'quiet', children: 'Clear filter' })],
  [
    'Icon, 28 24 20',
    state => {
      // aria-pressed is false rather than absent outside the chosen state, so these count as
      // toggle buttons in each column. The tiny size is left out of the chosen one.
      const props = { title: 'Search', disabled: state === 'Disabled', 'aria-pressed': state === STATES[4] }
      return (
        <>
          <IconButton {...props}>
            <Search size={16} />
          </IconButton>
          <IconButton {...props} size="small">
            <Search size={14} />
          </IconButton>
          {state !== STATES[4] && (
            <IconButton {...props} size="tiny">
              <X size={14} />
            </IconButton>
          )}
        </>
      )
    },
  ],
  null,
  [
    'Field',
    state => {
      // Rest and Hover stay empty to show the placeholder; Focus, the filled state and Disabled
      // show a value.
      const value = ['Rest', 'Hover'].includes(state) ? '' : 'checkout-api'
      // A text field has no pressed look of its own, so that cell stays empty.
      if (state === 'Pressed') return null
      return <TextField placeholder="Name" defaultValue={value} disabled={state === 'Disabled'} />
    },
  ],
  [
    'Search',
    state => {
      if (state === 'Pressed' || state === 'Disabled') return null
      // With a fixed value and a handler that does nothing, typing doesn't change the field.
      const value = ['Rest', 'Hover'].includes(state) ? '' : 'check'
      return (
        <SearchField placeholder="Search projects and…" value={value} onChange={nothing} onClear={nothing} />
      )
    },
  ],
  [
    'Select',
    state =>
      state !== STATES[4] && (
        <div>
          <Select
            label="Project"
            choices={WEBSHOP}
            value="webshop"
            disabled={state === 'Disabled'}
            onChange={nothing}
          />
        </div>
      ),
  ],
  [
    'Switch, checkbox',
    state => {
      // Skips the pressed column; the remaining five each draw two switches and a checkbox.
      if (state === 'Pressed') return null
      // defaultChecked sets only the first state, so these can still be toggled by hand. Disabled
      // needs both looks: a third switch is drawn checked, and the checkbox overrides the spread
      // value to be checked as well.
      const props = { disabled: state === 'Disabled', defaultChecked: state === STATES[4] }
      return (
        <>
          <Switch {...props} />
          <Switch {...props} size="small" />
          {state === 'Disabled' && <Switch disabled defaultChecked />}
          <Checkbox {...props} defaultChecked={props.defaultChecked || state === 'Disabled'} />
        </>
      )
    },
  ],
  [
    'Segments',
    state => (
      <Segments
        label="View"
        choices={[
          { value: 'terminal', label: 'Terminal' },
          { value: 'chat', label: 'Chat', disabled: state === 'Disabled' },
        ]}
        value={state === STATES[4] ? 'chat' : 'terminal'}
        onChange={nothing}
      />
    ),
  ],
  null,
  [
    'Session row',
    state => {
      // The dot at the end is drawn at Rest only, while the delete action is in each of the four
      // rows that are drawn.
      if (state === 'Pressed' || state === 'Disabled') return null
      return (
        <Row isActive={state === STATES[4]}>
          <RowButton onPress={nothing}>
            <AgentLogo agent="claude" size={14} />
            <span className="truncate">Refund webhooks</span>
            {state === 'Rest' && (
              <RowEnd>
                <StatusDot state="waiting" ring title="Waiting" />
              </RowEnd>
            )}
          </RowButton>
          <RowActions>
            <IconButton size="tiny" isDanger title="Delete session">
              <Trash2 size={14} />
            </IconButton>
          </RowActions>
        </Row>
      )
    },
  ],
  [
    'Workspace row',
    state =>
      ['Rest', 'Hover', 'Focus'].includes(state) && (
        <div>
          <GroupRow
            name="webshop"
            kind="project"
            icon={<Folder size={14} />}
            count={6}
            expanded
            onToggle={nothing}
            onContextMenu={nothing}
            actions={(['editor', 'add', 'remove'] as const).map(kind => (
              <RowAction key={kind} kind={kind} title={kind} onClick={nothing} />
            ))}
          />
        </div>
      ),
  ],
  [
    'Tab',
    state => {
      if (state === 'Pressed' || state === 'Disabled') return null
      // Rest and Hover carry a status mark, Focus and the chosen tab don't, so both layouts can be
      // compared. The state serves as the tab's id, which keeps the ids in this row apart.
      const isMarked = state === 'Rest' || state === 'Hover'
      return (
        <Tab
          id={state}
          style={{ height: 36 }}
          mark={isMarked && <StatusDot state="working" title="Working" />}
          isActive={state === STATES[4]}
          closeTitle="Close tab"
          onClose={nothing}
        >
          Refund webhooks
        </Tab>
      )
    },
  ],
  [
    'Menu entry',
    state => (
      <div style={{ fontSize: 12 }}>
        <MenuItem
          icon={<Pencil size={14} />}
          hint={state === STATES[4] ? undefined : '⌘R'}
          checked={state === STATES[4] || undefined}
          disabled={state === 'Disabled'}
          onChoose={nothing}
        >
          {state === STATES[4] ? 'List' : 'Rename'}
        </MenuItem>
      </div>
    ),
  ],
  [
    'Filter pill',
    state =>
      state !== 'Pressed' && (
        <FilterPill state="waiting" count={state === 'Disabled' ? 0 : 3} isOn={state === STATES[4]}>
          waiting
        </FilterPill>
      ),
  ],
]

/** Every piece in every state. A browser's tools set those of the pointer and the keyboard. */
export function Matrix() {
  // The header has seven entries, an empty corner and six states, and each piece adds a name and
  // six cells. The cell is drawn even when the piece returns null or false; without it, later
  // cells would move into the wrong column. A null entry in PIECES becomes a single gap element
  // instead of a row.
  return (
    <div className={styles.matrix}>
      {['', ...STATES].map(state => (
        <span key={state} className={styles.column}>
          {state}
        </span>
      ))}
      {PIECES.map((piece, index) =>
        piece ? (
          <Fragment key={piece[0]}>
            <span className={styles.name}>{piece[0]}</span>
            {STATES.map(state => (
              <div key={state} className={styles.cell} data-shown={state}>
                {piece[1](state)}
              </div>
            ))}
          </Fragment>
        ) : (
          // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes
          <span key={index} className={styles.gap} />
        ),
      )}
    </div>
  )
}
