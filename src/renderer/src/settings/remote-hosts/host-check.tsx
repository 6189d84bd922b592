/*
 * Turns the result of a host check into labelled lines, each with a tone, and draws them as a
 * list. The wording and the tones are decided in `linesOf` and its helpers, which are plain
 * functions without React; the component only maps a tone to its icon and a data attribute. The
 * label serves as the React key, so no two lines of one check may share it.
 */
import { Check, CircleX, TriangleAlert } from 'lucide-react'
import { Fragment } from 'react'
import type { RemoteHostCheck } from '../../../../shared/remote/hosts'
import { isTmuxTooOld, OLDEST_TMUX } from '../../../../shared/remote/tmux'
import styles from './remote-hosts.module.css'

/**
 * The keys are the tones themselves: `Line` takes its type from them, so a new tone needs an icon
 * here first.
 */
const ICONS = { good: Check, careful: TriangleAlert, bad: CircleX }

interface Line {
  label: string
  text: string
  tone: keyof typeof ICONS
}

/** What a look at a host found, one line for each thing that a session there needs. */
export const HostCheck = ({ check }: { check: RemoteHostCheck }) => (
  <dl className={styles.checks} aria-live="polite">
    {linesOf(check).map(({ label, text, tone }) => {
      const Icon = ICONS[tone]
      return (
        <Fragment key={label}>
          <dt>{label}</dt>
          <Icon size={14} data-tone={tone} />
          <dd data-tone={tone}>{text}</dd>
        </Fragment>
      )
    })}
  </dl>
)

/**
 * Without a connection nothing else could be looked at, so the failure is the only line. Otherwise
 * the time is shown in seconds with one decimal: 1234 ms reads 1.2 s.
 */
export function linesOf(check: RemoteHostCheck): Line[] {
  const { connected, error, tookMs, tmux, claude, codex } = check
  const label = 'Connection'
  if (!connected) return [{ label, text: error ?? 'Could not connect.', tone: 'bad' }]
  const program = (label: string, version: string | null | undefined, without = 'Not installed'): Line => ({
    label,
    text: version ?? without,
    tone: version ? 'good' : 'careful',
  })
  // A missing program is only a warning, whereas a tmux that is too old is bad. The login and
  // token lines concern Claude alone and appear only where it was found.
  return [
    { label, text: `Connected (${(tookMs / 1000).toFixed(1)} s)`, tone: 'good' },
    tmux && isTmuxTooOld(tmux)
      ? {
          label: 'tmux',
          text: `${tmux} — too old for sessions, which need ${OLDEST_TMUX} or newer`,
          tone: 'bad',
        }
      : program('tmux', tmux, 'Not installed — sessions end when the connection drops'),
    program('Claude Code', claude),
    program('Codex', codex),
    ...(claude ? [loginLine(check), tokensLine(check)] : []),
  ]
}

function loginLine({ claudeLogin, claudeAuthMethod }: RemoteHostCheck): Line {
  const label = 'Claude login'
  if (claudeLogin === 'logged-in') {
    return { label, text: `Logged in${claudeAuthMethod ? ` (${claudeAuthMethod})` : ''}`, tone: 'good' }
  }
  const text =
    claudeLogin === 'logged-out'
      ? "Not logged in — over ssh a Mac's keychain is locked; a setup token is needed"
      : 'Unknown'
  return { label, text, tone: 'careful' }
}

/**
 * A missing list counts as an empty one.
 */
function tokensLine({ claudeTokens = [] }: RemoteHostCheck): Line {
  const words = claudeTokens.map(({ name, loggedIn }) => {
    // Null means that the login state is not known, which is different from being logged out.
    if (loggedIn === null) return `${name} ?`
    return loggedIn ? `${name} ✓` : `${name} ✗ not logged in`
  })
  // `every` is true for an empty list, hence the check of the length. An unknown state is falsy,
  // so a single one keeps the whole line from being good.
  const isGood = words.length > 0 && claudeTokens.every(({ loggedIn }) => loggedIn)
  return {
    label: 'Setup tokens',
    text: words.join(' · ') || 'None in ~/.config/orvane-tokens',
    tone: isGood ? 'good' : 'careful',
  }
}
