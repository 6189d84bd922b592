/*
 * Lays out a sheet of sections, each showing one family of interface components with fixed example
 * content. Pieces places the sections and the matrix of states; small components below it fill
 * them. State lives in two places only: Layers remembers which menu or dialog is open, and
 * NewSession holds what is typed into its form. Closing is passed down as a callback, so a layer
 * disappears when Layers clears its state. Everything else is static and its handlers, where
 * given, do nothing.
 */
import { Bell, Bot, Columns3, Copy, Folder, GitBranch, Plus, Puzzle, SquareTerminal } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { Button, IconButton } from '../ui/button'
import { TextField } from '../ui/field'
import { ConfirmationModal } from '../ui/layers/confirmation-modal'
import { Dialog, DialogButtons, DialogTitle, FormRow, FormRows } from '../ui/layers/dialog'
import { Menu, MenuItem, MenuRule, Submenu } from '../ui/layers/menu'
import { type MenuPoint, menuPointBelow } from '../ui/layers/menu-point'
import { Select } from '../ui/layers/select'
import { Tooltip, Tooltips } from '../ui/layers/tooltips'
import { AgentLogo } from '../ui/marks/agent-logo'
import { Badge, Chip, Keys } from '../ui/marks/labels'
import { SessionRoleIcon } from '../ui/marks/session-role-icon'
import { type SessionState, StatusDot, StatusWord } from '../ui/marks/status-dot'
import { Chart, NUMBER, Progress, Spinner, Table } from '../ui/measures'
import { Toast } from '../ui/notices/toast'
import { Page } from '../ui/page/page'
import { Banner, EmptyPlace, Popover, PopoverItem } from '../ui/places'
import { GroupRow } from '../ui/rows/group-row'
import { NestedRows, Row, RowButton, RowEnd, RowsHeading } from '../ui/rows/row'
import { Tab, Tabs } from '../ui/tab'
import { ChangedLines, CodeBlock, Prose } from '../ui/text'
import { Matrix } from './matrix'
import styles from './pieces.module.css'

/** What windows and chat are made of, beside each other, to look at while working on them. */
export function Pieces() {
  // The spans of neighbouring sections add up to 12, such as 4 and 8 or 7 and 5, so a changed span
  // needs its neighbours changed too. The code example is passed as a string expression because
  // plain JSX text would lose its line breaks and read the braces as expressions. Tooltips is
  // mounted once, after the sections, for the whole sheet.
  return (
    <div className={styles.sheet}>
      <h1 className={styles.title}>Components</h1>
      <Matrix />
      <div className={styles.sections}>
        <Section title="Menus, dialogs" span={12}>
          <Layers />
        </Section>
        <Section title="Sidebar rows" span={4}>
          <Rows />
        </Section>
        <Section title="Tabs: active, in a pane beside it, kept, preview, page, plugin’s page" span={8}>
          <AllTabs />
          <Words />
        </Section>
        <Section title="Popover" span={4}>
          <Inbox />
        </Section>
        <Section title="Toasts, notices" span={4}>
          <Notices />
        </Section>
        <Section title="Empty place" span={4}>
          <EmptyPlace title="No sessions in mobile-app" text="Start an agent or a plain terminal here.">
            <Button kind="primary" icon={<Plus size={14} />}>
              New session
            </Button>
            <Button>Open Terminal</Button>
          </EmptyPlace>
        </Section>
        <Section title="Table" span={7}>
          <Sessions />
        </Section>
        <Section title="Measures" span={5}>
          <Measures />
        </Section>
        <Section title="Page that covers the sessions" span={12}>
          <div className={styles.page}>
            <Page
              active
              icon={<Columns3 size={16} />}
              title="Board"
              actions={
                <IconButton title="Copy">
                  <Copy size={16} />
                </IconButton>
              }
              onClose={() => {}}
              onBack={() => {}}
              onShowSessions={() => {}}
            >
              <EmptyPlace title="No sessions yet" text="Each will be a card here." />
            </Page>
          </div>
        </Section>
        <Section title="Running text" span={12}>
          <Answer />
        </Section>
        <Section title="Code" span={5}>
          <CodeBlock
            action={
              <IconButton size="small" title="Copy">
                <Copy size={14} />
              </IconButton>
            }
          >
            {'export async function refund(order: Order) {\n  return once(order.id)\n}'}
          </CodeBlock>
        </Section>
        <Section title="Changed lines" span={7}>
          <Changes />
        </Section>
      </div>
      <Tooltips />
    </div>
  )
}

