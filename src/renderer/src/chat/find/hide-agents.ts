import { useSyncExternalStore } from 'react'
import { readStorage, readStoredIds, writeStorage } from '../../ui/local-storage'

/** One choice for all chats of all windows: whether they leave out what other sessions sent, and the answers to it. */
const KEY = 'chat-hide-agents-all'
/** It was a choice for each chat once: a list of their sessions. */
const OLD_KEY = 'chat-hide-agents'

let hides: boolean | null = null
const listeners = new Set<() => void>()

export function hidesAgents(): boolean {
  hides ??= load()
  return hides
}

function load(): boolean {
  const stored = readStorage(KEY)
  const old = readStorage(OLD_KEY)
  const isOn = stored === null ? readStoredIds(OLD_KEY).some(id => id !== '') : stored === 'true'
  if (old !== null) {
    writeStorage(OLD_KEY, null)
    if (stored === null) writeStorage(KEY, String(isOn))
  }
  return isOn
}

export function setHidesAgents(isOn: boolean): void {
  if (isOn === hidesAgents()) return
  writeStorage(KEY, String(isOn))
  take(isOn)
}

function take(isOn: boolean): void {
  if (hides === isOn) return
  hides = isOn
  for (const listener of listeners) listener()
}

const hearOtherWindows = ({ key }: StorageEvent) => {
  if (key === KEY || key === null) take(load())
}

/** Answers the function that stops it. */
function subscribeHidesAgents(listener: () => void): () => void {
  if (listeners.size === 0) {
    hides = load()
    window.addEventListener('storage', hearOtherWindows)
  }
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
    if (listeners.size === 0) window.removeEventListener('storage', hearOtherWindows)
  }
}

export const useHidesAgents = () => useSyncExternalStore(subscribeHidesAgents, hidesAgents)
