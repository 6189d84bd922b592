/*
 * Draws the one button that starts and stops dictation, from the phase it is given. It holds no
 * state of its own: a click only calls onToggle, and the next phase comes back as a prop. While a
 * start or a finish is pending it is disabled, so no second click can cut in.
 */
import { Mic } from 'lucide-react'
import { IconButton } from '../../ui/button'
import { Spinner } from '../../ui/measures'
import type { DictationPhase } from './dictation'
import styles from './dictation-button.module.css'

const LABELS: Record<DictationPhase, string> = {
  idle: 'Dictate',
  starting: 'Starting dictation…',
  listening: 'Stop dictation',
  finishing: 'Finishing…',
}

interface DictationButtonProps {
  phase: DictationPhase
  /** The shortcut, if there is one. */
  keys?: string
  onToggle(): void
}

export function DictationButton({ phase, keys, onToggle }: DictationButtonProps) {
  const isListening = phase === 'listening'
  const hint = isListening
    ? 'Stop dictation — the words stay (Esc discards them)'
    : 'Dictate — speech becomes text here, you send it'
  const props = {
    title: keys ? `${hint} (${keys})` : hint,
    'aria-label': LABELS[phase],
    'aria-pressed': phase !== 'idle',
    disabled: phase === 'starting' || phase === 'finishing',
    // A press would otherwise move the focus to the button, and the message box would lose it
    // together with its visible caret.
    onMouseDown: (event: { preventDefault(): void }) => event.preventDefault(),
    onClick: onToggle,
  }
  if (isListening) {
    return (
      <button type="button" className={styles.listening} {...props}>
        <Mic size={14} />
        Listening…
      </button>
    )
  }
  return <IconButton {...props}>{phase === 'idle' ? <Mic size={16} /> : <Spinner label="" />}</IconButton>
}
