/*
 * Offers what the AI step needs: a button that turns on the control API, the skill's install
 * command to copy, and the docs. Whether the API is on is read from the prop and not remembered
 * here, so after turning it on the checklist is refreshed to bring a new reading. Failures to
 * start show in the card, failures to open the docs as a toast.
 */
import { BookOpen, Check, Power } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { ConnectAiReading } from '../../../shared/getting-started'
import { DEFAULT_CONTROL_API } from '../../../shared/records/settings'
import { storeAtOnce } from '../model/edits/settings'
import { Button } from '../ui/button'
import { CopyButton } from '../ui/copy-button'
import { computerWord } from '../ui/mac'
import { showToast } from '../ui/notices/toast'
import { refreshGettingStarted } from './getting-started'
import styles from './getting-started-card.module.css'

const COPIED_NOTICE_MS = 1800

/** What lets agents work with the sessions: the control API, and a skill that tells them how. */
export function ConnectAiActions({ reading }: { reading: ConnectAiReading | undefined }) {
  // While there is no reading yet, this counts as off and the button is offered.
  const isOn = reading?.apiOn === true
  const { problem, isBusy, turnOn } = useTurnOn()
  const command = useSkillCommand()
  // A rejected call is turned into the same shape as a refused one, so both end in the one toast
  // below.
  const openDocs = async () => {
    const answer = await window.api
      .openControlApiDocs()
      .catch((error: Error) => ({ success: false as const, error: error.message }))
    if (!answer.success) showToast({ tone: 'failed', text: answer.error })
  }
  return (
    <>
      {!isOn && (
        <p>
          Turning it on starts a server on this {computerWord} only (127.0.0.1, token-protected). An agent can
          then open, read and type into sessions here — including ones you opened.
        </p>
      )}
      <div className={styles.buttons}>
        {isOn ? (
          <span className={styles.on}>
            <Check size={14} />
            AI Control API: On
          </span>
        ) : (
          <Button size="small" icon={<Power size={14} />} disabled={isBusy} onClick={turnOn}>
            Turn on AI Control API
          </Button>
        )}
        <CopyButton value={command} noticeMs={COPIED_NOTICE_MS} disabled={!command}>
          Copy install command
        </CopyButton>
        <Button kind="quiet" size="small" icon={<BookOpen size={14} />} onClick={openDocs}>
          API docs
        </Button>
      </div>
      <p className={styles.quiet}>
        Skill: {reading?.skillFound ? 'installed' : 'not found yet — paste the command in a terminal'}
      </p>
      {problem && !isOn && (
        <p className={styles.problem} role="alert">
          {problem}
        </p>
      )}
    </>
  )
}

/**
 * A problem from an earlier try stays until the next one has an outcome.
 */
function useTurnOn() {
  const [problem, setProblem] = useState<string | null>(null)
  const [isBusy, setIsBusy] = useState(false)
  const turnOn = async () => {
    setIsBusy(true)
    try {
      // Read at the moment of the press, so that the other stored fields are kept as they are now.
      const { controlApi: stored } = await window.api.getSettings()
      // The order matters: defaults fill what was never stored, stored values replace them, and
      // enabled comes last so that a stored false can't win.
      const controlApi = { ...DEFAULT_CONTROL_API, ...stored, enabled: true }
      const server = await storeAtOnce({ controlApi }, () => window.api.setControlApi(controlApi))
      // The call can succeed while the server doesn't run, so its answer is checked as well as the
      // catch.
      setProblem(server.running ? null : (server.error ?? 'The API did not start.'))
    } catch (error) {
      setProblem((error as Error).message || 'The API did not start.')
    }
    setIsBusy(false)
    // Done after a failure too, and after the button is free again.
    await refreshGettingStarted()
  }
  return { problem, isBusy, turnOn }
}

/** Empty until it is known. */
function useSkillCommand(): string {
  const [command, setCommand] = useState('')
  useEffect(() => {
    // On failure the command stays empty, which keeps the copy button disabled.
    window.api.getSkillCommand().then(setCommand, error => console.error('[getting-started]', error))
  }, [])
  return command
}