/**
 * The span counts grid columns, so it only has an effect as a direct child of the grid that Pieces
 * lays out.
 */
function Section({ title, span, children }: { title: string; span: number; children: ReactNode }) {
  return (
    <section className={styles.section} style={{ gridColumn: `span ${span}` }}>
      <h2>{title}</h2>
      {children}
    </section>
  )
}

/**
 * One shared handler for components that require a callback, so the examples can be clicked
 * without consequences.
 */
const nothing = () => {}

/**
 * Layers are mounted only while they are open. Closing one therefore discards its inner state, and
 * opening the form again starts from its first values.
 */
function Layers() {
  // Holds both whether the menu is open and where: null is closed, and a point is the place worked
  // out from the click.
  const [at, setAt] = useState<MenuPoint | null>(null)
  // One value for three dialogs, so no two of them can be open together. The menu has its own
  // state and is independent of them.
  const [open, setOpen] = useState<'question' | 'danger' | 'form' | null>(null)
  // Confirming and cancelling both end here, since there is nothing to quit or delete on this
  // sheet.
  const close = () => setOpen(null)
  // The two questions differ in what they exercise: the first has a plain message and is
  // dismissible, the second is marked dangerous and passes elements as its message to set parts of
  // it in bold.
  return (
    <div className={styles.line}>
      <Button onClick={event => setAt(menuPointBelow(event))}>Menu</Button>
      <Button onClick={() => setOpen('question')}>Question</Button>
      <Button onClick={() => setOpen('danger')}>Danger question</Button>
      <Button onClick={() => setOpen('form')}>Form</Button>
      {at && <SessionMenu at={at} onClose={() => setAt(null)} />}
      {open === 'question' && (
        <ConfirmationModal
          title="Quit while 4 sessions are working?"
          message="Their conversations go on where they stopped when you open Orvane again."
          confirmText="Quit"
          dismissible
          onConfirm={close}
          onCancel={close}
        />
      )}
      {open === 'danger' && (
        <ConfirmationModal
          title="Delete worktree feature/refunds?"
          message={
            <>
              <strong>1 uncommitted file</strong> and <strong>3 commits</strong> that are on no other branch
              will be lost.
            </>
          }
          confirmText="Delete Worktree"
          isDangerous
          onConfirm={close}
          onCancel={close}
        />
      )}
      {open === 'form' && <NewSession onClose={close} />}
    </div>
  )
}

/**
 * Decides both the icon of the submenu and which role is checked. The hint beside the label is
 * written out by hand, so change it along with this.
 */
const CHOSEN = 'work'

/**
 * Takes its place and its closing from Layers and keeps no state, so choosing a role doesn't move
 * the check mark.
 */
function SessionMenu({ at, onClose }: { at: MenuPoint; onClose(): void }) {
  // Covers the variants of an entry: with a shortcut, behind a submenu, checked, disabled and
  // dangerous. The const assertion on the roles keeps them as literals, which the icon's role
  // needs.
  return (
    <Menu kind="session" label="Refund webhooks" at={at} width={240} onClose={onClose}>
      <MenuItem icon={<SquareTerminal size={14} />} hint="⌘K" onChoose={nothing}>
        Clear Terminal
      </MenuItem>
      <MenuRule />
      <Submenu icon={<SessionRoleIcon role={CHOSEN} />} label="Role" hint="Work">
        {(['lead', 'work', 'talk', 'watch'] as const).map(role => (
          <MenuItem
            key={role}
            icon={<SessionRoleIcon role={role} />}
            checked={role === CHOSEN}
            onChoose={nothing}
          >
            {role}
          </MenuItem>
        ))}
      </Submenu>
      <MenuItem icon={<Copy size={14} />} disabled onChoose={nothing}>
        Copy Name
      </MenuItem>
      <MenuItem icon={<Folder size={14} />} danger hint="⌘W" onChoose={nothing}>
        Delete
      </MenuItem>
    </Menu>
  )
}

/**
 * Value and label are the same text. The form starts with 'webshop', so that name has to stay in
 * the list.
 */
const PROJECTS = ['webshop', 'billing-api', 'mobile-app'].map(name => ({ value: name, label: name }))
/**
 * Here the value is a short id and the label a readable name; the form's first value, 'claude',
 * refers to the id. Icon and detail are there to show a choice with more than a label.
 */
