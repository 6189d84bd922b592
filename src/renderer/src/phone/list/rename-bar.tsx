/*
 * Lets a person rename a session in place: a form that takes the focus, sends the trimmed text and
 * hands the name in the answer to onDone. Giving up by Escape, the Cancel button or the back
 * gesture goes through one function, which also tells a request that is still under way. A failed
 * save leaves the form open with its problem, and the form closes itself if the session's name
 * turns out to be the typed one after all.
 */
import { Check, X } from 'lucide-react'
import { type FormEvent, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { PHONE_API } from '../../../../shared/phone/api'
import { trimName } from '../../../../shared/text/clean-line'
import { IconButton } from '../../ui/button'
import { FieldNote, TextField } from '../../ui/field'
import { useClosedByBack } from '../../ui/layers/keyboard'
import { computerWord } from '../../ui/mac'
import { Spinner } from '../../ui/measures'
import { PhoneApiError, sessionPath } from '../requests/client'
import { changeAtOnce } from '../requests/repeating'
import styles from './rename-bar.module.css'

const MAX_NAME_LENGTH = 80

interface PhoneRenameBarProps {
  sessionId: string
  name: string
  /** With the name that the Mac has now. */
  onDone(name: string): void
  onCancel(): void
}

export function PhoneRenameBar({ sessionId, name, onDone, onCancel }: PhoneRenameBarProps) {
  const field = useRef<HTMLInputElement>(null)
  // Somebody else may rename it meanwhile, which stays when nothing was typed here.
  const [oldName] = useState(name)
  const [text, setText] = useState(name)
  const [isSaving, setIsSaving] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  const typed = trimName(text)
  // A ref and not state, since the request asks for it long after the render that started it.
  const isGivenUp = useRef(false)
  const giveUp = () => {
    isGivenUp.current = true
    onCancel()
  }
  useClosedByBack(giveUp)
  useLayoutEffect(() => {
    // The bar has just been asked for, so typing at once replaces the old name.
    field.current!.focus()
    field.current!.select()
  }, [])

  // It has the name after all: only the answer was lost.
  const isRenamed = problem !== null && name !== oldName && typed === name
  // Reads the newest name and onDone, so the effect below can depend on isRenamed alone and does
  // not run again for a new callback.
  const done = useEffectEvent(() => onDone(name))
  useEffect(() => {
    if (isRenamed) done()
  }, [isRenamed])

  const save = async (event: FormEvent) => {
    event.preventDefault()
    if (isSaving) return
    // Compared with the name at opening, not the present one. Opened at "a" and renamed to "b"
    // elsewhere, an untouched field still holds "a", so this cancels and "b" stays.
    if (typed === '' || typed === oldName) return onCancel()
    setIsSaving(true)
    setProblem(null)
    try {
      const path = sessionPath(PHONE_API.rename, sessionId)
      const answer = await changeAtOnce<{ name: string }>(
        path,
        { name: typed },
        ['name'],
        () => isGivenUp.current,
      )
      onDone(answer.name)
    } catch (error) {
      setProblem(renameProblem(error))
      // Cleared on failure alone: after a success the owner takes the bar away in onDone.
      setIsSaving(false)
    }
  }
  return (
    <form className={styles.bar} onSubmit={save}>
      <TextField
        ref={field}
        aria-label="Session name"
        value={text}
        maxLength={MAX_NAME_LENGTH}
        enterKeyHint="done"
        disabled={isSaving}
        onChange={event => setText(event.target.value)}
        onKeyDown={event => {
          if (event.key !== 'Escape') return
          // Keeps the key from handlers further up, which would take the same Escape as meant for
          // them.
          event.stopPropagation()
          giveUp()
        }}
      />
      <IconButton type="submit" title="Save name" disabled={isSaving || typed === ''}>
        {isSaving ? <Spinner label="Saving" /> : <Check size={20} />}
      </IconButton>
      <IconButton title="Cancel" onClick={giveUp}>
        <X size={20} />
      </IconButton>
      {problem && <FieldNote isProblem>{problem}</FieldNote>}
    </form>
  )
}

function renameProblem(error: unknown): string {
  // Whatever is no PhoneApiError counts as no answer, so the text speaks of the computer and not
  // of the name.
  if (!(error instanceof PhoneApiError)) return `Couldn't rename it — the ${computerWord} did not answer.`
  return error.status === 404 ? `This session is gone on the ${computerWord}.` : error.message
}
