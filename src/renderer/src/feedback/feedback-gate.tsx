import { type FormEvent, lazy, Suspense, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { FeedbackFacts } from '../../../shared/feedback/relay'
import { Button } from '../ui/button'
import { TextField } from '../ui/field'
import { Dialog, DialogButtons, DialogText, DialogTitle } from '../ui/layers/dialog'
import { computerWord } from '../ui/mac'
import { FEEDBACK_TOGGLE_EVENT, isCorrectPassword, setUnlocked, useFeedbackMode } from './feedback-mode'

const FeedbackWidget = lazy(() => import('./feedback-widget'))

/** The feedback button, for those who may use it. Nothing of it is loaded before. */
export function FeedbackGate() {
  const { feedback: facts } = window.api
  const isOn = useFeedbackMode(facts)
  useEffect(() => window.api.reportFeedbackMode(isOn), [isOn])
  return (
    facts && (
      <>
        {isOn && (
          <Suspense>
            <FeedbackWidget />
          </Suspense>
        )}
        {!facts.isDevelopment && <Lock facts={facts} isOn={isOn} />}
      </>
    )
  )
}

function Lock({ facts, isOn }: { facts: FeedbackFacts; isOn: boolean }) {
  const [isAsking, setIsAsking] = useState(false)
  const toggle = useEffectEvent(() => {
    if (isOn) setUnlocked(facts, false)
    else setIsAsking(true)
  })
  useEffect(() => {
    const listen = () => toggle()
    document.addEventListener(FEEDBACK_TOGGLE_EVENT, listen)
    return () => document.removeEventListener(FEEDBACK_TOGGLE_EVENT, listen)
  }, [])
  return isAsking && <PasswordPrompt facts={facts} onClose={() => setIsAsking(false)} />
}

function PasswordPrompt({ facts, onClose }: { facts: FeedbackFacts; onClose(): void }) {
  const [password, setPassword] = useState('')
  const [isWrong, setIsWrong] = useState(false)
  const field = useRef<HTMLInputElement>(null)
  const unlock = async (event: FormEvent) => {
    event.preventDefault()
    if (await isCorrectPassword(facts, password)) {
      setUnlocked(facts, true)
      onClose()
    } else {
      setIsWrong(true)
      field.current?.select()
    }
  }
  return (
    <Dialog label="Feedback mode" width={416} onDismiss={onClose}>
      <form onSubmit={unlock}>
        <DialogTitle>Feedback mode</DialogTitle>
        <DialogText>Enter the password to show the feedback button on this {computerWord}.</DialogText>
        <TextField
          ref={field}
          type="password"
          placeholder="Password"
          aria-label="Password"
          value={password}
          problem={isWrong ? 'Wrong password.' : null}
          onChange={({ target }) => {
            setPassword(target.value)
            setIsWrong(false)
          }}
        />
        <DialogButtons>
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" kind="primary">
            Unlock
          </Button>
        </DialogButtons>
      </form>
    </Dialog>
  )
}
