import { type RefObject, useEffect, useState } from 'react'
import { useChatActions } from '../markdown/chat-actions'
import { cachedChatImage, loadChatImage } from './image-cache'

/**
 * What a picture's `src` takes; null when there is none, and undefined while nobody knows. With a place, it is loaded
 * once that comes into sight: a slow line has other things to bring first.
 */
export function useChatImage(ref: string, place?: RefObject<Element | null>): string | null | undefined {
  const actions = useChatActions()
  const sessionId = actions?.sessionId
  const transport = actions?.transport
  const [loaded, setLoaded] = useState<{ ref: string; image: string | null } | null>(null)
  useEffect(() => {
    if (!transport || sessionId === undefined) return
    let isCurrent = true
    const load = () =>
      void loadChatImage(transport, sessionId, ref).then(image => isCurrent && setLoaded({ ref, image }))
    const observer = new IntersectionObserver(changes => {
      // A chat that opens at its end tells of both places at once.
      if (!changes.at(-1)?.isIntersecting) return
      observer.disconnect()
      load()
    })
    if (place?.current) observer.observe(place.current)
    else load()
    return () => {
      isCurrent = false
      observer.disconnect()
    }
  }, [transport, sessionId, ref, place])
  if (sessionId === undefined) return null
  return loaded?.ref === ref ? loaded.image : (cachedChatImage(sessionId, ref) ?? undefined)
}
