/*
 * Turns the phone server on and off and, while it runs, shows who is connected, how to reach it,
 * and the pairing, devices and alerts. One PhoneState feeds the whole page. Requests that change
 * it go through `act`, which marks the page busy, takes over the state that comes back and keeps
 * the failure for the line under the switch. The list of connections refreshes the same state by
 * itself. Only the switch also reports to the settings, with `noteStored`.
 */
import { Bell, Smartphone, Trash2 } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { PhoneRole, PhoneState } from '../../../../shared/phone/state'
import { DEFAULT_PHONE } from '../../../../shared/records/settings'
import { errorWords } from '../../../../shared/text/error-words'
import { usePhoneState } from '../../model/phone-state'
import { Button, IconButton } from '../../ui/button'
import { CopyButton } from '../../ui/copy-button'
import { computerWord } from '../../ui/mac'
import { Spinner } from '../../ui/measures'
import { useKeptKeyboard } from '../../ui/rows/kept-keyboard'
import { useNow } from '../../ui/use-now'
import { Lead, PageTitle, Setting, StatusLine, SwitchSetting } from '../rows'
import type { SectionProps } from '../section'
import { PhoneConnectionsList } from './connections-list'
import styles from './phone-section.module.css'
import { QrCode } from './qr-code'
import { minutesLeft, ROLE_WORDS } from './words'

const PAIRING_REDRAW_MS = 15_000

/**
 * Takes a function, not a promise, so that the request starts after the busy mark is set and the
 * old failure cleared. A failed request comes back as null instead of a rejection: callers test
 * the answer and need no catch.
 */
type Act = (ask: () => Promise<PhoneState>) => Promise<PhoneState | null>

/** Lets phones in and shows which are there. All of it is in force at once. */
export function PhoneSection({ settings, noteStored }: SectionProps) {
  // Empty until the first state is there. Till then the switch is disabled, and nothing below it
  // is drawn.
  const [state, setState] = usePhoneState()
  const [isBusy, setIsBusy] = useState(false)
  /** What came of the last action: the next news of the phones say nothing of it. */
  const [failure, setFailure] = useState<string | null>(null)
  const act: Act = async ask => {
    setIsBusy(true)
    setFailure(null)
    try {
      const answer = await ask()
      setState(answer)
      // A request can be answered and still carry an error. The state is taken over all the same,
      // and the caller gets an answer that isn't null.
      setFailure(answer.error ?? null)
      return answer
    } catch (error) {
      console.error('[phone] could not be changed:', error)
      setFailure(errorWords(error))
      return null
    } finally {
      // Runs after both returns above, so a failure can't leave the switch disabled.
      setIsBusy(false)
    }
  }
  const turn = async (isOn: boolean) => {
    const answer = await act(() => window.api.setPhoneEnabled(isOn))
    // What is noted is whether the server runs, not what was asked for. If it was to be turned on
    // and the answer says `running: false`, `enabled` becomes false. The spreads keep the other
    // phone settings, with defaults for those that are missing.
    if (answer) noteStored({ phone: { ...DEFAULT_PHONE, ...settings.phone, enabled: answer.running } })
  }

  // The failure of the last action goes before the error in the state. It stays until the next
  // action begins, even when newer states arrive without an error.
  const problem = failure ?? state?.error
  // The steps and lists below the switch hang on `state.running`: they go as soon as a state says
  // that the server has stopped, and what they kept themselves, such as the outcome of a test
  // alert, goes with them.
  return (
    <>
      <PageTitle>
        <span className={styles.title}>
          <Smartphone size={18} />
          Phone
        </span>
      </PageTitle>
      <Lead>
        See this {computerWord}’s sessions on your phone — their chat and their terminal — answer questions
        and type, and get an alert when an agent needs you. The phone reaches the {computerWord} over
        Tailscale; nothing is opened to the internet.
      </Lead>
      <SwitchSetting
        name="Phone connection"
        note="Off by default. On: a small server on 127.0.0.1 only, apart from the AI Control API. Off: it closes and every phone is cut off. Quitting the app turns it off too."
        checked={state?.running === true}
        disabled={isBusy || !state}
        mark={isBusy && <Spinner label="Changing" />}
        onChange={turn}
      >
        {problem && <StatusLine tone="wrong">{problem}</StatusLine>}
        {state?.running && (
          <p className={styles.address}>
            Listening on <code className={styles.mono}>{state.localUrl}</code> · {state.connected} connected
          </p>
        )}
      </SwitchSetting>
      {state?.running && (
        <>
          <PhoneConnectionsList state={state} onState={setState} />
          <Step title="1. Let the phone reach it — run once in a terminal">
            <p className={styles.note}>
              Tailscale serves it as HTTPS to your own devices only. The app does not run this for you. Never
              use <code className={styles.mono}>tailscale funnel</code> — that is the public internet, and the
              app refuses it.
            </p>
            <CommandLine text={state.serveCommand} />
            <p className={styles.note}>To undo it later:</p>
            <CommandLine text={state.serveOffCommand} />
          </Step>
          <Step title="2. Open it on the phone">
            <PhoneAddress state={state} />
          </Step>
          <Pairing state={state} act={act} />
          <PairedDevices state={state} act={act} />
          <Alerts state={state} />
        </>
      )}
    </>
  )
}

