/*
 * A settings row that tells whether feedback mode is on; its button only sends an event on the
 * document, and builds without the feedback api, like development builds, get a note and no
 * button.
 */
import { FEEDBACK_TOGGLE_EVENT, useFeedbackMode } from '../feedback/feedback-mode'
import { Button } from '../ui/button'
import { computerWord } from '../ui/mac'
import { Setting } from './rows'

/** How things stand with the feedback button, and what turns it on or off. */
export function FeedbackModeSetting() {
  const { feedback: facts } = window.api
  // Stands before the early returns, since React needs the same hooks on each render; so it is
  // also called when the facts are absent.
  const isOn = useFeedbackMode(facts)
  if (!facts) return <Setting name="Feedback Mode" note="Not available in this build" />
  if (facts.isDevelopment) return <Setting name="Feedback Mode" note="Always on in development builds" />
  return (
    <Setting
      name="Feedback Mode"
      note={isOn ? `On — the feedback button is shown on this ${computerWord}` : 'Off — requires a password'}
      control={
        <Button size="small" onClick={() => document.dispatchEvent(new Event(FEEDBACK_TOGGLE_EVENT))}>
          {isOn ? 'Turn Off' : 'Turn On…'}
        </Button>
      }
    />
  )
}
