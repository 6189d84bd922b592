import { type RefCallback, useCallback } from 'react'
import { create } from 'zustand'

/** Where a session's memo is drawn while a chat covers its corner. Only a window has memos; it looks here. */
interface MemoHost {
  /** "main" is the chat beside an open thread, "thread" the panel of a thread, for the thread's own session. */
  kind: 'main' | 'thread'
  element: HTMLElement
}

/** A thread's panel names its session by this attribute, so that shortcuts in it reach that session's memo. */
export const MEMO_HOST_ATTRIBUTE = 'data-memo-host'

const useHosts = create<Readonly<Record<string, MemoHost | undefined>>>(() => ({}))

export const useMemoHost = (sessionId: string) => useHosts(hosts => hosts[sessionId])

export const memoHostOf = (sessionId: string) => useHosts.getState()[sessionId]

function setMemoHost(sessionId: string, kind: MemoHost['kind'], element: HTMLElement): void {
  const known = memoHostOf(sessionId)
  if (known?.kind !== kind || known.element !== element) useHosts.setState({ [sessionId]: { kind, element } })
}

/** Another element may have become the host meanwhile; that one stays. */
function clearMemoHost(sessionId: string, element: HTMLElement): void {
  if (memoHostOf(sessionId)?.element === element) useHosts.setState({ [sessionId]: undefined })
}

/** Makes an element the host for as long as it is there and there is a kind. */
export const useMemoHostRef = (sessionId: string, kind: MemoHost['kind'] | null): RefCallback<HTMLElement> =>
  useCallback(
    element => {
      if (!element || !kind) return
      setMemoHost(sessionId, kind, element)
      return () => clearMemoHost(sessionId, element)
    },
    [sessionId, kind],
  )
