import { useSyncExternalStore } from 'react'

const WIDE = matchMedia('(min-width: 768px)')
const ROOMY_HEAD = matchMedia('(min-width: 768px), (min-width: 600px) and (max-height: 480px)')

const follow = (query: MediaQueryList) => (onChange: () => void) => {
  query.addEventListener('change', onChange)
  return () => query.removeEventListener('change', onChange)
}

const followWide = follow(WIDE)
const followHead = follow(ROOMY_HEAD)

/** The list has its place beside the session. */
export const useWide = () => useSyncExternalStore(followWide, () => WIDE.matches)

/** The session's views are chosen in its header. Small phones that are held sideways have no height for a row of their own. */
export const useRoomyHead = () => useSyncExternalStore(followHead, () => ROOMY_HEAD.matches)
