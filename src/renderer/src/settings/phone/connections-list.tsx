/*
 * Lists the phones that are connected and, while it is on the page, asks for the state every 15
 * seconds. It keeps none of it: a fresh state goes up through `onState` and comes back as a prop.
 */
import { Smartphone } from 'lucide-react'
import { useEffect } from 'react'
import type { PhoneState } from '../../../../shared/phone/state'
import { computerWord } from '../../ui/mac'
import { Chip } from '../../ui/marks/labels'
import { StatusDot } from '../../ui/marks/status-dot'
import styles from './phone-section.module.css'
import { sinceText } from './words'

/** Nobody tells when a phone has been away for a minute. */
const REFRESH_MS = 15_000
/**
 * The keys are the values of a connection's `route`; a new route needs its label here.
 */
const ROUTE_LABEL = { tailscale: 'Tailscale', local: `USB or this ${computerWord}` }

interface ConnectionsProps {
  state: PhoneState
  onState(state: PhoneState): void
}

export function PhoneConnectionsList({ state: { connections }, onState }: ConnectionsProps) {
  // A new `onState` starts the timer afresh, so the caller should pass one that stays the same
  // between renders.
  useEffect(() => {
    // clearInterval can't stop a request that is under way; this drops its answer once the list is
    // gone.
    let isShown = true
    const read = () => {
      window.api.getPhoneState().then(
        state => isShown && onState(state),
        error => console.warn('[phone] state read failed', error),
      )
    }
    // The first read comes after 15 seconds, as the caller already has a state. A failed one
    // leaves the list as it is, and the next tick tries again.
    const timer = setInterval(read, REFRESH_MS)
    return () => {
      isShown = false
      clearInterval(timer)
    }
  }, [onState])

  return (
    <section className={styles.step}>
      <h4 className={styles.head}>Connected now ({connections.length})</h4>
      {connections.length === 0 && <p className={styles.note}>No phone has the page open.</p>}
      {connections.map(({ key, label, kind, route, browser, role, since, live }) => (
        <div key={key} className={styles.row}>
          <StatusDot
            state={live ? 'working' : 'idle'}
            title={live ? 'A chat or terminal is open' : 'Opened the page in the last minute'}
          />
          <Smartphone size={14} />
          <span className="truncate">
            {label}
            {kind === 'owner' && <small title={`This ${computerWord}’s Tailscale account`}> (you)</small>}
          </span>
          <Chip>{ROUTE_LABEL[route]}</Chip>
          {browser && <small className={`truncate ${styles.browser}`}>{browser}</small>}
          {role === 'watch' && <small>view only</small>}
          <time title={`Connected ${new Date(since).toLocaleString()}`}>since {sinceText(since)}</time>
        </div>
      ))}
    </section>
  )
}
