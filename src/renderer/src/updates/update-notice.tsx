/*
 * Looks for updates on timers and on window focus, and shows a notice from which one is downloaded
 * and installed. A single state drives it: checks fill in the version and show the notice, while
 * status messages and failed calls go through the reducers of `update-state`. Buttons set the
 * phase before they call the main process, since a failure is only taken up while that phase
 * lasts.
 */
import { Download } from 'lucide-react'
import { useEffect, useState } from 'react'
import { Button } from '../ui/button'
import { BusyOverlay } from '../ui/layers/busy-overlay'
import { Progress, Spinner } from '../ui/measures'
import styles from './update-notice.module.css'
import { afterFailure, afterStatus, NO_UPDATE, type UpdateState } from './update-state'

const FIRST_CHECK_MS = 2000
const CHECK_INTERVAL_MS = 6 * 60 * 60 * 1000
/** Whoever comes back to the window again and again doesn't ask each time. */
const FOCUS_THROTTLE_MS = 30 * 60 * 1000

/** Tells of a newer version, and leads to it. */
export function UpdateNotice() {
  const [update, setUpdate] = useState(NO_UPDATE)
  // What the subscription returns becomes the effect's cleanup. The updater form is needed because
  // the effect runs once and would otherwise keep the first state.
  useEffect(() => window.api.onUpdateStatus(status => setUpdate(state => afterStatus(state, status))), [])
  // The phase stays as it is, so a check that finds something during a download doesn't reset it.
  // It does bring back a notice that was put off.
  useEffect(() => lookForUpdates(version => setUpdate(state => ({ ...state, version, isShown: true }))), [])

  const fail = (error: string) => setUpdate(state => afterFailure(state, error))
  const download = () => {
    setUpdate(state => ({ ...state, phase: 'downloading', problem: null }))
    // A failure may come as an answer, a rejection or a status message. The first one moves the
    // phase back to `available`, so a second finds no download and changes nothing. Success does
    // nothing here: the `ready` status ends the phase.
    window.api.downloadUpdate().then(
      answer => answer.success || fail(answer.error),
      error => fail(error.message),
    )
  }
  const install = () => {
    setUpdate(state => ({ ...state, phase: 'installing', problem: null }))
    window.api.installUpdate().catch(error => fail(error.message))
  }
  // Comes before the look at `isShown`, so the overlay stands even when the notice was put off.
  if (update.phase === 'installing') {
    return (
      <BusyOverlay
        title="Installing update…"
        detail="Closing terminals and restarting. Sessions are restored when Orvane reopens."
      />
    )
  }
  return (
    update.isShown && (
      <Notice
        update={update}
        onDownload={download}
        onInstall={install}
        onLater={() => setUpdate(state => ({ ...state, isShown: false }))}
      />
    )
  )
}

interface NoticeProps {
  update: UpdateState
  onDownload(): void
  onInstall(): void
  onLater(): void
}

function Notice({ update, onDownload, onInstall, onLater }: NoticeProps) {
  const { version, phase, percent, problem } = update
  return (
    <section className={styles.notice} aria-label="Update">
      <p className={styles.title}>
        {phase === 'ready' ? 'Update Ready' : 'Update Available'}
        {version && <span>v{version}</span>}
      </p>
      {problem && (
        <p className={styles.problem} role="alert">
          {problem}
        </p>
      )}
      {phase === 'downloading' ? (
        <>
          <div className={styles.progress}>
            <Progress label="Download" value={percent / 100} />
          </div>
          <p className={styles.state}>
            <Spinner label="Downloading" />
            Downloading... {percent}%
          </p>
        </>
      ) : (
        <div className={styles.buttons}>
          <Button kind="quiet" size="small" onClick={onLater}>
            Later
          </Button>
          {phase === 'ready' ? (
            <Button size="small" onClick={onInstall}>
              Install
            </Button>
          ) : (
            <Button size="small" icon={<Download size={14} />} onClick={onDownload}>
              Download
            </Button>
          )}
        </div>
      )}
    </section>
  )
}

/** Asks shortly after the start, every few hours, and when the person comes back. Answers the function that ends it. */
function lookForUpdates(onFound: (version: string) => void): () => void {
  let isFollowed = true
  // Makes the first focus pass the throttle, whatever the clock says.
  let lastFocusCheck = Number.NEGATIVE_INFINITY
  const check = async () => {
    try {
      const answer = await window.api.checkForUpdate()
      // An answer may arrive after the cleanup ran; it is dropped then.
      if (isFollowed && answer.success && answer.hasUpdate && answer.version) onFound(answer.version)
    } catch (error) {
      console.error('Update check failed:', error)
    }
  }
  const checkOnFocus = () => {
    // Only checks made on focus count here, not those of the timers. After one at 10:00, a focus
    // at 10:29 asks nothing and one at 10:30 asks again.
    if (Date.now() - lastFocusCheck < FOCUS_THROTTLE_MS) return
    lastFocusCheck = Date.now()
    void check()
  }
  const first = setTimeout(check, FIRST_CHECK_MS)
  const others = setInterval(check, CHECK_INTERVAL_MS)
  window.addEventListener('focus', checkOnFocus)
  return () => {
    isFollowed = false
    clearTimeout(first)
    clearInterval(others)
    window.removeEventListener('focus', checkOnFocus)
  }
}