const PROGRAMS = [
  { value: 'claude', label: 'Claude Code', icon: <AgentLogo agent="claude" size={14} />, detail: 'claude' },
  { value: 'codex', label: 'Codex', icon: <AgentLogo agent="codex" size={14} />, detail: 'codex' },
]

/**
 * Dismissing, Cancel and Create all call onClose, and the entered values go nowhere.
 */
function NewSession({ onClose }: { onClose(): void }) {
  const [project, setProject] = useState('webshop')
  const [program, setProgram] = useState('claude')
  // Starts with a blank in it on purpose of display: the field shows its problem as soon as the
  // form opens.
  const [branch, setBranch] = useState('feature refunds')
  // Each htmlFor repeats the id of its field, which ties the label to it, so rename them in pairs.
  // The selects and the branch are controlled by state, while the name is left to the browser. The
  // problem is worked out anew on each change: 'feature refunds' has a blank and gets the message,
  // 'feature/refunds' gives null and clears it.
  return (
    <Dialog label="New session" width={440} onDismiss={onClose}>
      <DialogTitle>New session</DialogTitle>
      <FormRows>
        <FormRow label="Project" htmlFor="project">
          <Select id="project" label="Project" choices={PROJECTS} value={project} onChange={setProject} />
        </FormRow>
        <FormRow label="Run" htmlFor="program">
          <Select id="program" label="Run" choices={PROGRAMS} value={program} onChange={setProgram} />
        </FormRow>
        <FormRow label="Name" htmlFor="name">
          <TextField id="name" placeholder="Claude Code" />
        </FormRow>
        <FormRow label="Branch" htmlFor="branch">
          <TextField
            id="branch"
            value={branch}
            problem={branch.includes(' ') ? 'A branch name has no blanks.' : null}
            onChange={event => setBranch(event.target.value)}
          />
        </FormRow>
      </FormRows>
      <DialogButtons note="Opens it in the chosen project.">
        <Button onClick={onClose}>Cancel</Button>
        <Button kind="primary" onClick={onClose}>
          Create
        </Button>
      </DialogButtons>
    </Dialog>
  )
}

/**
 * Agent, name and state of each row. The const assertion keeps the states as literals that
 * StatusDot can accept, and null means a row without a dot. Names serve as React keys, so they
 * must differ.
 */
const SESSIONS = [
  ['claude', 'Refund webhooks', null],
  ['codex', 'Flaky checkout test', 'working'],
  ['claude', 'Price rounding', 'waiting'],
  ['opencode', 'Search index rebuild', 'error'],
  ['agy', 'Translate mails', 'done'],
] as const

/**
 * The count of 6 on the group matches the rows below it: five from SESSIONS and the one marked
 * isAi. Adjust it when a session is added.
 */
function Rows() {
  // The first session is the active one and the only one without a state. The dot gets a ring in
  // each state but 'working', so Flaky checkout test has a bare dot and the three rows after it
  // have ringed ones.
  return (
    <div style={{ width: 256 }}>
      <RowsHeading>Pinned</RowsHeading>
      <GroupRow
        name="webshop"
        kind="project"
        icon={<Folder size={14} />}
        count={6}
        expanded
        onToggle={nothing}
        onContextMenu={nothing}
      />
      <NestedRows>
        {SESSIONS.map(([agent, name, state], index) => (
          <Row key={name} isActive={index === 0}>
            <RowButton onPress={nothing}>
              <AgentLogo agent={agent} size={14} />
              <span className="truncate">{name}</span>
              {state && (
                <RowEnd>
                  <StatusDot state={state} ring={state !== 'working'} title={state} />
                </RowEnd>
              )}
            </RowButton>
          </Row>
        ))}
        <Row isAi>
          <RowButton onPress={nothing}>
            <Bot size={14} />
            Dependency sweep
          </RowButton>
        </Row>
      </NestedRows>
    </div>
  )
}

/**
 * Draws the same six tabs twice, normal and compact, so that a change to Tab can be checked in
 * both sizes at once.
 */
