import { useSyncExternalStore } from 'react'

const WIDE = matchMedia('(min-width: 768px)')

function listen(onChange: () => void): () => void {
  WIDE.addEventListener('change', onChange)
  return () => WIDE.removeEventListener('change', onChange)
}

/** The list has its place beside the session. */
export const useWide = () => useSyncExternalStore(listen, () => WIDE.matches)
