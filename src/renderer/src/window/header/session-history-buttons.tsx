/*
 * Offers back and forward through the session history, both as buttons and as a function that the
 * keyboard actions share. The history module decides which session comes next; this code only
 * shows it and disables a button that has nowhere to lead.
 */
import { ArrowLeft, ArrowRight } from 'lucide-react'
import { goThroughHistory, useSessionHistory } from '../../model/session-history'
import { useShortcutHint } from '../../shortcuts/active-shortcuts'
import { IconButton } from '../../ui/button'
import { showSessions } from '../show-sessions'

/** Steps through the sessions that were in view. */
export function SessionHistoryButtons({ size = 'medium' }: { size?: 'medium' | 'small' }) {
  const { canGoBack, canGoForward } = useSessionHistory()
  const hint = useShortcutHint()
  // Keeps the icon in step with the button: 16 in a medium one, 14 in a small one.
  const iconSize = size === 'medium' ? 16 : 14
  return (
    <>
      <IconButton
        size={size}
        title={hint('Back to the previous session', 'sessionHistoryBack', false)}
        disabled={!canGoBack}
        onClick={() => showFromHistory('back')}
      >
        <ArrowLeft size={iconSize} />
      </IconButton>
      <IconButton
        size={size}
        title={hint('Forward to the next session', 'sessionHistoryForward', false)}
        disabled={!canGoForward}
        onClick={() => showFromHistory('forward')}
      >
        <ArrowRight size={iconSize} />
      </IconButton>
    </>
  )
}

export function showFromHistory(direction: 'back' | 'forward'): void {
  const id = goThroughHistory(direction)
  // Null means there is nothing to show. The check is needed for the keys, which come here without
  // passing a disabled button.
  if (id !== null) showSessions([id])
}
