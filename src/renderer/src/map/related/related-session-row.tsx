/*
 * Draws one related session as a row: a checkbox for split view, a wide button that goes to the
 * session, and small buttons to copy its ID or remove the relation. The row keeps no state of its
 * own. What it shows is worked out from its props at each render, and every action goes back to
 * the parent as a callback with the session's ID, so a tick shows only once the parent passes a
 * new `selected`. The name, workspace and memo come from the entry, while the state and the last
 * line come from the peek, which may be missing.
 */
import { Hash, NotebookPen, X } from 'lucide-react'
import type { CSSProperties } from 'react'
import type { RelatedSession } from '../../../../shared/organisation/session-tree'
import { isTalkSession } from '../../../../shared/organisation/talk-sessions'
import type { TerminalSession } from '../../../../shared/records/workspaces'
import type { SessionPeek } from '../../../../shared/session-peek'
import { peekState } from '../../session-parts/peek/peeks'
import { IconButton } from '../../ui/button'
import { Checkbox } from '../../ui/choices'
import { Chip } from '../../ui/marks/labels'
import styles from './related-list.module.css'

/**
 * Deeper rows stop moving to the right here, so that a long chain leaves room for the names: an
 * indent of 5 is drawn as 3, the same as an indent of 3.
 */
const MAX_INDENT_LEVELS = 3

/**
 * These labels and the colours below are both looked up with the state that `peekState` gives, so
 * a new state needs an entry in each. A starting session shares its colour with an idle one, and
 * only the label tells them apart.
 */
const STATE_LABELS = {
  awaiting: 'Waiting for you',
  busy: 'Working',
  idle: 'Idle',
  starting: 'Starting',
  exited: 'Exited',
}

/** The colours that those states have elsewhere. */
const STATE_COLOURS = {
  awaiting: 'waiting',
  busy: 'working',
  idle: 'idle',
  starting: 'idle',
  exited: 'error',
}

export const TalkMark = () => (
  // biome-ignore lint/a11y/useValidAriaRole: it is the session's role
  <Chip role="talk" title="Opened for you to talk in. Agents leave it open until you ask them to close it.">
    Talk
  </Chip>
)

/** What can be done with a row. */
export interface RelatedRowActions {
  onToggle(id: string): void
  onShow(id: string): void
  /**
   * Reached only for a paired row, as the button is disabled for the others.
   */
  onRemove(id: string): void
  onCopyId(id: string): void
}

interface RelatedSessionRowProps extends RelatedRowActions {
  entry: RelatedSession
  peek: SessionPeek | undefined
  selected: boolean
  /** No further one can be picked. */
  selectionFull: boolean
  /** The two have a relation of their own, which can be removed. */
  isPaired: boolean
  /**
   * Counted in levels, not pixels: it reaches the style sheet as the `--indent` property, after
   * the cap. Left out, it is 0.
   */
  indent?: number
}

/** A related session: what it is, what it does and what it said last. */
export function RelatedSessionRow(props: RelatedSessionRowProps) {
  const { entry, peek, selected, selectionFull, isPaired, indent = 0 } = props
  // Only the kinds `connected` and `manual` get a chip that says how the relation came about. An
  // entry of another kind is drawn without one.
  const { session, workspace, kind } = entry
  const { id, name } = session
  // Can be empty: then the label is left out, `data-state` is not set at all, and `data-peek`
  // becomes `none`.
  const state = peekState(peek)
  const note = firstMemoLine(session)
  // A full selection blocks new ticks only. A row that is already picked stays enabled, or there
  // would be no way to untick it and make room for another.
  const isRefused = selectionFull && !selected
  return (
    <div
      className={styles.relative}
      data-related-session={id}
      data-picked={selected}
      style={{ '--indent': Math.min(indent, MAX_INDENT_LEVELS) } as CSSProperties}
    >
      <span
        className={styles.pick}
        title={
          isRefused
            ? 'Split view holds 4 sessions: this one and 3 more'
            : 'Select to open beside this session'
        }
      >
        <Checkbox
          aria-label={`Select ${name}`}
          checked={selected}
          disabled={isRefused}
          onChange={() => props.onToggle(id)}
        />
      </span>
      <button
        type="button"
        className={styles.body}
        title="Go to this session"
        data-state={state ? STATE_COLOURS[state] : undefined}
        data-peek={state ?? 'none'}
        onClick={() => props.onShow(id)}
      >
        <i className={styles.dot} />
        <span className={styles.who}>
          <span className="truncate">{name}</span>
          {isTalkSession(session) && <TalkMark />}
          {kind === 'connected' && (
            <Chip title="Not opened by the API: the agent started working in a session that already existed.">
              connected
            </Chip>
          )}
          {kind === 'manual' && (
            <Chip title="Added by hand: dragged onto a session in the sidebar, or added in this dialog.">
              by hand
            </Chip>
          )}
          <small title={`Project: ${workspace.name}`}>{workspace.name}</small>
        </span>
        <span className={styles.state}>{state && STATE_LABELS[state]}</span>
        {peek?.lastLine && <LastLine peek={peek} />}
        {note && (
          <span className={styles.memo}>
            <NotebookPen size={12} />
            <span className="truncate">{note}</span>
          </span>
        )}
      </button>
      <span className={styles.over}>
        <IconButton
          size="tiny"
          title={`Copy session ID — ${id}`}
          aria-label={`Copy the session ID of ${name}`}
          onClick={() => props.onCopyId(id)}
        >
          <Hash size={14} />
        </IconButton>
        <IconButton
          size="tiny"
          title={
            isPaired
              ? 'Remove from related sessions (the session keeps running)'
              : 'It is listed for its relation to another session here — remove it there'
          }
          aria-label={`Remove ${name} from related sessions`}
          disabled={!isPaired}
          onClick={() => props.onRemove(id)}
        >
          <X size={14} />
        </IconButton>
      </span>
    </div>
  )
}

/** Of the screen's last line the end counts, so it is cut at its beginning. */
const LastLine = ({ peek: { lastLine, lastLineIsRecap } }: { peek: SessionPeek }) =>
  lastLineIsRecap ? (
    <span className={styles.recap} title={lastLine}>
      {lastLine}
    </span>
  ) : (
    <span className={styles.says}>
      <bdi dir="ltr">{lastLine}</bdi>
    </span>
  )

/**
 * Joins the memo and its pages into one text and gives the first line that is not blank, trimmed.
 * With a memo of two spaces and one page ` Fix login\nlater`, the lines become an empty one, `Fix
 * login` and `later`, so the row shows `Fix login`. When every line is blank the result is
 * undefined and the row draws no memo. It is a constant declared below the component, which works
 * because it is called only at render, after the module has loaded.
 */
const firstMemoLine = ({ memo = '', memoPages = [] }: Pick<TerminalSession, 'memo' | 'memoPages'>) =>
  [memo, ...memoPages]
    .join('\n')
    .split('\n')
    .map(line => line.trim())
    .find(line => line !== '')
