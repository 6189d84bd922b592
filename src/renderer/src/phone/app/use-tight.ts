import { useSyncExternalStore } from 'react'

const root = document.documentElement

function listen(onChange: () => void) {
  const observer = new MutationObserver(onChange)
  observer.observe(root, { attributeFilter: ['data-tight'] })
  return () => observer.disconnect()
}

/** The keyboard leaves room for the text and what is typed, and for nothing else. */
export const useTight = () => useSyncExternalStore(listen, () => root.hasAttribute('data-tight'))
