/*
 * Shows the sessions related to one owner, to be filtered, ordered, ticked, copied, added, removed
 * or started. The tree from the props is cut down by name first and by the chosen part second. The
 * ids that remain decide which ticks count, and those are opened together with the owner. The
 * query, the ticks and the open help or dialog are local state. Adding and removing go to
 * `window.api` without waiting for an answer, so the rows change when the parent passes a new
 * tree.
 */
import { ChevronDown, Columns2, Plus } from 'lucide-react'
import { type KeyboardEvent, type MouseEvent, type Ref, useImperativeHandle, useMemo, useState } from 'react'
import {
  entriesForFilter,
  type RelationPart,
  treeMatchingName,
} from '../../../../shared/organisation/related-parts'
import {
  RELATED_ORDERS,
  type RelatedOrder,
  type SessionTree,
} from '../../../../shared/organisation/session-tree'
import type { SessionEntry } from '../../../../shared/records/lists'
import type { Workspace } from '../../../../shared/records/workspaces'
import { useTemplates } from '../../model/templates'
import { relatedForAgent } from '../../session-parts/menu/related-for-agent'
import { NewSessionDialog } from '../../session-parts/new-session/new-session-dialog'
import type { Peeks } from '../../session-parts/peek/peeks'
import { useSettingsOpening } from '../../settings/open-settings'
import { Button } from '../../ui/button'
import { CopyButton } from '../../ui/copy-button'
import { SearchField } from '../../ui/field'
import { SUBMENU_ATTRIBUTE } from '../../ui/layers/close-on-outside'
import { Menu, MenuItem } from '../../ui/layers/menu'
import { type MenuPoint, menuPointBelow } from '../../ui/layers/menu-point'
import { CopyNotice, useCopyWithNotice } from '../../ui/notices/list-notices'
import { inNextRow, useKeptKeyboard } from '../../ui/rows/kept-keyboard'
import { AddRelatedSession } from './add-related-session'
import { HelpButton, HelpPanel, useHelp } from './help'
import { MAX_PICKED, usePicks } from './picks'
import styles from './related-list.module.css'
import { RelationTree } from './relation-tree'
import { startRelatedSession } from './start-related-session'

/** Closes what is open in the list, or clears it. Answers false when there was nothing. */
export type EscapeStep = () => boolean

/**
 * What the page passes down; the order and the part filter are kept outside and come in ready to
 * use.
 */
interface RelatedListProps {
  /** The session in the middle. */
  owner: SessionEntry
  workspaces: readonly Workspace[]
  tree: SessionTree
  pairedIds: ReadonlySet<string>
  filter: RelationPart
  /**
   * Given to the sort button alone. Nothing in this component sorts the tree.
   */
  order: RelatedOrder
  onOrder(order: RelatedOrder): void
  peeks: Peeks
  onShowSessions(ids: readonly string[]): void
  /**
   * The page's ref, which this component fills with its own closing step.
   */
  escapeStep: Ref<EscapeStep>
}

/**
 * A set, because the ids are looked up again and again when ticks are sorted out.
 */
const idsOf = (entries: readonly SessionEntry[]) => new Set(entries.map(({ session }) => session.id))

