import { ArrowUp, Lock } from 'lucide-react'
import { type FormEvent, useEffect, useRef, useState } from 'react'
import { NOT_TYPED_MESSAGE } from '../../../../shared/phone/api'
import { keepKeyboard } from './input-line'
import styles from './input-line.module.css'
import { validSecret } from './secret-prompt'

interface PhoneSecretInputProps {
  /** What the program asks, in its words. A new question needs a new field. */
  prompt: string
  connected: boolean
  /** Answers whether it went out. */
  onSend(value: string): boolean
}

/** Takes a password straight to the terminal. Nothing but the field itself ever holds it. */
export function PhoneSecretInput({ prompt, connected, onSend }: PhoneSecretInputProps) {
  const field = useRef<HTMLInputElement>(null)
  const [problem, setProblem] = useState<string | null>(null)
  /** The field that it takes the place of had it. Never the other way: half a password would be seen in the line. */
  const [takesKeyboard] = useState(() => document.activeElement?.localName === 'input')
  // biome-ignore lint/correctness/useExhaustiveDependencies: a password is for one question, on one connection
  useEffect(() => {
    const empty = () => {
      if (field.current) field.current.value = ''
    }
    const emptyWhenHidden = () => document.hidden && empty()
    document.addEventListener('visibilitychange', emptyWhenHidden)
    window.addEventListener('pagehide', empty)
    return () => {
      document.removeEventListener('visibilitychange', emptyWhenHidden)
      window.removeEventListener('pagehide', empty)
      // Half of one would be taken for all of it.
      setProblem(
        field.current?.value
          ? NOT_TYPED_MESSAGE
          : problem => (problem === NOT_TYPED_MESSAGE ? NOT_TYPED_MESSAGE : null),
      )
      empty()
    }
  }, [connected])

  const submit = (event: FormEvent) => {
    event.preventDefault()
    if (!connected) return
    const { value } = field.current!
    field.current!.value = ''
    if (!validSecret(value)) setProblem('Enter a single-line password or PIN.')
    else setProblem(onSend(value) ? null : NOT_TYPED_MESSAGE)
  }
  return (
    <form onSubmit={submit} onMouseDown={keepKeyboard}>
      <p className={styles.prompt}>
        <Lock size={16} aria-hidden />
        <span className="truncate">{prompt}</span>
      </p>
      <div className={styles.line}>
        <input
          ref={field}
          // biome-ignore lint/a11y/noAutofocus: the keyboard stays up
          autoFocus={takesKeyboard}
          type="password"
          aria-label="Password or PIN"
          placeholder="Sent straight to the terminal, never kept"
          autoComplete="off"
          autoCapitalize="off"
          autoCorrect="off"
          spellCheck={false}
          maxLength={4096}
          enterKeyHint="send"
        />
        <button type="submit" aria-label="Send" disabled={!connected}>
          <ArrowUp size={20} />
        </button>
      </div>
      {problem && (
        <p className={styles.problem} role="status">
          {problem}
        </p>
      )}
    </form>
  )
}
