import { useState } from 'react'
import { Button } from '../../ui/button'
import { computerWord } from '../../ui/mac'
import { Banner } from '../../ui/places'

interface InputBusyNoteProps {
  /** What the agent's input box in the terminal holds. */
  draft: string
  onClearAndSend(): void
  onDismiss(): void
}

/** A text in the terminal keeps a message from being typed there. Give it the text as its `key`. */
export function InputBusyNote({ draft, onClearAndSend, onDismiss }: InputBusyNoteProps) {
  const [isAsking, setIsAsking] = useState(false)
  if (isAsking) {
    return (
      <Banner
        // Another question, with the keyboard on its safe answer.
        key="asking"
        tone="warning"
        action={
          <>
            <Button size="small" kind="quiet" autoFocus onClick={() => setIsAsking(false)}>
              Keep it
            </Button>
            <Button size="small" kind="danger" onClick={onClearAndSend}>
              Clear and send
            </Button>
          </>
        }
      >
        Clear it? Someone at the {computerWord} may be typing it.
      </Banner>
    )
  }
  return (
    <Banner
      tone="warning"
      action={
        <>
          <Button size="small" kind="quiet" onClick={onDismiss}>
            Not now
          </Button>
          <Button size="small" onClick={() => setIsAsking(true)}>
            Clear and send…
          </Button>
        </>
      }
    >
      Text left in the terminal's input box: “{draft}”
    </Banner>
  )
}