const Step = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className={styles.step}>
    <h4 className={styles.head}>{title}</h4>
    {children}
  </section>
)

/**
 * The text shown and the text copied are the same value, so what is pasted is what was read.
 */
const CommandLine = ({ text }: { text: string }) => (
  <div className={styles.command}>
    <code className={styles.mono}>{text}</code>
    <CopyButton kind="quiet" value={text} />
  </div>
)

/**
 * Two questions are answered apart from each other. That Tailscale is stopped is said above
 * whatever follows, even above an address that is known. Without an address, `found` tells whether
 * the name is missing or Tailscale itself.
 */
function PhoneAddress({ state: { tailscale, phoneUrl } }: { state: PhoneState }) {
  return (
    <>
      {tailscale.stopped && (
        <StatusLine tone="wrong">
          Tailscale is switched off on this {computerWord}, so no phone can reach it. Turn it on from the
          Tailscale menu (Connect), or run <code className={styles.mono}>tailscale up</code>.
        </StatusLine>
      )}
      {phoneUrl ? (
        <div className={styles.open}>
          <QrCode text={phoneUrl} />
          <div>
            <code className={styles.mono}>{phoneUrl}</code>
            <p className={styles.note}>
              Scan with the phone’s camera. On iPhone, then Share → Add to Home Screen — alerts need the Home
              Screen app (iOS 16.4+).
            </p>
            {tailscale.owner && (
              <p className={styles.note}>Phones signed in as {tailscale.owner} get in without a code.</p>
            )}
            {tailscale.isShared && (
              <p className={styles.note}>
                Other people can log in to this {computerWord} and could pass for you. So your own phones need
                a code, too, once each.
              </p>
            )}
          </div>
        </div>
      ) : (
        <StatusLine tone="wrong">
          {tailscale.found
            ? `Tailscale gives this ${computerWord} no MagicDNS name. Turn on MagicDNS and HTTPS in the Tailscale admin console.`
            : `Tailscale was not found on this ${computerWord}. Install it on the ${computerWord} and the phone, and sign both in to the same account.`}
        </StatusLine>
      )}
    </>
  )
}

/**
 * The parts get `act` from the page and show no failures of their own: those appear under the
 * switch at the top.
 */
interface PartProps {
  state: PhoneState
  act: Act
}

/**
 * Has two faces, by whether a code is out: without one there are two buttons, one for each role,
 * and with one there are the code, its role, the minutes left and Cancel. No local state decides
 * it, so a code that ends elsewhere goes from here with the next state.
 */
