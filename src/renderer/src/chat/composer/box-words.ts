import type { ChatPreferences } from '../../../../shared/conversation/preferences'
import type { ComposerHost, Notice } from './composer-state'
import { enterSends, sendKeyName } from './keys'

interface BoxSituation extends Pick<ComposerHost, 'agentName' | 'pendingPick' | 'promptOptions'> {
  preferences: ChatPreferences
  /** The host's own words for when nothing else is to be said. */
  placeholder?: string
  touch: boolean
  isDictating: boolean
}

/** What stands in the empty box. */
export function placeholderOf(situation: BoxSituation): string {
  const { agentName, pendingPick, promptOptions, placeholder, preferences, touch, isDictating } = situation
  if (isDictating) return 'Listening… Enter keeps the words · Esc discards them'
  if (pendingPick) return touch ? 'Confirm the option above' : 'Enter confirms the option above · Esc cancels'
  if (promptOptions?.length === 0) return 'Answer the question above first'
  if (promptOptions) return `Type a number, or ${touch ? 'tap' : 'click'} above`
  if (placeholder !== undefined) return placeholder
  return touch ? `Message ${agentName}` : `Message ${agentName} (${sendKeyName(preferences, touch)} to send)`
}

/** On a phone, how to answer a question is to be seen, and the answers need the room. */
export const noticeWords = ({ text, about }: Notice, touch: boolean) =>
  touch && about === 'question' ? text.replace(/ — .*/, '.') : text

/** The keys of the box, for its tooltip. */
export function boxTitle(preferences: ChatPreferences, touch: boolean): string {
  if (touch) {
    return enterSends(preferences, touch) ? 'Return sends' : 'Return starts a new line · the arrow sends'
  }
  const newLine = enterSends(preferences, touch) ? 'Shift+Enter' : 'Enter'
  return `${sendKeyName(preferences, touch)} sends · ${newLine} starts a new line`
}
