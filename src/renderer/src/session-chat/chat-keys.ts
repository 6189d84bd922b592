import type { ChatKeys } from '../chat/view/chat-props'
import { useShortcutKeys } from '../shortcuts/active-shortcuts'

/** The person's own chords for what a chat does. */
export function useChatKeys(): ChatKeys {
  const keysOf = useShortcutKeys()
  return {
    find: keysOf('findInChat'),
    onlyMine: keysOf('chatOnlyMine'),
    hideAgents: keysOf('chatHideAgents'),
    dictation: keysOf('toggleDictation'),
  }
}
