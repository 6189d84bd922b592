import type { ChatPreferences } from '../../../../shared/conversation/preferences'
import { isMac } from '../../ui/mac'

interface KeyPress {
  key: string
  shiftKey: boolean
  altKey: boolean
  ctrlKey: boolean
  metaKey: boolean
}

/** Whether Enter alone sends. */
export const enterSends = (preferences: ChatPreferences, touch: boolean) =>
  touch ? preferences.returnSendsOnTouch === true : preferences.enterSends !== false

export function isSendKey(press: KeyPress, preferences: ChatPreferences, touch: boolean): boolean {
  if (press.key !== 'Enter' || press.shiftKey) return false
  return press.metaKey || press.ctrlKey || (enterSends(preferences, touch) && !press.altKey)
}

/** What the send key is called; null on a touch screen where only the button sends. */
export function sendKeyName(preferences: ChatPreferences, touch: boolean, mac = isMac): string | null {
  if (enterSends(preferences, touch)) return touch ? 'Return' : 'Enter'
  if (touch) return null
  return mac ? '⌘Enter' : 'Ctrl+Enter'
}

/** The key that just sent something, or ended a word in an input method, must not send the next message too. */
const QUEUED_SEND_QUIET_MS = 400

interface QueuedSendKey {
  isSendKey: boolean
  isComposing: boolean
  isRepeat: boolean
  /** Neither words nor files. */
  isBoxEmpty: boolean
  queuedCount: number
  hasQuestion: boolean
  hasPick: boolean
  isSending: boolean
  now: number
  /** When the box last sent something; 0 if it never did. */
  lastSendAt: number
  compositionEndAt: number
}

/** Whether a key pressed in the message box sends the first message that waits for the agent. */
export function sendsQueuedNow(press: QueuedSendKey): boolean {
  return (
    press.isSendKey &&
    !press.isComposing &&
    !press.isRepeat &&
    press.isBoxEmpty &&
    press.queuedCount > 0 &&
    !press.hasQuestion &&
    !press.hasPick &&
    !press.isSending &&
    press.now - press.lastSendAt >= QUEUED_SEND_QUIET_MS &&
    press.now - press.compositionEndAt >= QUEUED_SEND_QUIET_MS
  )
}

/** Whether the key writes something, or pastes it. On macOS, Option makes characters such as the @ of many keyboards. */
export function writesText(
  { key, ctrlKey, metaKey, altKey }: Omit<KeyPress, 'shiftKey'>,
  mac = isMac,
): boolean {
  if (ctrlKey || metaKey) return !altKey && key.toLowerCase() === 'v'
  // A space scrolls, and presses buttons.
  return (mac || !altKey) && key.length === 1 && key !== ' '
}
