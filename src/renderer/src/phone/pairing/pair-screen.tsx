/*
 * Tells the person why the Mac keeps this phone out and, where a code can solve that, offers a
 * form to pair. Submitting sends the code, a label for the device and a request id, repeated for a
 * limited time until an answer comes. A pairing hands over to onPaired; a rejection or an error
 * becomes one sentence below the fields, and the form can be sent again.
 */
import { Lock, Smartphone } from 'lucide-react'
import { type FormEvent, useEffect, useId, useRef, useState } from 'react'
import type { PhonePairingResponse, PhoneRefusalReason } from '../../../../shared/phone/api'
import { errorWords } from '../../../../shared/text/error-words'
import { Button } from '../../ui/button'
import { FieldNote, TextField } from '../../ui/field'
import { computerWord } from '../../ui/mac'
import { pair } from '../requests/client'
import { finishDisconnection } from '../requests/disconnected'
import { AT_ONCE_MS, newRequestId, repeatUntilAnswered } from '../requests/repeating'
import styles from './pair-screen.module.css'

const REASONS: Readonly<Record<PhoneRefusalReason | 'bad_origin', string>> = {
  pairing_required: `This phone is not paired with the ${computerWord}. Enter the code from the ${computerWord} to pair it.`,
  disabled: `The phone connection is off on the ${computerWord}. Turn it on in Orvane › Settings › Phone.`,
  funnel:
    'This address is open to the internet through Tailscale Funnel. Orvane refuses it — use `tailscale serve` instead.',
  not_local: `This request did not come through the ${computerWord}.`,
  bad_origin: 'This page was opened from another site.',
}

const PROBLEMS: Readonly<Record<Extract<PhonePairingResponse, { status: 'rejected' }>['reason'], string>> = {
  wrong_code: `That code is not the one on the ${computerWord}.`,
  no_code: `No code is waiting. Show a new one on the ${computerWord}.`,
  disabled: `The phone connection is off on the ${computerWord}.`,
}

function defaultLabel(userAgent: string): string {
  // The first name found wins, and a browser that names none of the three becomes 'Browser'.
  const device = ['iPhone', 'iPad', 'Android'].find(name => userAgent.includes(name))
  return device === 'Android' ? 'Android phone' : (device ?? 'Browser')
}

const MAX_LABEL_LENGTH = 48
/**
 * Spaces may stand anywhere: '123456' and '123 456' both pass, '12345' does not. The field's limit
 * of seven characters leaves room for one space.
 */
const SIX_DIGITS = /^\s*(?:\d\s*){6}$/

interface PairScreenProps {
  /** Why the Mac keeps this phone out. */
  reason: PhoneRefusalReason
  onPaired(): Promise<void>
}

export function PairScreen({ reason, onPaired }: PairScreenProps) {
  // The other reasons can't be solved by a code, so they get the lock and their sentence without a
  // form.
  const canPair = reason === 'pairing_required'
  useEffect(finishDisconnection, [])
  const Icon = canPair ? Smartphone : Lock
  return (
    <main className={styles.screen}>
      <Icon size={34} strokeWidth={1.75} aria-hidden />
      <h1>Orvane</h1>
      <p>{REASONS[reason]}</p>
      {canPair && <PairForm onPaired={onPaired} />}
    </main>
  )
}

function PairForm({ onPaired }: Pick<PairScreenProps, 'onPaired'>) {
  const [code, setCode] = useState('')
  const [label, setLabel] = useState(() => defaultLabel(navigator.userAgent))
  const [problem, setProblem] = useState<string | null>(null)
  const [isBusy, setIsBusy] = useState(false)
  /** One for each code: a code that was used up by an answer that got lost is good for this phone all the same. */
  const attempt = useRef({ code, requestId: '' })
  const [codeId, labelId] = [useId(), useId()]
  const isComplete = SIX_DIGITS.test(code)

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    if (isBusy || !isComplete) return
    setIsBusy(true)
    setProblem(null)
    // The first attempt begins with an empty code, which is never complete, so the first submit
    // gets a fresh id. Sending the same code again keeps its id, even with another label; any
    // change to the code, a space included, makes a new one.
    if (attempt.current.code !== code) attempt.current = { code, requestId: newRequestId() }
    try {
      const { requestId } = attempt.current
      const answer = await repeatUntilAnswered(() => pair(code, label, requestId), Date.now() + AT_ONCE_MS)
      // Awaited inside the try, so the button stays busy until onPaired is done, and its failure
      // is shown like one of the pairing.
      if (answer.status === 'paired') await onPaired()
      else setProblem(PROBLEMS[answer.reason] ?? PROBLEMS.disabled)
    } catch (error) {
      setProblem(errorWords(error))
    }
    // Reached after a rejection and after an error too, since the catch ends both in a sentence.
    setIsBusy(false)
  }
  return (
    <form className={styles.form} onSubmit={submit}>
      <label htmlFor={codeId}>Code</label>
      <TextField
        id={codeId}
        className={styles.code}
        inputMode="numeric"
        autoComplete="one-time-code"
        placeholder="123 456"
        maxLength={7}
        value={code}
        aria-invalid={problem !== null}
        onChange={event => setCode(event.target.value.replace(/[^\d ]/g, ''))}
      />
      <label htmlFor={labelId}>This device</label>
      <TextField
        id={labelId}
        maxLength={MAX_LABEL_LENGTH}
        value={label}
        onChange={event => setLabel(event.target.value)}
      />
      {problem && <FieldNote isProblem>{problem}</FieldNote>}
      <Button type="submit" kind="primary" disabled={isBusy || !isComplete}>
        {isBusy ? 'Pairing…' : 'Pair'}
      </Button>
    </form>
  )
}
