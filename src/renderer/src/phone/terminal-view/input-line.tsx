import { ArrowUp } from 'lucide-react'
import { type ChangeEvent, type FormEvent, type MouseEvent, useState } from 'react'
import { computerWord } from '../../ui/mac'
import { Spinner } from '../../ui/measures'
import styles from './input-line.module.css'
import { controlCharacter } from './keys'
import type { WrittenLine } from './line-sending'

const NOT_CONNECTED = `Not connected to the ${computerWord} — the line is kept`

interface InputLineProps {
  line: WrittenLine
  isLive: boolean
  isCtrlHeld: boolean
  /** It takes the place of the field for one, which has just been sent. */
  isAfterPassword: boolean
  onChange(text: string): void
  /** A character that was typed while Ctrl is held. */
  onControl(sequence: string): void
  onSubmit(): void
}

/** It stays with the field, also when the button can't be pressed yet. */
export function keepKeyboard(event: MouseEvent) {
  if (!(event.target instanceof HTMLInputElement)) event.preventDefault()
}

/** Types whole lines, each with its Enter. */
export function InputLine(props: InputLineProps) {
  const { line, isLive, isCtrlHeld, onChange, onControl, onSubmit } = props
  /** Whoever has begun another password goes on nowhere: it would be seen here. */
  const [takesKeyboard] = useState(() => {
    const { activeElement } = document
    return props.isAfterPassword && activeElement instanceof HTMLInputElement && activeElement.value === ''
  })
  const change = ({ target: { value } }: ChangeEvent<HTMLInputElement>) => {
    const added = value.startsWith(line.text) ? value.slice(line.text.length) : ''
    const sequence = isCtrlHeld ? controlCharacter(added) : null
    if (sequence === null) onChange(value)
    else onControl(sequence)
  }
  const submit = (event: FormEvent) => {
    event.preventDefault()
    onSubmit()
  }
  const whenEmpty = line.sending ? `Sending: ${line.sending.text}` : 'Type, then send (adds Enter)'
  const placeholder = isCtrlHeld ? 'Ctrl + a letter…' : whenEmpty
  return (
    <form className={styles.line} onSubmit={submit} onMouseDown={keepKeyboard}>
      <input
        // biome-ignore lint/a11y/noAutofocus: the keyboard stays up
        autoFocus={takesKeyboard}
        type="text"
        aria-label="Line for the terminal"
        placeholder={placeholder}
        value={line.text}
        autoCapitalize="off"
        autoCorrect="off"
        autoComplete="off"
        spellCheck={false}
        enterKeyHint="send"
        onChange={change}
      />
      <button
        type="submit"
        aria-label="Send"
        title={isLive ? 'Send (adds Enter)' : NOT_CONNECTED}
        // It can be pressed, and says why it doesn't send.
        aria-disabled={!isLive || line.sending !== undefined}
      >
        {line.sending ? <Spinner label="Sending" /> : <ArrowUp size={20} />}
      </button>
    </form>
  )
}
