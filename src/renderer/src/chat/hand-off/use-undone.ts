import { useEffect, useEffectEvent, useRef } from 'react'
import { can } from '../../../../shared/agents'
import { isPersonTurn, userTurnWords } from '../../../../shared/conversation/own-words'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'

const UNDO = /^\/undo\s*$/

/**
 * After an undo from this chat, the agent has the last prompt in its own input box, where it would be in the way of the next
 * message. `onUndone` hears of it once it has left the conversation. Answers what is to be told of each message that goes.
 */
export function useUndone(
  snapshot: ConversationSnapshot | null,
  onUndone: (words: string) => void,
): (text: string) => void {
  const isAwaited = useRef(false)
  const last = useRef<ConversationSnapshot['turns'][number]>(undefined)
  const tell = useEffectEvent(onUndone)
  useEffect(() => {
    if (!snapshot) return
    const { turns } = snapshot
    const prompt = last.current
    last.current = turns.findLast(isPersonTurn)
    if (!isAwaited.current || !prompt || turns.some(({ ts }) => ts === prompt.ts)) return
    isAwaited.current = false
    tell(userTurnWords(prompt))
  }, [snapshot])
  return text => {
    isAwaited.current ||= UNDO.test(text) && can(snapshot?.agent, 'undoPrompts')
  }
}
