import { useEffect, useState } from 'react'
import { useChatActions } from '../markdown/chat-actions'
import { cachedChatImage, loadChatImage } from './image-cache'

/** What a picture's `src` takes; null when there is none, and undefined while nobody knows. */
export function useChatImage(ref: string): string | null | undefined {
  const actions = useChatActions()
  const sessionId = actions?.sessionId
  const transport = actions?.transport
  const [loaded, setLoaded] = useState<{ ref: string; image: string | null } | null>(null)
  useEffect(() => {
    if (!transport || sessionId === undefined) return
    let isCurrent = true
    void loadChatImage(transport, sessionId, ref).then(image => isCurrent && setLoaded({ ref, image }))
    return () => {
      isCurrent = false
    }
  }, [transport, sessionId, ref])
  if (sessionId === undefined) return null
  return loaded?.ref === ref ? loaded.image : (cachedChatImage(sessionId, ref) ?? undefined)
}
