import { X } from 'lucide-react'
import { useState } from 'react'
import type { RemoteConnectionInfo } from '../../../../shared/remote/connection'
import { remoteHostLabel } from '../../../../shared/remote/host-name'
import { useRemoteConnectionInfo } from '../../model/pushed/remote-states'
import { Button, IconButton } from '../../ui/button'
import { StatusDot } from '../../ui/marks/status-dot'
import { Banner } from '../../ui/places'
import { useNow } from '../../ui/use-now'
import { ago } from './ago'
import styles from './remote-connection-bar.module.css'

const TICK_MS = 1000
const NEWS_MS = 120_000
/** A try that is so near has as good as begun. */
const RETRY_NEAR_MS = 500

/** Which news the person has been told, by the session's id. */
const closedNotices = new Map<string, number>()

/** Says over a remote session that its connection is gone, and what was lost with it once it is back. */
export function RemoteConnectionBar({ sessionId, host }: { sessionId: string; host: string }) {
  const info = useRemoteConnectionInfo(sessionId)
  const [closedAt, setClosedAt] = useState(closedNotices.get(sessionId))
  const isDown = info?.state === 'waiting' || info?.state === 'failing'
  const newsAt = info?.state === 'connected' ? latestNews(info) : undefined
  const isUntold = newsAt !== undefined && newsAt !== closedAt
  const now = useNow(isDown || isUntold, TICK_MS)
  const label = remoteHostLabel(host)

  if (info && isDown) return <DownBar sessionId={sessionId} label={label} info={info} now={now} />
  if (!isUntold || now - newsAt >= NEWS_MS) return null
  const close = () => {
    closedNotices.set(sessionId, newsAt)
    setClosedAt(newsAt)
  }
  return (
    <div className={styles.bar} data-tone="news">
      <Banner
        action={
          <IconButton size="small" title="Close" onClick={close}>
            <X size={14} />
          </IconButton>
        }
      >
        {newsAt === info?.restartedAt
          ? `The session was not running on ${label} any more (did it restart?) — a new one started there.`
          : `What you typed before the connection was lost may not have reached ${label}.`}
      </Banner>
    </div>
  )
}

const latestNews = ({ restartedAt, keysLostAt }: RemoteConnectionInfo) =>
  // What was typed for a session that is gone doesn't matter any more.
  restartedAt !== undefined && restartedAt >= (keysLostAt ?? 0) ? restartedAt : keysLostAt

interface DownBarProps {
  sessionId: string
  label: string
  info: RemoteConnectionInfo
  now: number
}

function DownBar({ sessionId, label, info, now }: DownBarProps) {
  const isFailing = info.state === 'failing'
  const isAsking = useAsking(info)
  const retry = async () => {
    isAsking.set(true)
    const isAsked = await window.api.remoteRetryNow(sessionId).catch(error => {
      console.error('Failed to ask for the connection:', error)
      return false
    })
    if (!isAsked) isAsking.set(false)
  }
  return (
    <div className={styles.bar} title={DOWN_HINTS[isFailing ? 'failing' : 'waiting']}>
      <Banner
        tone={isFailing ? 'danger' : 'warning'}
        mark={
          isFailing ? (
            <StatusDot state="error" title="Cannot connect" />
          ) : (
            <StatusDot state="waiting" title="Reconnecting" pulsing />
          )
        }
        action={
          <Button size="small" disabled={isAsking.value} onClick={retry}>
            Retry now
          </Button>
        }
      >
        {isFailing ? `Cannot reach ${label}` : `Connection to ${label} lost `}
        {/* Each second would be read out. */}
        {!isFailing && (
          <span aria-hidden className={styles.time}>
            {ago(now - info.since)} ago
          </span>
        )}
        {info.retryAt !== undefined && (
          <span aria-hidden className={`${styles.time} ${styles.next}`}>
            {' · '}
            {info.retryAt - now > RETRY_NEAR_MS ? `next try in ${ago(info.retryAt - now)}` : 'trying…'}
          </span>
        )}
      </Banner>
    </div>
  )
}

const DOWN_HINTS = {
  failing:
    'ssh does not get through to the host. Check the host, the network or the ssh key in the terminal.',
  waiting: 'The session keeps running on the host; Orvane reconnects to it.',
}

/** Every new word about the connection ends the wait for one. */
function useAsking(info: RemoteConnectionInfo) {
  const [askedAt, setAskedAt] = useState<RemoteConnectionInfo | null>(null)
  return { value: askedAt === info, set: (isAsking: boolean) => setAskedAt(isAsking ? info : null) }
}
