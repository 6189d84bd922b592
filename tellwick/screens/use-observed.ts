/*
 * Ties a component to an observed state; both methods are passed detached from their object.
 */
import { useSyncExternalStore } from 'react'
import type { Observed } from '../observed'

export const useObserved = <State extends object>(observed: Observed<State>): State =>
  useSyncExternalStore(observed.subscribe, observed.getState)