function AllTabs() {
  // Props that all the tabs share. They are spread first, so a single tab could still override
  // them.
  const tab = { closeTitle: 'Close tab', onClose: nothing }
  // The tabs follow the order in the section's title: active, visible beside it, kept, preview,
  // page and a plugin's page. The boolean is turned into a string because React's key type doesn't
  // accept booleans. Ids repeat between the two strips but are unique within each.
  return (
    <div className={styles.stack}>
      {[false, true].map(isCompact => (
        <Tabs key={String(isCompact)} isCompact={isCompact} style={{ width: '100%' }}>
          <Tab {...tab} id="refund" isActive>
            Refund webhooks
          </Tab>
          <Tab {...tab} id="dev" isVisible>
            Dev server
          </Tab>
          <Tab {...tab} id="price" mark={<StatusDot state="waiting" ring title="Waiting" />}>
            Price rounding
          </Tab>
          <Tab {...tab} id="translate" isPreview mark={<StatusDot state="done" ring title="Done" />}>
            Translate mails
          </Tab>
          <Tab {...tab} id="board" mark={<Columns3 size={14} />}>
            Board
          </Tab>
          <Tab {...tab} id="deployments" isPlugin mark={<Puzzle size={14} />}>
            Deployments
          </Tab>
        </Tabs>
      ))}
    </div>
  )
}

/**
 * Typed as a full record, so a new SessionState without a word here is a type error. The order of
 * the keys is also the order in which Words shows them.
 */
const WORDS: Readonly<Record<SessionState, string>> = {
  working: 'Working',
  waiting: 'Waiting',
  error: 'Error',
  done: 'Done',
  idle: 'Idle',
}

/**
 * Collects the small marks: status words, role chips, tones, badges, a spinner and keys, with two
 * tooltips beside them.
 */
function Words() {
  // Object.keys returns plain strings, so the cast restores the state type; it holds because WORDS
  // has exactly those keys. The tooltips are drawn in place, without hovering. The second one
  // takes its text as an expression because a quoted JSX attribute would show the backslash and n
  // instead of breaking the line.
  return (
    <div className={styles.measures} style={{ marginTop: 28 }}>
      <div className={styles.stack}>
        <div className={styles.line}>
          {(Object.keys(WORDS) as SessionState[]).map(state => (
            <StatusWord key={state} state={state}>
              {WORDS[state]}
            </StatusWord>
          ))}
        </div>
        <div className={styles.line} style={{ gap: 6 }}>
          {(['lead', 'work', 'talk', 'watch'] as const).map(role => (
            <Chip key={role} role={role} icon={<SessionRoleIcon role={role} size={12} />}>
              {role}
            </Chip>
          ))}
          <Chip>#payments</Chip>
          <Chip tone="good">Running</Chip>
          <Chip tone="careful">Archived</Chip>
          <Chip tone="bad">Stopped</Chip>
          <Chip icon={<GitBranch size={12} />}>main</Chip>
        </div>
        <div className={styles.line}>
          <IconButton title="Inbox">
            <Bell size={16} />
            <Badge isUnread isOnCorner>
              {2}
            </Badge>
          </IconButton>
          <Badge>{12}</Badge>
          <Badge state="waiting">{3}</Badge>
          <Badge state="error">{1}</Badge>
          <Spinner />
          <Keys>⌘⇧P</Keys>
        </div>
      </div>
      <div className={styles.stack}>
        <Tooltip text="Search projects and sessions (⌘⇧F)" />
        <Tooltip text={'Waiting for you\nRun the migration on staging?'} />
      </div>
    </div>
  )
}

function Inbox() {
  // One element used for both entries. React elements are only descriptions, so each place still
  // gets its own dot.
  const waiting = <StatusDot state="waiting" ring title="Waiting" />
  // The button has no handler and the entries are fixed, so marking them read changes nothing
  // here.
  return (
    <Popover
      title="Inbox"
      action={
        <Button kind="quiet" size="small">
          Mark all read
        </Button>
      }
    >
      <PopoverItem mark={waiting} detail="Price rounding · webshop · 4m">
        Run the migration on staging?
      </PopoverItem>
      <PopoverItem mark={waiting} detail="Refund webhooks · webshop · 11m">
        Which of the two retry policies do you want?
      </PopoverItem>
    </Popover>
  )
}

/**
 * Toasts are drawn directly as elements rather than raised, so they stand still on the sheet.
 */
