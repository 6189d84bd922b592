import { useStore } from 'zustand'
import type { StoreApi } from 'zustand/vanilla'

/**
 * A store that the main process feeds: its first reader binds it to the pushes, and the last one to leave releases
 * them. The value stays, and the next first reader brings it up to date.
 */
export function pushedStore<State>(store: StoreApi<State>, bind: () => () => void) {
  let readers = 0
  let release: (() => void) | null = null

  const subscribe: StoreApi<State>['subscribe'] = listener => {
    const unsubscribe = store.subscribe(listener)
    readers++
    release ??= bind()
    return () => {
      unsubscribe()
      readers--
      if (readers > 0) return
      release?.()
      release = null
    }
  }
  const read = { ...store, subscribe }
  return {
    subscribe,
    /** Draws its component again when the selected value changes. */
    useValue: <Value>(select: (state: State) => Value): Value => useStore(read, select),
  }
}