/** Every session that belongs to one, to go there, to put some side by side, and to say who belongs together. */
export function RelatedList(props: RelatedListProps) {
  const { owner, workspaces, tree, pairedIds, filter, order, onOrder, peeks, onShowSessions } = props
  const { id: ownerId, name: ownerName } = owner.session
  const [query, setQuery] = useState('')
  const [isStarting, setIsStarting] = useState(false)
  const help = useHelp()
  const { notice, copy } = useCopyWithNotice()
  const templates = useTemplates(useSettingsOpening() !== null)

  // Taken from the whole tree, whatever the filters say. It tells sessions that are no longer
  // related from those that are just out of sight, and keeps related ones out of the choices for
  // adding.
  const relatedIds = useMemo(() => idsOf(entriesForFilter(tree, 'all')), [tree])
  const shownTree = useMemo(() => treeMatchingName(tree, query), [tree, query])
  // Narrows the tree that the name search has already cut, so a session must pass both to be in
  // sight.
  const shownIds = useMemo(() => idsOf(entriesForFilter(shownTree, filter)), [shownTree, filter])
  // Needs both sets. Tick A and B, then type a name that fits A alone: `shown` holds A,
  // `hiddenCount` is 1, and B is ticked again once the field is cleared. Until then, copying and
  // opening leave B out.
  const picks = usePicks(relatedIds, shownIds)
  const keyboard = useKeptKeyboard(inNextRow('[data-related-session]', 'first'))
  // Spaces alone don't count as a search here, though Escape still clears them because it checks
  // the raw text.
  const isSearching = query.trim() !== ''
  const hasPicks = picks.shown.length > 0

  // The outer function makes the handle and the inner one is the handle. Without a dependency list
  // it is renewed after each render, so it sees the current query and help. When the list
  // unmounts, the ref becomes null.
  useImperativeHandle(props.escapeStep, () => () => {
    // One thing per call. With help open and a filter typed, the first call hides the help, the
    // second clears the filter, and the third answers false, so the page goes on with its own
    // steps.
    if (help.isShown) help.hide()
    else if (query !== '') setQuery('')
    else return false
    return true
  })
  const clearOnEscape = (event: KeyboardEvent) => {
    // While the help is shown the key isn't used up here, which keeps the order of the step above:
    // the help goes before the filter text.
    if (event.key !== 'Escape' || query === '' || help.isShown) return
    event.preventDefault()
    setQuery('')
  }

  // Three cases decide which ids are handed on for copying: the ticked ones if there are any, none
  // while neither the part filter nor a search narrows the list, and otherwise those in sight.
  const copied = hasPicks ? picks.shown : filter === 'all' && !isSearching ? [] : shownIds
  return (
    <div className={styles.related}>
      <div className={styles.bar}>
        <span className={`truncate ${styles.title}`}>
          Related to <b>{ownerName}</b>
        </span>
        <HelpButton help={help} />
        <span className={styles.space} />
        {relatedIds.size > 0 && (
          <>
            <SearchField
              className={styles.filter}
              placeholder="Filter by name"
              aria-label="Filter related sessions by name"
              value={query}
              onChange={event => setQuery(event.target.value)}
              onClear={() => setQuery('')}
              onKeyDown={clearOnEscape}
            />
            <OrderButton order={order} onOrder={onOrder} />
          </>
        )}
        <Button
          kind="quiet"
          size="small"
          icon={<Plus size={14} />}
          title="Start a session and list it here"
          aria-label="New session"
          onClick={() => setIsStarting(true)}
        >
          <span className={styles.roomy}>New session</span>
        </Button>
      </div>
      {help.isShown && <HelpPanel help={help} />}

      <div className={styles.list} {...keyboard}>
        {relatedIds.size === 0 && (
          <p className={styles.none}>
            No related sessions yet. Sessions an agent here opens or works in through the Control API show up
            on their own; add one by hand below.
          </p>
        )}
        {relatedIds.size > 0 && isSearching && shownIds.size === 0 && (
          <p className={styles.none}>No related session matches «{query.trim()}».</p>
        )}
        <RelationTree
          tree={shownTree}
          ownerName={ownerName}
          peeks={peeks}
          selected={picks.shown}
          selectionFull={picks.shown.length >= MAX_PICKED}
          pairedIds={pairedIds}
          filter={filter}
          hideEmptyNote={isSearching}
          onToggle={picks.toggle}
          onShow={id => onShowSessions([id])}
          onRemove={id => void window.api.removeSessionRelation(ownerId, id)}
          onCopyId={id => void copy(id, 'session ID')}
        />
      </div>

      {shownIds.size > 0 && (
        <div className={styles.picks}>
          <p className={styles.picked}>
            {hasPicks
              ? `${picks.shown.length} of ${MAX_PICKED} selected — opens beside this session`
              : `Click a session to go there, or tick up to ${MAX_PICKED} to see them beside this one.`}
            {picks.hiddenCount > 0 && <small>{picks.hiddenCount} hidden by filter</small>}
          </p>
          <CopyButton
            kind="quiet"
            value={relatedForAgent(owner.session, tree, peeks, new Set(copied))}
            title={`Copy ${hasPicks ? 'the ticked' : 'these'} sessions with how an agent reaches them — paste it to an agent`}
          >
            Copy for agent
          </CopyButton>
          <Button
            size="small"
            icon={<Columns2 size={14} />}
            disabled={!hasPicks}
            onClick={() => onShowSessions([ownerId, ...picks.shown])}
          >
            Open side by side
          </Button>
        </div>
      )}
      <AddRelatedSession
        sessionId={ownerId}
        workspaces={workspaces}
        relatedIds={relatedIds}
        onAdd={id => void window.api.addSessionRelation(ownerId, id)}
      />
      <CopyNotice notice={notice} />
      {isStarting && (
        <NewSessionDialog
          defaultWorkspaceId={owner.workspace.id}
          workspaces={workspaces}
          templates={templates}
          note="Opens it and lists it here under “Added by hand”."
          onCreate={async (workspaceId, template, name) => {
            // The session is started and related in one go, and the answer says whether that
            // worked. On false the dialog stays open with what was entered, and it gets the same
            // answer to react to.
            const isStarted = await startRelatedSession(ownerId, workspaceId, template, name)
            if (isStarted) setIsStarting(false)
            return isStarted
          }}
          onCancel={() => setIsStarting(false)}
        />
      )}
    </div>
  )
}

/**
 * The button names the current order and opens a menu to change it. It keeps just the place of the
 * menu; the chosen key goes to the parent and comes back as `order`.
 */
function OrderButton({ order, onOrder }: Pick<RelatedListProps, 'order' | 'onOrder'>) {
  // Serves as the open flag as well: null means closed.
  const [at, setAt] = useState<MenuPoint | null>(null)
  // `order` must be one of the listed keys. An unknown one finds nothing, and reading its label
  // would throw.
  const { label } = RELATED_ORDERS.find(({ key }) => key === order)!
  // The place is taken from the pressed button at each opening, so the menu follows it when the
  // layout has changed.
  const toggle = (event: MouseEvent<HTMLElement>) => setAt(at ? null : menuPointBelow(event))
  return (
    <>
      <Button
        kind="quiet"
        size="small"
        title="Order within each group. A session's own children stay under it."
        aria-label={`Sort: ${label}`}
        aria-haspopup="menu"
        aria-expanded={at !== null}
        // A press on it closes the menu by its own click, not as one outside.
        {...{ [SUBMENU_ATTRIBUTE]: 'order' }}
        onClick={toggle}
      >
        {label}
        <ChevronDown size={12} />
      </Button>
      {at && (
        <Menu kind="order" label="Sort" at={at} width={176} onClose={() => setAt(null)}>
          {RELATED_ORDERS.map(choice => (
            <MenuItem key={choice.key} checked={choice.key === order} onChoose={() => onOrder(choice.key)}>
              {choice.label}
            </MenuItem>
          ))}
        </Menu>
      )}
    </>
  )
}
