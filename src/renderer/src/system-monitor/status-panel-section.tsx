/*
 * Shows the queues that the status command reports, each with its state, its summary and a
 * foldable list of items. A new `refreshKey` asks for another report, and the previous one stays
 * visible next to a spinner until the answer comes. The section tells its parent whether a command
 * is configured and renders nothing if none is. Folding is kept here by queue id, so it outlasts a
 * new report.
 */
import { ChevronDown, ChevronRight, ListOrdered } from 'lucide-react'
import { useEffect, useState } from 'react'
import type {
  QueueState,
  StatusCommandResult,
  StatusReport,
  StatusSource,
} from '../../../shared/status-report'
import { Spinner } from '../ui/measures'
import styles from './status-panel-section.module.css'

const STATE_LABEL: Readonly<Record<QueueState, string>> = {
  ok: 'OK',
  busy: 'Running',
  attention: 'Check',
  blocked: 'Blocked',
  error: 'Lookup failed',
}

/** They want a look, so they show what is in them. */
const OPEN_BY_DEFAULT: readonly QueueState[] = ['blocked', 'error']

interface StatusPanelSectionProps {
  /** Changes with every wish for a new report. */
  refreshKey: number
  /**
   * Called with each answer that is still current, but not when the request itself fails. It is a
   * dependency of the effect, so it must keep its identity between renders, or each new function
   * would ask for another report.
   */
  onConfiguredChange(configured: boolean): void
}

/** What the person's own status command reports. It is read here; agents can act on it. */
export function StatusPanelSection({ refreshKey, onConfiguredChange }: StatusPanelSectionProps) {
  // Null until the first answer; until then the section stays hidden, spinner included.
  const [result, setResult] = useState<StatusCommandResult | null>(null)
  const [isLoading, setIsLoading] = useState(true)
  // Holds only what the person has toggled. A missing id means that the queue's state decides, and
  // queues that share an id fold together.
  const [folding, setFolding] = useState<Readonly<Record<string, boolean | undefined>>>({})

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key asks for a new report
  useEffect(() => {
    // Each run of the effect has its own flag, and its cleanup clears it, so a slow answer to an
    // older key can't replace a newer one.
    let isLatest = true
    setIsLoading(true)
    // Tells whether the answer was still wanted, so that the parent doesn't hear of an outdated
    // one.
    const take = (answer: StatusCommandResult) => {
      if (!isLatest) return false
      setResult(answer)
      setIsLoading(false)
      return true
    }
    // A rejected request becomes a failed result with `configured` set to true, because the
    // section would otherwise hide the error.
    window.api.getStatusReport().then(
      answer => take(answer) && onConfiguredChange(answer.configured),
      (error: Error) => take({ configured: true, ok: false, error: error.message, durationMs: 0 }),
    )
    return () => {
      isLatest = false
    }
  }, [refreshKey, onConfiguredChange])

  if (!result?.configured) return null
  return (
    <section className={styles.card}>
      <header className={styles.head}>
        <ListOrdered size={16} />
        <h2>Queues</h2>
        {isLoading && <Spinner />}
        {result.ok && <Counts counts={result.report.counts} />}
      </header>
      {result.ok ? (
        <ul className={styles.list}>
          {result.report.sources.map((source, index) => {
            // `??` lets a stored false stand: a blocked queue starts open, and once folded it
            // stays so in later reports. With `||` it would open again.
            const isOpen = folding[source.id] ?? OPEN_BY_DEFAULT.includes(source.state)
            return (
              <Queue
                // biome-ignore lint/suspicious/noArrayIndexKey: the command may name two queues alike
                key={`${index} ${source.id}`}
                source={source}
                isManageable={result.actionsEnabled && source.actions.length > 0}
                isOpen={isOpen}
                onToggle={() => setFolding(folding => ({ ...folding, [source.id]: !isOpen }))}
              />
            )
          })}
        </ul>
      ) : (
        <p className={styles.failure}>Status command failed: {result.error}</p>
      )}
    </section>
  )
}

/**
 * Blocked and check are shown even at zero, just without their colour; failures are mentioned only
 * when there are some.
 */
function Counts({ counts }: Pick<StatusReport, 'counts'>) {
  return (
    <span className={styles.counts}>
      <span data-queue={counts.blocked > 0 ? 'blocked' : undefined}>{counts.blocked} blocked</span>
      {' · '}
      <span data-queue={counts.attention > 0 ? 'attention' : undefined}>{counts.attention} check</span>
      {counts.error > 0 && ` · ${counts.error} failed`}
    </span>
  )
}

interface QueueProps {
  source: StatusSource
  /** Agents can act on it. */
  isManageable: boolean
  /**
   * Has no effect on a queue without items, whose button is disabled and shows no arrow.
   */
  isOpen: boolean
  onToggle(): void
}

function Queue({ source, isManageable, isOpen, onToggle }: QueueProps) {
  const { name, what, see, state, summary, actions, items } = source
  const Fold = isOpen ? ChevronDown : ChevronRight
  // Items name their actions by id. An id that the queue doesn't list is shown as it is.
  const labelOf = (id: string) => actions.find(action => action.id === id)?.label ?? id
  // Empty parts are dropped before joining, so there is no blank line, and no tooltip at all if
  // both are missing.
  const title = [what, see && `More: ${see}`].filter(Boolean).join('\n')
  return (
    <li data-queue={state}>
      <button
        type="button"
        className={styles.queue}
        title={title || undefined}
        disabled={items.length === 0}
        aria-expanded={items.length > 0 ? isOpen : undefined}
        onClick={onToggle}
      >
        <span className={styles.fold}>{items.length > 0 && <Fold size={14} />}</span>
        <i className={styles.dot} />
        <b>{name}</b>
        <span className={styles.state}>{STATE_LABEL[state]}</span>
        <ModeBadge actions={actions.map(({ label }) => label).join(', ')} isManageable={isManageable} />
        <span className={`truncate ${styles.summary}`}>{summary}</span>
      </button>
      {isOpen && items.length > 0 && (
        <ul className={styles.items}>
          {items.map((item, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: items need no id, and hold nothing of their own
            <li key={index} data-queue={item.state ?? state}>
              <i className={styles.dot} />
              <span className="truncate">{item.text}</span>
              {isManageable && item.actions.length > 0 && (
                <span className={styles.mode}>{item.actions.map(labelOf).join(' · ')}</span>
              )}
            </li>
          ))}
        </ul>
      )}
    </li>
  )
}

/** `actions` are their labels in one text. */
function ModeBadge({ actions, isManageable }: { actions: string; isManageable: boolean }) {
  // Manageable implies at least one action, so the label list isn't empty here.
  if (isManageable) {
    return (
      <span className={`truncate ${styles.mode}`} title={`Can ${actions} through the Control API`}>
        Manage · {actions}
      </span>
    )
  }
  // Without actions this is the empty string, and the title is just "Read only". With them, it
  // says what is needed to use them.
  const hint = actions && ' — set an action command in Settings › General to manage'
  return (
    <span className={styles.mode} title={`Read only${hint}`}>
      Read only
    </span>
  )
}
