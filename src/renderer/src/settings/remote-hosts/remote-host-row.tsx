/*
 * Shows one remote host with its switch and its buttons for checking, editing and deleting, and
 * gives way to the form while it is edited. Changes go to the main process, and the row draws only
 * what its `host` prop says, so a switch moves once the list brings the new value. The result of a
 * check is the exception: it lives here, in `useCheck`, bound to the target it was made for.
 */
import { Server } from 'lucide-react'
import { useRef, useState } from 'react'
import { remoteHostDestination } from '../../../../shared/remote/host-name'
import type { RemoteHost, RemoteHostCheck } from '../../../../shared/remote/hosts'
import { Button } from '../../ui/button'
import { Switch } from '../../ui/choices'
import { Chip } from '../../ui/marks/labels'
import { Spinner } from '../../ui/measures'
import { SureButton } from '../../ui/sure-button'
import { Entry } from '../entry'
import { HostCheck } from './host-check'
import { RemoteHostForm } from './remote-host-form'
import styles from './remote-hosts.module.css'

/** So long the second press on Delete may take. */
const SURE_MS = 4000

export function RemoteHostRow({ host }: { host: RemoteHost }) {
  const { id, name, target, enabled, defaultCwd, claudeAccount, addedBy } = host
  /** False once that has ended. */
  const [isEditing, setIsEditing] = useState<boolean>()
  // Called before the early return below, because React needs the same hooks in each render. It
  // also lets an answer outlast the form: editing only the name keeps it, while a new target hides
  // it.
  const check = useCheck(host)
  // Undefined before the first edit, true during one, false after it. Edit takes the focus only
  // for false, so closing the form returns the focus there, and a freshly opened page does not
  // jump to a row.
  if (isEditing) {
    return (
      <RemoteHostForm
        host={host}
        onSave={input => window.api.updateRemoteHost(id, input)}
        onClose={() => setIsEditing(false)}
      />
    )
  }
  // For calls whose result the row does not use. A failure is logged rather than left as an
  // unhandled rejection, and the row goes on showing the host as it was.
  const act = (done: Promise<unknown>) =>
    done.catch(error => console.error(`[remote] ${name} could not be changed:`, error))
  return (
    <Entry
      icon={<Server size={16} className={enabled ? styles.remote : undefined} />}
      name={name}
      isOff={!enabled}
      beside={
        <>
          {!enabled && <Chip>Off</Chip>}
          {addedBy === 'api' && (
            <span className={styles.byApi}>
              <Chip title="Added through the AI Control API — an agent may edit or remove it; you can too">
                Added by API
              </Chip>
            </span>
          )}
        </>
      }
      control={
        <Switch
          aria-label={`Turn ${enabled ? 'off' : 'on'} ${name}`}
          title={
            enabled
              ? 'On — offered for new sessions'
              : 'Off — not offered for new sessions; open ones keep running'
          }
          checked={enabled}
          onChange={isOn => act(window.api.updateRemoteHost(id, { enabled: isOn }))}
        />
      }
      buttons={
        <>
          <Button
            kind="quiet"
            size="small"
            disabled={check.isRunning}
            icon={check.isRunning && <Spinner label="Checking" />}
            onClick={check.run}
          >
            {check.isRunning ? 'Checking…' : 'Check'}
          </Button>
          <Button
            kind="quiet"
            size="small"
            autoFocus={isEditing === false}
            onClick={() => setIsEditing(true)}
          >
            Edit
          </Button>
          <SureButton
            className={styles.delete}
            kind="quiet"
            title="Open sessions on this host keep running"
            question="Delete — sure?"
            withinMs={SURE_MS}
            onSure={() => act(window.api.removeRemoteHost(id))}
          >
            Delete
          </SureButton>
        </>
      }
      more={check.answer && <HostCheck check={check.answer} />}
    >
      <code className="truncate" title={remoteHostDestination(target) ?? target}>
        {target}
        {defaultCwd && ` · ${defaultCwd}`}
      </code>
      {claudeAccount && (
        <span>Claude: {claudeAccount.mode === 'oxsw' ? 'follows oxsw' : claudeAccount.name}</span>
      )}
    </Entry>
  )
}

/** The last look at what a host has. It holds for as long as the host stays where it is. */
function useCheck({ id, target }: RemoteHost) {
  // Null means that no check was made; an answer of null inside it means that one is running.
  const [state, setState] = useState<{ of: string; answer: RemoteHostCheck | null } | null>(null)
  const runs = useRef(0)
  // Compared during render, so an answer for an old target disappears at once, without an effect
  // to clear it.
  const current = state?.of === target ? state : null
  const run = async () => {
    // A ref rather than state, since it must be readable at once after the await. If a second run
    // starts while the first is out, the first comes back with 1 against a current 2 and is
    // dropped.
    const number = ++runs.current
    setState({ of: target, answer: null })
    // A rejection becomes an ordinary answer. Without this the state would keep its null, and the
    // button would stay disabled on "Checking…".
    const answer = await window.api.checkRemoteHost(id).catch((error): RemoteHostCheck => {
      console.error('[remote] a host could not be checked:', error)
      return { connected: false, error: 'The check did not finish.', tookMs: 0 }
    })
    // Keeps the `of` from the start of the run. If the target changed meanwhile, the answer is
    // stored under the old one and is therefore not shown.
    if (number === runs.current) setState(state => state && { ...state, answer })
  }
  // The answer is undefined without a check and null during one; the row shows no lines in either
  // case.
  return { answer: current?.answer, isRunning: current !== null && current.answer === null, run }
}