function Pairing({ state: { pairing, tailscale }, act }: PartProps) {
  // The clock is asked for only while a code is out; without one nothing here depends on the time.
  const now = useNow(pairing !== null, PAIRING_REDRAW_MS)
  // The role is chosen before the code is made and belongs to it. The code isn't read from this
  // answer but from the state that `act` puts in place.
  const start = (role: PhoneRole) => act(() => window.api.startPhonePairing(role))
  // The pressed button goes when the two faces change places, and the focus would go with it. The
  // first button found in this part is to have it next: Cancel after a start, the code for typing
  // after a cancel.
  const keyboard = useKeptKeyboard((_, place) => () => place.querySelector('button'))
  // The code is split after the third character for reading: '123456' appears as '123 456'.
  return (
    <div className={styles.part} {...keyboard}>
      <Setting
        name="Pair another device"
        note={`${tailscale.isShared ? 'For each phone, once.' : `For a phone not signed in to this ${computerWord}’s Tailscale account.`} The code works for 10 minutes and 5 tries.`}
        control={
          !pairing && (
            <>
              <Button size="small" onClick={() => start('drive')}>
                Code — can type
              </Button>
              <Button size="small" onClick={() => start('watch')}>
                Code — view only
              </Button>
            </>
          )
        }
      >
        {pairing && (
          <div className={styles.code}>
            <b>
              {pairing.code.slice(0, 3)} {pairing.code.slice(3)}
            </b>
            <span>
              {ROLE_WORDS[pairing.role]} · {minutesLeft(pairing.expiresAt, now)} min left
            </span>
            <Button size="small" onClick={() => act(() => window.api.cancelPhonePairing())}>
              Cancel
            </Button>
          </div>
        )}
      </Setting>
    </div>
  )
}

/**
 * Devices are disconnected by id, as labels may be alike. The row isn't taken out here: it goes
 * when the state that `act` takes over no longer has the device.
 */
function PairedDevices({ state: { devices, tailscale }, act }: PartProps) {
  // Not to the next row: a key that is held too long would disconnect that device too.
  const keyboard = useKeptKeyboard((_, place) => () => place)
  // The section itself takes the focus when a row goes, and a section can't be focused without a
  // tabIndex. With -1 it can be by code, yet Tab doesn't stop at it.
  return (
    <section className={styles.step} tabIndex={-1} {...keyboard}>
      <h4 className={styles.head}>
        Paired devices ({devices.length})
        {devices.length > 0 && (
          <Button kind="quiet" size="small" onClick={() => act(() => window.api.revokeAllPhoneDevices())}>
            Disconnect all
          </Button>
        )}
      </h4>
      {devices.length === 0 && (
        <p className={styles.note}>
          None.{!tailscale.isShared && ' Your own phone on Tailscale needs no pairing.'}
        </p>
      )}
      {devices.map(({ id, label, role, lastSeenAt }) => (
        <div key={id} className={styles.row}>
          <Smartphone size={14} />
          <span className="truncate">{label}</span>
          <small>{ROLE_WORDS[role]}</small>
          <time>{lastSeenAt && new Date(lastSeenAt).toLocaleString()}</time>
          <IconButton
            size="small"
            title="Disconnect this device now"
            aria-label={`Disconnect ${label} now`}
            onClick={() => act(() => window.api.revokePhoneDevice(id))}
          >
            <Trash2 size={14} />
          </IconButton>
        </div>
      ))}
    </section>
  )
}

/**
 * Only 1 goes without the s: '0 devices', '1 device', '2 devices'.
 */
const deviceCount = (count: number) => `${count} device${count === 1 ? '' : 's'}`

/**
 * Shows two kinds of news that can stand together: `pushError` comes with the state of the phones,
 * `outcome` from the last test sent from here.
 */
function Alerts({ state: { pushDevices, pushError } }: { state: PhoneState }) {
  const [outcome, setOutcome] = useState<string | null>(null)
  // Doesn't go through `act`: the answer is the result of one test, not a PhoneState, and must not
  // replace the state of the page.
  const test = async () => {
    try {
      const result = await window.api.testPhonePush()
      // Only 'sent' comes with a count of devices to show, as in 'Sent to 1 device.'; for any
      // other status the message of the result is shown as it is.
      setOutcome(result.status === 'sent' ? `Sent to ${deviceCount(result.devices)}.` : result.message)
    } catch (error) {
      console.error('[phone] no test alert:', error)
    }
  }
  return (
    <div className={styles.part}>
      <Setting
        name={
          <>
            <Bell size={14} />
            Alerts
          </>
        }
        note={`${deviceCount(pushDevices)} turned alerts on (bell on the phone page). A question or a finished turn; never while you use the app here; once a minute per session.`}
        control={
          <Button size="small" onClick={test}>
            Send a test alert
          </Button>
        }
      >
        {pushError && <StatusLine tone="wrong">{pushError}</StatusLine>}
        {outcome && (
          <p className={styles.address} role="status">
            {outcome}
          </p>
        )}
      </Setting>
    </div>
  )
}
