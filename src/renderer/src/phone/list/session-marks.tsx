/*
 * Draws the small marks of a phone session: a dot for its state, an icon, and a tag for the
 * machine it runs on. The components hold no state of their own and turn their props straight into
 * elements. The wording comes from two lookup tables keyed by the shared state types, so a state
 * added to either type does not compile until it has words here.
 */
import { Bot, Server, SquareTerminal } from 'lucide-react'
import type { PhoneSessionRow, PhoneSessionState } from '../../../../shared/phone/sessions'
import type { RemoteConnectionState } from '../../../../shared/remote/connection'
import { LogoPicture } from '../../session-parts/marks/template-icon'
import { AgentLogo } from '../../ui/marks/agent-logo'
import { SessionRoleIcon } from '../../ui/marks/session-role-icon'
import { StatusDot } from '../../ui/marks/status-dot'
import styles from './session-marks.module.css'

const STATE_TITLES: Readonly<Record<PhoneSessionState, string>> = {
  waiting: 'Waiting for you',
  error: 'Turn failed',
  done: 'Finished — not viewed yet',
  working: 'Working',
  idle: 'Idle',
  stopped: 'Not running',
  exited: 'Exited',
}

export function SessionDot({ state }: { state: PhoneSessionState }) {
  const title = STATE_TITLES[state]
  if (state === 'stopped' || state === 'exited') {
    return <span className={styles.off} role="img" title={title} aria-label={title} />
  }
  // Stopped and exited have returned above, so this leaves waiting, error and done to get the
  // ring.
  const wantsPerson = state !== 'working' && state !== 'idle'
  return <StatusDot state={state} title={title} ring={wantsPerson} />
}

/** What a session is for, else what it was started from, else who drives it, else what runs in it. */
export function RowIcon({ session, logo }: { session: PhoneSessionRow; logo: string | undefined }) {
  // An icon kind whose data is missing falls through: 'role' without a workRole ends at the
  // agent's logo, or at the terminal if there is no agent.
  const { icon, workRole, agent } = session
  if (icon === 'role' && workRole) return <SessionRoleIcon role={workRole} size={17} />
  if (icon === 'logo' && logo) return <LogoPicture logo={logo} size={17} />
  if (icon === 'ai') return <Bot size={17} color="var(--ai)" aria-hidden />
  return agent ? <AgentLogo agent={agent} size={16} /> : <SquareTerminal size={17} aria-hidden />
}

const HOST_STATE_WORDS: Readonly<Record<RemoteConnectionState, string>> = {
  connected: 'connected',
  connecting: 'connecting',
  waiting: 'waiting — reconnecting, it keeps running there',
  failing: 'cannot connect',
}

/** The machine that a session runs on, in the colour of the connection to it. */
export function PhoneHostTag({ host, state }: { host: string; state: RemoteConnectionState | undefined }) {
  // Without a state the title is just "Runs on" and the host, though data-state below then counts
  // as connected.
  const title = [`Runs on ${host}`, state && (HOST_STATE_WORDS[state] ?? state)].filter(Boolean).join(' · ')
  return (
    <span className={styles.host} data-state={state ?? 'connected'} title={title}>
      <Server size={13} aria-hidden />
      <span className="truncate">{host}</span>
    </span>
  )
}
