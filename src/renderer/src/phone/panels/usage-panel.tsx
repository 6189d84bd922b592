/*
 * Shows how much of each usage window is spent, from one answer with the fields `app` and
 * `ostrel`. The panel does the reading and holds the result, which flows down through Groups and
 * Accounts to Bar, where a window becomes a line or, if it is missing, nothing. A failed read
 * leaves the earlier numbers in place under its note, and is tried again once the line answers.
 */
import { Gauge, RefreshCw, X } from 'lucide-react'
import { useCallback, useEffect, useState } from 'react'
import { PHONE_API, type PhoneUsageResponse } from '../../../../shared/phone/api'
import type { AppUsageWindow, OstrelAccount, OstrelAccountList } from '../../../../shared/usage'
import { IconButton } from '../../ui/button'
import { computerWord } from '../../ui/mac'
import { Progress } from '../../ui/measures'
import { read } from '../requests/client'
import { onceAnswering } from '../requests/page-return'
import { Panel, PanelNote } from './panel'
import { untilReset } from './until-reset'
import styles from './usage-panel.module.css'

const WARN_PERCENT = 80

/** How much of the agents' limits is used. It is read when it opens, and when the person asks. */
export default function PhoneUsagePanel({ onClose }: { onClose(): void }) {
  const [usage, setUsage] = useState<PhoneUsageResponse | null>(null)
  const [isReading, setIsReading] = useState(true)
  const [hasFailed, setHasFailed] = useState(false)
  // Keeps its identity between renders, which the effects below rely on: a new function each time
  // would start a read after each render.
  const readAgain = useCallback(async () => {
    setIsReading(true)
    // Clearing this also ends the wait for an answer, through the cleanup of the second effect.
    setHasFailed(false)
    try {
      setUsage(await read<PhoneUsageResponse>(PHONE_API.usage, ['app', 'ostrel']))
    } catch {
      setHasFailed(true)
    }
    setIsReading(false)
  }, [])
  useEffect(() => void readAgain(), [readAgain])
  // onceAnswering tells a single time, but a read that fails again sets `hasFailed` anew and so
  // waits for the next answer. Closing the panel ends the waiting.
  useEffect(() => (hasFailed ? onceAnswering(() => void readAgain()) : undefined), [hasFailed, readAgain])
  return (
    <Panel
      label="Usage"
      head={
        <>
          <Gauge size={20} />
          <h2>
            Usage <small role="status">{isReading && 'Reading…'}</small>
          </h2>
          <IconButton title="Read again" disabled={isReading} onClick={readAgain}>
            <RefreshCw size={20} />
          </IconButton>
          <IconButton title="Close usage" onClick={onClose}>
            <X size={22} />
          </IconButton>
        </>
      }
    >
      <div className={styles.list}>
        {hasFailed && <PanelNote>Couldn't read usage from the {computerWord}.</PanelNote>}
        {!usage && !hasFailed && <PanelNote>Reading…</PanelNote>}
        {usage && <Groups {...usage} />}
      </div>
    </Panel>
  )
}

function Groups({ app: { claude, codex }, ostrel }: PhoneUsageResponse) {
  // Looks at the windows, not at what holds them: a `claude` with neither window counts as
  // nothing. An `ostrel` without accounts counts as something, since it has a note of its own.
  if (!claude?.fiveHour && !claude?.sevenDay && !codex?.weekly && !ostrel) {
    return (
      <PanelNote>No usage yet — it shows after Claude Code or Codex runs on the {computerWord}.</PanelNote>
    )
  }
  return (
    <>
      {(claude?.fiveHour || claude?.sevenDay) && (
        <section>
          <h3>Claude Code</h3>
          <Bar label="5h" window={claude.fiveHour} />
          <Bar label="7d" window={claude.sevenDay} />
        </section>
      )}
      {codex?.weekly && (
        <section>
          <h3>Codex</h3>
          <Bar label="7d" window={codex.weekly} />
        </section>
      )}
      {ostrel && <Accounts {...ostrel} />}
    </>
  )
}

const Accounts = ({ accounts, codex }: OstrelAccountList) => (
  <section>
    <h3>ostrel accounts</h3>
    {accounts.length === 0 && <PanelNote>No accounts saved in ostrel.</PanelNote>}
    {accounts.map(account => (
      <Account key={account.label} {...account} />
    ))}
    {codex && (
      <>
        <h4>Codex (ostrel)</h4>
        <Bar label="#1" window={codex.primary} />
        <Bar label="#2" window={codex.secondary} />
      </>
    )}
  </section>
)

function Account({ label, active, status, fiveHour, sevenDay }: OstrelAccount) {
  // Only an explicit false warns, not undefined. A missing or unreadable moment gives null, which
  // hides the line too. With 90 minutes left it reads "Runs out in 1h 30m at this pace".
  const runsOut = sevenDay?.willLastToReset === false && untilReset(sevenDay.projectedExhaustionAt)
  return (
    <>
      <h4>
        {label}
        {active && <span className={styles.active}>active</span>}
        {status !== 'ok' && <span>{status.replaceAll('_', ' ')}</span>}
      </h4>
      <Bar label="5h" window={fiveHour} />
      <Bar label="7d" window={sevenDay} />
      {runsOut && <p className={styles.warning}>Runs out {runsOut} at this pace</p>}
    </>
  )
}

function Bar({ label, window }: { label: string; window: AppUsageWindow | undefined }) {
  if (!window) return null
  // Rounded before it is compared, so 79.5 shows as 80% and warns. The limits come last: 104.2
  // gives 100, and Progress gets at most 1.
  const used = Math.min(Math.max(Math.round(window.usedPercent), 0), 100)
  const isNear = used >= WARN_PERCENT
  const resets = untilReset(window.resetsAt)
  return (
    <div className={styles.bar} data-near={isNear || undefined}>
      <span>{label}</span>
      <Progress label={`${label} used`} value={used / 100} isWarning={isNear} />
      <b>{used}%</b>
      <span>{resets && `resets ${resets}`}</span>
    </div>
  )
}
