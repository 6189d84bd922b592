/*
 * Draws the two-way switch between a session's terminal and its chat, and carries out the choice.
 * The mode comes from the shared view-mode state, not from state held here, so a switch made
 * elsewhere shows up as well. A choice goes through switchSessionView, the same path that
 * toggleChatView takes, and then the input gets the focus.
 */
import { MessageSquare, SquareTerminal } from 'lucide-react'
import { focusSessionInput } from '../model/session-view/input-focus'
import { type SessionViewMode, useSessionViewMode } from '../model/session-view/view-modes'
import { hidePageTab } from '../model/tabs/page-tabs'
import { useShortcutHint } from '../shortcuts/active-shortcuts'
import { Segments } from '../ui/choices'
import styles from './session-view-toggle.module.css'
import { switchSessionView } from './switch-session-view'

interface SessionViewToggleProps {
  sessionId: string
  compact?: boolean
  /** The words stand beside the pictures where there is room. */
  labels?: boolean
}

/** Two ways to see an agent's session. */
export function SessionViewToggle({ sessionId, compact = false, labels = false }: SessionViewToggleProps) {
  const mode = useSessionViewMode(sessionId)
  const hint = useShortcutHint()
  const size = compact ? 12 : 14
  // The focus comes last, once the new mode is set and the draft has been handed over; asked for
  // earlier, it would go by the view that is being left.
  const choose = (next: SessionViewMode) => {
    hidePageTab()
    switchSessionView(sessionId, next)
    focusSessionInput(sessionId)
  }
  // Presses stop at this span, so that a clickable header around the toggle doesn't also react to
  // them. Compact wins over labels: with both set, data-labels is false.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a header around it would take the press
    // biome-ignore lint/a11y/useKeyWithClickEvents: likewise
    <span
      className={styles.toggle}
      data-labels={labels && !compact}
      onClick={event => event.stopPropagation()}
    >
      <Segments<SessionViewMode>
        label="Session view"
        size={compact ? 'small' : 'medium'}
        value={mode}
        choices={[
          {
            value: 'terminal',
            label: 'Terminal',
            title: hint('Terminal', 'toggleChatView', false),
            icon: <SquareTerminal size={size} />,
          },
          {
            value: 'chat',
            label: 'Chat',
            title: hint('Chat', 'toggleChatView', false),
            icon: <MessageSquare size={size} />,
          },
        ]}
        onChange={choose}
      />
    </span>
  )
}
