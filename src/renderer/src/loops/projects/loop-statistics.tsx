/*
 * Shows how a loop went in a dialog: its totals, the time between its rounds, the recent rounds
 * and the last lines of its terminal. All but the output comes from the session passed in;
 * LastOutput fetches its lines itself. A project without a session gets the same dialog, filled
 * with zeros, dashes and notes.
 */
import { Infinity as Loop, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { LoopProject, LoopSession } from '../../../../shared/schedule/loops'
import { IconButton } from '../../ui/button'
import { Dialog, DialogTitle } from '../../ui/layers/dialog'
import { LoopStatusWord } from './loop-status'
import styles from './projects.module.css'
import { formatClock, formatDuration, formatRelativeTime, intervalStats } from './times'

/**
 * How many lines of the terminal are asked for.
 */
const OUTPUT_LINES = 10

interface LoopStatsModalProps {
  project: LoopProject
  session: LoopSession | undefined
  onClose(): void
}

/** How a loop went. */
export function LoopStatsModal({ project, session, onClose }: LoopStatsModalProps) {
  const { name, path } = project
  const rounds = session?.recentLoops ?? []
  // Null when there are too few rounds to measure, as with a single one; the interval numbers are
  // then dashes.
  const intervals = intervalStats(rounds)
  // Without a time there is no detail, and Stat leaves its small line out.
  const clock = (at: number | null | undefined) => (at ? formatClock(at) : undefined)
  // "Status for" is reckoned from the clock at each render. No timer runs here, so it stands still
  // until something renders the dialog again.
  return (
    <Dialog label={`Statistics of ${name}`} width={480} className={styles.statistics} onDismiss={onClose}>
      <header className={styles.statisticsHead}>
        <Loop size={16} />
        <DialogTitle>{name}</DialogTitle>
        <LoopStatusWord status={session?.status} />
        <IconButton size="small" title="Close (Esc)" aria-label="Close" onClick={onClose}>
          <X size={16} />
        </IconButton>
      </header>
      <p className={`truncate ${styles.path}`} title={path}>
        {path}
      </p>
      <div className={styles.numbers}>
        <Stat label="Total loops" value={`#${session?.loopCount ?? 0}`} />
        <Stat label="Status for" value={session ? formatDuration(Date.now() - session.statusSince) : '—'} />
        <Stat
          label="Last loop"
          value={formatRelativeTime(session?.lastLoopAt)}
          detail={clock(session?.lastLoopAt)}
        />
        <Stat
          label="Started"
          value={formatRelativeTime(session?.startedAt)}
          detail={clock(session?.startedAt)}
        />
        <Stat label="Avg interval" value={intervals ? formatDuration(intervals.average) : '—'} />
        <Stat
          label="Min / Max"
          value={intervals ? `${formatDuration(intervals.min)} / ${formatDuration(intervals.max)}` : '—'}
        />
      </div>
      <h3 className={styles.heading}>Recent loops</h3>
      <RecentLoops rounds={rounds} />
      <h3 className={styles.heading}>Last output</h3>
      <LastOutput terminalId={session?.terminalId} />
    </Dialog>
  )
}

const Stat = ({ label, value, detail }: { label: string; value: string; detail?: string }) => (
  <div>
    <span>{label}</span>
    <b className="truncate" title={value}>
      {value}
    </b>
    {detail && <small>{detail}</small>}
  </div>
)

/**
 * Walks the rounds from the oldest, so that each finds its predecessor one place before, and only
 * then turns them round to have the newest on top. Rounds at 0, 90 and 270 seconds read: #3 +3m
 * 0s, #2 +1m 30s, #1 without a gap. The reversal works on the array that map made, so the
 * session's own list keeps its order.
 */
function RecentLoops({ rounds }: { rounds: LoopSession['recentLoops'] }) {
  if (rounds.length === 0) return <p className={styles.none}>No iterations recorded yet.</p>
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by keyboard
    <ol className={styles.rounds} tabIndex={0} aria-label="Recent loops">
      {rounds
        .map(({ index, at }, place) => {
          const earlier = rounds[place - 1]
          return (
            <li key={index}>
              <span>#{index}</span>
              <span>{formatClock(at)}</span>
              {earlier && <span>+{formatDuration(at - earlier.at)}</span>}
            </li>
          )
        })
        .reverse()}
    </ol>
  )
}

function LastOutput({ terminalId }: { terminalId: string | undefined }) {
  // Null means still loading, while an empty list means that there is nothing to show.
  const [lines, setLines] = useState<readonly string[] | null>(null)
  useEffect(() => {
    // An answer that comes after the dialog closed or the terminal changed is dropped; otherwise
    // the lines of an earlier terminal could replace the newer ones.
    let isCurrent = true
    const show = (lines: readonly string[]) => isCurrent && setLines(lines)
    if (terminalId === undefined) show([])
    else {
      // Read once per terminal, so later output doesn't appear. A failure is logged and shown like
      // a terminal without output, so that "Loading…" doesn't stay.
      window.api.getTerminalPreview(terminalId, OUTPUT_LINES).then(show, error => {
        console.error('[loops] The last output could not be read:', error)
        show([])
      })
    }
    return () => {
      isCurrent = false
    }
  }, [terminalId])
  // Trimming only decides whether there is any text; what is shown keeps its blank lines and
  // indents.
  const text =
    lines === null ? 'Loading…' : lines.join('\n').trim() ? lines.join('\n') : '(no output captured)'
  return <pre className={styles.output}>{text}</pre>
}
