/*
 * Keeps the checklists for this window and hands them to components. The first reader starts
 * listening and then asks for the current list; both results replace the store's state.
 */
import { createStore } from 'zustand/vanilla'
import type { Checklist } from '../../../../shared/organisation/checklists'
import { pushedStore } from './pushed-store'

/** Open ones first, as the main process orders them. Agents change them too. */
const store = createStore<readonly Checklist[]>(() => [])

/**
 * True replaces the state; a merge would turn the array into a plain object.
 */
const publish = (checklists: readonly Checklist[]) => store.setState(checklists, true)

const { useValue } = pushedStore(store, () => {
  // Listening comes before asking, so that no change falls in between.
  const release = window.api.onChecklists(publish)
  window.api
    .getChecklists()
    .then(publish)
    .catch(error => console.warn('[window] the checklists are not there:', error))
  return release
})

export function useChecklists(): readonly Checklist[] {
  return useValue(checklists => checklists)
}
