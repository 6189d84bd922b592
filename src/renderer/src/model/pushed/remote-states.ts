import { create } from 'zustand'
import type { RemoteConnectionInfo, RemoteConnectionState } from '../../../../shared/remote/connection'

type RemoteStates = Readonly<Record<string, RemoteConnectionInfo | undefined>>

/** How the remote sessions started in this run are connected, by the session's id. */
const useStates = create<RemoteStates>(() => ({}))

export const readRemoteStates = useStates.getState

let isStarted = false

/** Follows the connections for as long as the page lives. Answers the function that stops it. */
export function startRemoteSessionStates(): () => void {
  if (isStarted) return () => {}
  isStarted = true
  let isStopped = false

  const unsubscribe = window.api.onRemoteSessionState(({ sessionId, info }) => {
    useStates.setState({ [sessionId]: info ?? undefined })
  })
  window.api
    .getRemoteSessionStates()
    .then(answer => {
      // A push that came in the meantime is newer than the answer.
      if (!isStopped) useStates.setState(pushed => ({ ...answer, ...pushed }))
    })
    .catch(error => console.warn('[sidebar] the states of remote sessions are not there:', error))

  const reportOnline = () => window.api.remoteNetworkOnline()
  window.addEventListener('online', reportOnline)
  return () => {
    isStopped = true
    isStarted = false
    unsubscribe()
    window.removeEventListener('online', reportOnline)
  }
}

export function useRemoteConnectionInfo(sessionId: string | null): RemoteConnectionInfo | null {
  return useStates(states => (sessionId && states[sessionId]) || null)
}

export function useRemoteSessionState(sessionId: string | null): RemoteConnectionState | null {
  return useRemoteConnectionInfo(sessionId)?.state ?? null
}
