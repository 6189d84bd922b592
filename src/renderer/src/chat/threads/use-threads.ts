import { useCallback, useEffect, useRef, useState } from 'react'
import type { ChatTransport } from '../../../../shared/conversation/chat-transport'
import type { ChatThread } from '../../../../shared/conversation/threads'
import { clearThreadReveal, onOpenThreadChange, openThreadOf, setOpenThread } from './open-threads'

interface LoadedThreads {
  threads: readonly ChatThread[]
  /** An open thread that isn't there closes only once the others are. */
  isLoaded: boolean
}

const lastKnown = ({ lastThreads }: ChatTransport, sessionId: string): LoadedThreads => ({
  threads: lastThreads?.(sessionId) ?? [],
  isLoaded: false,
})

/** The threads of a session's answers; none for a chat that doesn't show them. */
export function useThreads(transport: ChatTransport, sessionId: string, isShown: boolean) {
  const [{ threads, isLoaded }, setLoaded] = useState(() => lastKnown(transport, sessionId))
  const lastLoad = useRef(0)
  /** On a slow line, changes come faster than answers: each one counts that is newer than what is shown. */
  const shownLoad = useRef(0)
  const load = useCallback(async () => {
    if (!isShown || !transport.getThreads) return
    const own = ++lastLoad.current
    try {
      const threads = await transport.getThreads(sessionId)
      if (own <= shownLoad.current) return
      shownLoad.current = own
      setLoaded({ threads, isLoaded: true })
    } catch (error) {
      console.error('[chat] The threads could not be read:', error)
      if (own === lastLoad.current && own > shownLoad.current) setLoaded(lastKnown(transport, sessionId))
    }
  }, [transport, sessionId, isShown])
  useEffect(() => {
    if (!isShown) return
    void load()
    const stop = transport.subscribeThreads?.(sessionId, () => void load())
    return () => {
      stop?.()
      shownLoad.current = lastLoad.current
    }
  }, [transport, sessionId, isShown, load])
  return { threads, isLoaded, load }
}

const SHOW_THREAD_WAIT_MS = 4000

interface OpenThreadOptions {
  sessionId: string
  threads: readonly ChatThread[]
  isLoaded: boolean
  load(): Promise<void>
  onClosed(): void
  /** Shows a thread as a session, when it doesn't come into the list. */
  openAsSession(childId: string): void
}

/** The thread that stands beside the chat. */
export function useOpenThread(options: OpenThreadOptions) {
  const { sessionId, threads, isLoaded, load, onClosed, openAsSession } = options
  const [selectedId, setSelectedId] = useState(() => openThreadOf(sessionId))
  useEffect(() => onOpenThreadChange(sessionId, setSelectedId), [sessionId])
  const selected = threads.find(({ childId }) => childId === selectedId) ?? null

  /** The one that was begun here, until it is closed. */
  const [newest, setNewest] = useState<string | null>(null)
  const leave = () => {
    setNewest(null)
    clearThreadReveal(sessionId)
    setOpenThread(sessionId, null)
  }
  const isGone = isLoaded && selectedId !== null && selected === null
  useEffect(() => {
    // What somebody is still writing there isn't meant for the chat beside it.
    if (isGone) leave()
  })

  /** A new thread that isn't in the list yet. */
  const [awaited, setAwaited] = useState<string | null>(null)
  const isThere = threads.some(({ childId }) => childId === awaited)
  const giveUp = useRef(openAsSession)
  giveUp.current = openAsSession
  useEffect(() => {
    if (awaited === null) return
    if (isThere) {
      setAwaited(null)
      setOpenThread(sessionId, awaited)
      return
    }
    const timer = setTimeout(() => {
      setAwaited(null)
      giveUp.current(awaited)
    }, SHOW_THREAD_WAIT_MS)
    return () => clearTimeout(timer)
  }, [awaited, isThere, sessionId])

  return {
    selected,
    isNew: selectedId === newest,
    open: (childId: string) => setOpenThread(sessionId, childId),
    close: () => {
      leave()
      onClosed()
    },
    show: (childId: string) => {
      setAwaited(childId)
      setNewest(childId)
      void load()
    },
  }
}
