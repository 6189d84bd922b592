import { useEffect, useState } from 'react'
import type { ListedThread } from '../../../../shared/conversation/threads'

/** The reply threads of all sessions, kept current while somebody looks. Their quotes take more, and come when asked for. */
export function useAllChatThreads(withQuotes: boolean): readonly ListedThread[] {
  const [threads, setThreads] = useState<readonly ListedThread[]>([])
  useEffect(() => {
    let newest = 0
    const load = async () => {
      const own = ++newest
      try {
        const listed = await window.api.getAllChatThreads(withQuotes)
        // An answer that a later one overtook, or that nobody waits for, is old.
        if (own === newest) setThreads(listed)
      } catch (error) {
        console.warn('[sidebar] the threads are not there:', error)
      }
    }
    const release = window.api.onAllChatThreadsChanged(load)
    const warn = (error: unknown) => console.warn('[sidebar] the threads cannot be watched:', error)
    window.api.subscribeAllChatThreads().catch(warn)
    void load()
    return () => {
      newest = -1
      release()
      window.api.unsubscribeAllChatThreads().catch(warn)
    }
  }, [withQuotes])
  return threads
}

/** How long ago something happened, in the two or three characters that a row has for it. */
export function shortActivityTime(at: number, now: number): string {
  const minutes = Math.max(0, Math.floor((now - at) / 60_000))
  if (minutes < 1) return 'now'
  if (minutes < 60) return `${minutes}m`
  const hours = Math.floor(minutes / 60)
  return hours < 24 ? `${hours}h` : `${Math.floor(hours / 24)}d`
}
