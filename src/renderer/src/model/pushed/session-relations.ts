import { createStore } from 'zustand/vanilla'
import type { SessionRelation } from '../../../../shared/organisation/relations'
import { pushedStore } from './pushed-store'

/** Which sessions belong together, as the main process last said. */
const store = createStore<readonly SessionRelation[]>(() => [])

const publish = (relations: readonly SessionRelation[]) => store.setState(relations, true)

const { useValue } = pushedStore(store, () => {
  const release = window.api.onSessionRelations(publish)
  window.api
    .getSessionRelations()
    .then(publish)
    .catch(error => console.warn('[window] the relations of the sessions are not there:', error))
  return release
})

export function useSessionRelations(): readonly SessionRelation[] {
  return useValue(relations => relations)
}

/** As they were last drawn, for what happens in between. */
export const readSessionRelations = store.getState
