/*
 * Asks what a new thread should take along and hands the answer to `onFork` as one `ForkChoice`.
 * The message lives in the draft kept at `place`, while the scope and the tick for quoting are
 * state of the dialog and begin with those of the refused try, if there was one. Starting neither
 * closes the dialog nor clears the draft here; that is up to whoever draws it. Cancelling drops
 * the draft.
 */
import { X } from 'lucide-react'
import { type KeyboardEvent, useId, useState } from 'react'
import type { ForkRequest } from '../../../../shared/conversation/threads'
import { Button, IconButton } from '../../ui/button'
import { Checkbox } from '../../ui/choices'
import { useDraftText, writeDraft } from '../../ui/drafts'
import { FieldNote, TextArea } from '../../ui/field'
import { Dialog, DialogButtons, DialogTitle } from '../../ui/layers/dialog'
import styles from './threads.module.css'

/**
 * The part of a request that is decided here. A refused try comes back in the same shape, so that
 * its scope and tick can be set again.
 */
export type ForkChoice = Pick<ForkRequest, 'scope' | 'message' | 'quote'>

export interface ForkDialogProps {
  agentName: string
  /** The conversation is there for a new session to take along. */
  canCarryOver: boolean
  touch: boolean
  /** Where the message is kept until there is a thread. */
  place: string
  /** The last try, when it came to nothing. */
  refused: { choice: ForkChoice; problem: string } | null
  onClose(): void
  onFork(choice: ForkChoice): void
}

/** What a thread begins with. */
export function ForkDialog({ agentName, canCarryOver, touch, place, refused, ...props }: ForkDialogProps) {
  // Without a conversation to carry over the choice begins at 'excerpt', even when the refused try
  // asked for 'whole'. With one, it is the refused scope, or 'whole' at a first try.
  const [scope, setScope] = useState<ForkRequest['scope']>(
    canCarryOver ? (refused?.choice.scope ?? 'whole') : 'excerpt',
  )
  const id = useId()
  const [message, setMessage] = useDraftText(place)
  // The tick outlasts a switch to the excerpt: the checkbox then shows as empty, and going back to
  // the whole conversation brings the tick back.
  const [isQuoting, setIsQuoting] = useState(refused?.choice.quote === true)
  const isWhole = scope === 'whole'
  // The excerpt ends with the reply anyway, so a tick left over from before must not count:
  // 'excerpt' with `isQuoting` true still goes out as `quote: false`.
  const start = () => props.onFork({ scope, message, quote: isWhole && isQuoting })
  // For the cross and the Cancel button. `onDismiss` of the dialog goes straight to `onClose`
  // instead, which leaves the draft at `place` for the next time.
  const cancel = () => {
    writeDraft(place, null)
    props.onClose()
  }
  const handleKey = (event: KeyboardEvent) => {
    // Enter alone stays with the field that has the focus, as a line break in the message for
    // instance. With Cmd or Ctrl it starts the thread from wherever the focus is in the form.
    if (event.key !== 'Enter' || !(event.metaKey || event.ctrlKey)) return
    // Otherwise the same press could also work the focused element, such as the Cancel button,
    // right beside starting the thread.
    event.preventDefault()
    start()
  }
  // The line under the first option says what it does or, when it is disabled, why it can't be
  // chosen.
  const whole = canCarryOver
    ? `${agentName} carries this whole conversation over. The replies after this one come along too.`
    : 'The conversation file is not there yet, so the agent cannot carry it over.'
  return (
    <Dialog label="Reply in thread" width={480} onDismiss={props.onClose}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: takes the keys of all its fields */}
      <div className={styles.form} data-touch={touch} onKeyDown={handleKey}>
        <div className={styles.title}>
          <DialogTitle>Reply in thread</DialogTitle>
          <IconButton title="Cancel" onClick={cancel}>
            <X size={16} />
          </IconButton>
        </div>
        <fieldset className={styles.choices}>
          <legend>What the new session gets</legend>
          <label data-disabled={!canCarryOver}>
            <input
              type="radio"
              name="scope"
              checked={isWhole}
              disabled={!canCarryOver}
              onChange={() => setScope('whole')}
            />
            <span>
              Whole conversation
              <small>{whole}</small>
            </span>
          </label>
          <label>
            <input type="radio" name="scope" checked={!isWhole} onChange={() => setScope('excerpt')} />
            <span>
              Excerpt up to this reply
              <small>
                A new {agentName} gets the last few turns up to this reply as its first message — copied, not
                summarized.
              </small>
            </span>
          </label>
        </fieldset>
        <label className={styles.message} htmlFor={`${id} message`}>
          First message for the new session
          <TextArea
            id={`${id} message`}
            rows={3}
            placeholder="What should the new session work on?"
            data-autofocus={touch ? undefined : true}
            value={message}
            onChange={event => setMessage(event.target.value)}
          />
          {refused && <FieldNote isProblem>{refused.problem}</FieldNote>}
        </label>
        <label className={styles.quoting} htmlFor={`${id} quote`} data-disabled={!isWhole}>
          <Checkbox
            id={`${id} quote`}
            checked={isWhole && isQuoting}
            disabled={!isWhole}
            onChange={setIsQuoting}
          />
          Quote this reply{!isWhole && ' — the excerpt ends with it'}
        </label>
        <FieldNote>
          Same workspace, same {agentName} start command, named after this session with « · thread», under{' '}
          {touch ? 'this reply' : 'this one in Related'}. It opens behind — you stay here.
        </FieldNote>
        <DialogButtons>
          <Button data-autofocus={touch || undefined} onClick={cancel}>
            Cancel
          </Button>
          <Button kind="primary" onClick={start}>
            Start thread
          </Button>
        </DialogButtons>
      </div>
    </Dialog>
  )
}
