import { X } from 'lucide-react'
import { type ComponentProps, useEffect, useState } from 'react'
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
/** News goes once somebody had it before them for so long. */
const NEWS_MS = 120_000
/** A try that is so near has as good as begun. */
const RETRY_NEAR_MS = 500
/** One that takes longer has reached the host, and waits there for something. */
const LONGEST_TRY_MS = 30_000

/** How long the person has seen the latest news of each session. */
const seenNews = new Map<string, { at: number; ms: number }>()

interface RemoteConnectionBarProps {
  sessionId: string
  host: string
  /** Only where something else covers it. */
  onShowTerminal?: (() => void) | undefined
}

/** Says over a remote session that its connection is gone, and what was lost with it once it is back. */
export function RemoteConnectionBar({ sessionId, host, onShowTerminal }: RemoteConnectionBarProps) {
  const info = useRemoteConnectionInfo(sessionId)
  const isUp = info?.state === 'connected'
  const now = useNow(info !== null && !isUp, TICK_MS)
  const label = remoteHostLabel(host)
  if (!info) return null
  if (isUp) {
    const newsAt = latestNews(info)
    return newsAt && <NewsBar key={newsAt} sessionId={sessionId} label={label} info={info} newsAt={newsAt} />
  }
  const tryingSince = info.state === 'connecting' ? info.since : info.retryAt
  if (tryingSince !== undefined && now - tryingSince >= LONGEST_TRY_MS) {
    // What is asked at the start stands at the top of the terminal.
    const isBelow = info.state === 'connecting' && !onShowTerminal
    return <HeldUpBar label={label} isBelow={isBelow} onShowTerminal={onShowTerminal} />
  }
  return info.state !== 'connecting' && <DownBar sessionId={sessionId} label={label} info={info} now={now} />
}

/** Whoever presses it writes on in the session. */
const Bar = (props: ComponentProps<'div'>) => (
  // biome-ignore lint/a11y/noStaticElementInteractions: only keeps the keyboard where it is
  <div className={styles.bar} onMouseDown={event => event.preventDefault()} {...props} />
)

interface HeldUpBarProps extends Pick<RemoteConnectionBarProps, 'onShowTerminal'> {
  label: string
  isBelow: boolean
}

/** Nobody can tell from here which of the two it is. */
const HeldUpBar = ({ label, isBelow, onShowTerminal }: HeldUpBarProps) => (
  <Bar data-place={isBelow ? 'bottom' : undefined}>
    <Banner
      tone="warning"
      mark={<StatusDot state="waiting" title="Connecting" pulsing />}
      action={
        onShowTerminal && (
          <Button size="small" onClick={onShowTerminal}>
            Show Terminal
          </Button>
        )
      }
    >
      {`Still connecting to ${label}: ssh may be asking something in the terminal. If not, a login file on ${label} keeps Orvane’s script from running.`}
    </Banner>
  </Bar>
)

interface NewsBarProps {
  sessionId: string
  label: string
  info: RemoteConnectionInfo
  newsAt: number
}

function NewsBar({ sessionId, label, info, newsAt }: NewsBarProps) {
  const known = seenNews.get(sessionId)
  const [seenMs, setSeenMs] = useState(known?.at === newsAt ? known.ms : 0)
  const isOver = seenMs >= NEWS_MS
  useEffect(() => {
    seenNews.set(sessionId, { at: newsAt, ms: seenMs })
  }, [sessionId, newsAt, seenMs])
  useEffect(() => {
    if (isOver) return
    const timer = setInterval(() => document.hasFocus() && setSeenMs(ms => ms + TICK_MS), TICK_MS)
    return () => clearInterval(timer)
  }, [isOver])
  if (isOver) return null
  const close = () => setSeenMs(NEWS_MS)
  return (
    <Bar data-tone="news">
      <Banner
        action={
          <IconButton size="small" title="Close" onClick={close}>
            <X size={14} />
          </IconButton>
        }
      >
        {newsAt === info.restartedAt
          ? info.endedWithLine
            ? `The connection was lost, and the session on ${label} ended with it — a new one started there.`
            : `The session was not running on ${label} any more (did it restart?) — a new one started there.`
          : `What you typed before the connection was lost may not have reached ${label}.`}
      </Banner>
    </Bar>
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
  const isTrying = info.retryAt !== undefined && info.retryAt - now <= RETRY_NEAR_MS
  const retry = async () => {
    isAsking.set(true)
    const isAsked = await window.api.remoteRetryNow(sessionId).catch(error => {
      console.error('Failed to ask for the connection:', error)
      return false
    })
    if (!isAsked) isAsking.set(false)
  }
  return (
    <Bar title={DOWN_HINTS[isFailing ? 'failing' : 'waiting']}>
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
          <Button size="small" disabled={isAsking.value || isTrying} onClick={retry}>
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
            {isTrying ? 'trying…' : `next try in ${ago(info.retryAt - now)}`}
          </span>
        )}
      </Banner>
    </Bar>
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
