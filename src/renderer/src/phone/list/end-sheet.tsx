/*
 * Asks before a session is ended, warns of what would be lost, and sends the request. The sheet is
 * busy from the tap until an error comes back; after success it stays so, and onEnded leaves the
 * rest to the owner. A failure is put into words in the sheet, with both buttons usable again.
 */
import { TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import { AGENTS } from '../../../../shared/agents'
import { PHONE_API } from '../../../../shared/phone/api'
import type { PhoneSessionRow } from '../../../../shared/phone/sessions'
import { Button } from '../../ui/button'
import { computerWord } from '../../ui/mac'
import { PhoneApiError, sessionPath } from '../requests/client'
import { changeAtOnce } from '../requests/repeating'
import { Sheet, SheetButtons, SheetTitle } from '../sheets/sheet'
import styles from './end-sheet.module.css'

/** What is lost with a session; null for nothing. */
function endWarning({ agent, state }: Pick<PhoneSessionRow, 'agent' | 'state'>): string | null {
  // A session without an agent has no name here, and the warnings below fall back to general
  // words.
  const name = agent && AGENTS[agent].shortName
  if (state === 'waiting') {
    return `${name ?? 'The session'} is waiting for your answer — ending drops the question.`
  }
  // States other than waiting and working give no warning.
  if (state !== 'working') return null
  return name
    ? `${name} is still working — it will be stopped.`
    : 'Something is still running — it will be stopped.'
}

interface PhoneEndSheetProps {
  session: PhoneSessionRow
  onCancel(): void
  onEnded(id: string): void
}

export function PhoneEndSheet({ session, onCancel, onEnded }: PhoneEndSheetProps) {
  const { id, name } = session
  const [isEnding, setIsEnding] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  const warning = endWarning(session)
  const end = async () => {
    setIsEnding(true)
    // Clears the last failure, so that an old message doesn't stand beside a new attempt.
    setProblem(null)
    try {
      await changeAtOnce(sessionPath(PHONE_API.end, id), {}, ['status'])
      onEnded(id)
    } catch (error) {
      // A 404 means the session is gone already, which is what was wanted, so it counts as ended
      // and not as a problem.
      const isGone = error instanceof PhoneApiError && error.status === 404
      if (isGone) return onEnded(id)
      setProblem(endProblem(error))
      setIsEnding(false)
    }
  }
  return (
    <Sheet
      role="alertdialog"
      label={`End ${name}?`}
      isBusy={isEnding}
      onClose={onCancel}
      head={
        <>
          <SheetTitle>End {name}?</SheetTitle>
          <p className={styles.note}>
            The terminal closes and the session leaves the list.
            {session.memoPages !== undefined && ' Its memo will be deleted.'}
          </p>
        </>
      }
    >
      {warning && (
        <p className={styles.warning}>
          <TriangleAlert size={18} />
          {warning}
        </p>
      )}
      {problem && (
        <p className={styles.problem} role="alert">
          {problem}
        </p>
      )}
      <SheetButtons>
        <Button data-autofocus disabled={isEnding} onClick={onCancel}>
          Cancel
        </Button>
        <Button kind="danger" disabled={isEnding} onClick={end}>
          {isEnding ? 'Ending…' : 'End'}
        </Button>
      </SheetButtons>
    </Sheet>
  )
}

/**
 * An error that is no PhoneApiError is taken to mean that no answer came. Of the answers, 403 gets
 * words of its own, and the others show the message they carry.
 */
function endProblem(error: unknown): string {
  if (!(error instanceof PhoneApiError)) return `Couldn't end it — the ${computerWord} did not answer.`
  return error.status === 403 ? 'This device can only watch.' : error.message
}
