/*
 * Shows the agents' used limits as small chips in the status bar, coloured by level through
 * `data-level`. `useUsage` joins a snapshot read once at mount with the updates that are pushed
 * later. The whole display is one button that leads to the alert settings, and it is absent until
 * at least one agent has reported something.
 */
import { Gauge } from 'lucide-react'
import { useEffect, useState } from 'react'
import { DEFAULT_USAGE_ALERTS } from '../../../shared/records/settings'
import type { UsageSnapshot, UsageWindow } from '../../../shared/usage'
import { useWindow } from '../model/model'
import { openSettings } from '../settings/open-settings'
import { useNow } from '../ui/use-now'
import styles from './status-bar.module.css'
import { formatReset, usageLevel } from './usage'

/** How much of the agents' limits is used, as far as the agents tell. */
export function UsageIndicator() {
  // Either agent can be missing, and so can each of its limits; a group appears only when it has a
  // limit to show.
  const { claude, codex } = useUsage()
  // The time until a reset passes by itself.
  useNow(Boolean(claude ?? codex))
  const alerts = useWindow(model => model.settings.usageAlerts) ?? DEFAULT_USAGE_ALERTS
  if (!claude && !codex) return null
  return (
    <button
      type="button"
      className={`${styles.item} ${styles.usage}`}
      title="Agent usage — click to configure alert thresholds"
      onClick={() => openSettings('agents', 'Usage Alerts')}
    >
      <Gauge size={12} />
      {(claude?.fiveHour || claude?.sevenDay) && (
        <span className={styles.who}>
          <b>CC</b>
          <WindowChip
            title="Claude Code · 5-hour limit"
            limit={claude.fiveHour}
            threshold={alerts.claudeThresholdPercent}
          />
          <WindowChip
            title="Claude Code · weekly limit"
            limit={claude.sevenDay}
            threshold={alerts.claudeThresholdPercent}
          />
        </span>
      )}
      {codex?.weekly && (
        <span className={styles.who}>
          <b>Codex</b>
          <WindowChip
            title={`Codex · weekly limit${codex.planType ? ` (${codex.planType})` : ''}`}
            limit={codex.weekly}
            threshold={alerts.codexThresholdPercent}
          />
        </span>
      )}
    </button>
  )
}

function useUsage(): UsageSnapshot {
  const [usage, setUsage] = useState<UsageSnapshot>({})
  useEffect(() => {
    // Two flags guard the first snapshot: `isFollowed` drops it after unmounting, `isTold` drops
    // it once an update was pushed.
    let isFollowed = true
    let isTold = false
    const release = window.api.onUsageUpdate(snapshot => {
      isTold = true
      setUsage(snapshot)
    })
    // Subscribing comes before this request, so an update that falls between the two isn't lost.
    window.api.getUsageSnapshot().then(
      // What was told meanwhile is newer.
      snapshot => isFollowed && !isTold && setUsage(snapshot),
      error => console.error('Failed to read the usage:', error),
    )
    return () => {
      isFollowed = false
      release()
    }
  }, [])
  return usage
}

interface WindowChipProps {
  title: string
  limit: UsageWindow | undefined
  threshold: number
}

/**
 * Renders nothing without a limit. The level is judged by the exact percentage and only the text
 * is rounded, so 94.6 reads 95% but isn't yet at the level for 95.
 */
const WindowChip = ({ title, limit, threshold }: WindowChipProps) =>
  limit && (
    <span
      title={`${title}\n${formatReset(limit.resetsAt)}`}
      data-level={usageLevel(limit.usedPercent, threshold)}
    >
      {limit.label} {Math.round(limit.usedPercent)}%
    </span>
  )
