/*
 * Marks a session that runs on another machine, either as a bare icon or as a chip with the host's
 * name. Both forms share the tooltip, the warning dot and the data-state that the stylesheet can
 * colour by.
 */
import { Server } from 'lucide-react'
import type { RemoteConnectionState } from '../../../../shared/remote/connection'
import { remoteHostLabel } from '../../../../shared/remote/host-name'
import styles from './host-mark.module.css'

const STATE_WORDS: Readonly<Record<RemoteConnectionState, string>> = {
  connected: 'connected',
  connecting: 'connecting…',
  waiting: 'waiting — connection dropped, reconnecting (the session keeps running there)',
  failing: 'cannot connect — ssh does not get through',
}

export interface HostMarkProps {
  host: string
  /** Of the connection to it; null while there is none. */
  state: RemoteConnectionState | null
  /** The folder on the host. */
  cwd?: string
  compact?: boolean
  iconOnly?: boolean
  maxWidth?: number
}

/** The machine that a session runs on, in the colour of the connection to it. */
export function HostMark({ host, state, cwd, compact, iconOnly, maxWidth }: HostMarkProps) {
  const words = state && STATE_WORDS[state]
  // Absent parts drop out: host h with folder /srv and no state gives 'Runs on h over ssh · /srv'.
  // The tooltip keeps the host as given, while the label is shortened by remoteHostLabel.
  const title = [`Runs on ${host} over ssh`, cwd, words].filter(Boolean).join(' · ')
  const label = remoteHostLabel(host)
  // Only a dropped or failing connection gets the dot; connecting does not.
  const dot = (state === 'waiting' || state === 'failing') && <span className={styles.dot} />

  // This form has no visible text, so the aria-label carries the name and the state. Here compact
  // and maxWidth have no effect.
  if (iconOnly) {
    return (
      <span
        className={styles.icon}
        data-state={state ?? 'connected'}
        role="img"
        title={title}
        aria-label={`Remote host ${label}${words ? ` (${words})` : ''}`}
      >
        <Server size={12} />
        {dot}
      </span>
    )
  }
  return (
    <span
      className={compact ? `${styles.chip} ${styles.compact}` : styles.chip}
      data-state={state ?? 'connected'}
      title={title}
      style={{ maxWidth }}
    >
      {dot}
      <span className="truncate">{label}</span>
    </span>
  )
}