function Notices() {
  // The first toast carries a value, the second a button at its end, and the banner has both a
  // mark and an action.
  return (
    <div className={styles.stack}>
      <Toast tone="done" value="3f2a91c0">
        Copied session ID
      </Toast>
      <Toast
        tone="failed"
        end={
          <Button kind="quiet" size="small">
            Choose Editor
          </Button>
        }
      >
        “code” was not found.
      </Toast>
      <Banner
        tone="warning"
        mark={<StatusDot state="waiting" ring title="Waiting" />}
        action={<Button size="small">Retry Now</Button>}
      >
        Connection to build-box lost 12s ago
      </Banner>
    </div>
  )
}

/**
 * Each row needs six cells in the order of the headings in Sessions. Cells are used as React keys
 * within their row, so no text may occur twice in one row; the first cell is the key of the row
 * and must differ between rows.
 */
const ROWS = [
  ['Refund webhooks', 'Claude Code', '12%', '418 MB', '1,284,090', '38m'],
  ['Flaky checkout test', 'Codex', '4%', '236 MB', '312,477', '9m'],
  ['Price rounding', 'Claude Code', '0%', '402 MB', '88,210', '4m'],
]

/**
 * Headings and cells use the same test, index > 1, for the number style. Session and Agent at 0
 * and 1 stay text, and CPU at 2 is the first number. A text column added further right would need
 * both tests changed.
 */
function Sessions() {
  // The active row is found by its name, so renaming Price rounding in ROWS would leave no row
  // marked.
  return (
    <Table>
      <thead>
        <tr>
          {['Session', 'Agent', 'CPU', 'Memory', 'Tokens', 'Time'].map((name, index) => (
            <th key={name} className={index > 1 ? NUMBER : undefined}>
              {name}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {ROWS.map(cells => (
          <tr key={cells[0]} data-active={cells[0] === 'Price rounding'}>
            {cells.map((cell, index) => (
              <td key={cell} className={index > 1 ? NUMBER : undefined}>
                {cell}
              </td>
            ))}
          </tr>
        ))}
      </tbody>
    </Table>
  )
}

/**
 * Thirteen shares between 0 and 1, in the order in which they are handed to the chart.
 */
const LOAD = [0.25, 0.3, 0.27, 0.5, 0.45, 0.7, 0.6, 0.4, 0.45, 0.65, 0.55, 0.75, 0.68]

/**
 * The figures beside the labels are written by hand and not derived from the values given to the
 * chart and the bar.
 */
function Measures() {
  // Progress gets a share and not a percentage: 0.86 belongs to the 86% above it. The warning look
  // is set by a prop here, not by reaching some limit.
  return (
    <div className={styles.measures}>
      <div>
        <p className={styles.measure}>
          CPU <span>34%</span>
        </p>
        <Chart label="CPU" values={LOAD} />
      </div>
      <div>
        <p className={styles.measure}>
          Weekly limit <span>86%</span>
        </p>
        <Progress label="Weekly limit" value={0.86} isWarning />
      </div>
    </div>
  )
}

/**
 * Passes plain tags without classes of its own, so what is seen here is the styling that Prose
 * gives to paragraphs, lists, bold text and code.
 */
function Answer() {
  return (
    <Prose>
      <p>
        Refunds are safe to repeat now. Each one has the <strong>key of its order</strong>, so a second
        webhook gets the first one’s answer and <code>gateway.refund</code> is called once.
      </p>
      <ul>
        <li>The new test sends the same webhook three times.</li>
        <li>Old refunds have no key yet.</li>
      </ul>
    </Prose>
  )
}

/**
 * One replaced line after one that stayed the same, the smallest example with all three kinds.
 */
function Changes() {
  // 42 occurs twice because the removed line is counted in the old file and the added one in the
  // new. The added text is built from elements so that only the new parts are marked: 'once(key,
  // () => ' and the closing bracket, around the unchanged gateway.refund(order). Its start is a
  // string expression because JSX would drop the two leading blanks, and the line would no longer
  // align with the removed one.
  return (
    <ChangedLines
      path="src/payments/refund.ts"
      lines={[
        { kind: 'same', number: 41, text: '  const key = order.id' },
        { kind: 'removed', number: 42, text: '  return gateway.refund(order)' },
        {
          kind: 'added',
          number: 42,
          text: (
            <>
              {'  return '}
              <mark>{'once(key, () => '}</mark>gateway.refund(order)<mark>)</mark>
            </>
          ),
        },
      ]}
    />
  )
}
