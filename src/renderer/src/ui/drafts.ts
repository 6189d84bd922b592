import { useEffect, useState } from 'react'
import { type Draft, isNewer, ownerOf, timeAfter } from '../../../shared/drafts'
import { readStorage, writeStorage } from './local-storage'

/**
 * What is being written in this page, by its place. Whoever writes something finds it again until it is sent, saved or
 * cancelled, whatever took its field away.
 */
const drafts = new Map<string, Draft>()

type Listener = (place: string) => void

const listeners = new Set<Listener>()
let keep = (_place: string, _draft: Draft): void => {}

/** Hands each draft to somebody who keeps it when the page goes. To be called before anything is written. */
export function keepDraftsWith(keeper: typeof keep): void {
  keep = keeper
}

/** What was written before this page, or elsewhere. */
export function hearDraft(place: string, draft: Draft): void {
  if (!isNewer(draft, drafts.get(place))) return
  drafts.set(place, draft)
  for (const listener of listeners) listener(place)
}

/** Tells of places where somebody else wrote. */
export const onDraftHeard = (listener: Listener) => void listeners.add(listener)

export const draftAt = (place: string): unknown => drafts.get(place)?.value ?? null

/** Null when nothing is left there. */
export function writeDraft(place: string, value: unknown): void {
  const before = drafts.get(place)
  if (value === null && !before) return
  const draft = { value, at: timeAfter(before) }
  drafts.set(place, draft)
  keep(place, draft)
  for (const field of fields) field(place)
}

/** Whoever has the page next finds nothing of what was written. */
export function forgetDrafts(): void {
  for (const place of drafts.keys()) writeDraft(place, null)
}

/** To whom things of one kind are being written. */
export const draftOwners = (kind: string): string[] =>
  [...drafts].flatMap(([place, { value }]) => {
    const owner = ownerOf(place)
    return owner.kind === kind && value !== null ? owner.id : []
  })

export function readDraftText(place: string): string {
  const text = draftAt(place)
  return typeof text === 'string' ? text : ''
}

export const writeDraftText = (place: string, text: string) => writeDraft(place, text || null)

/** Those in the page, which follow what becomes of their drafts here. */
const fields = new Set<Listener>()

/** The text of a field, as it was left. */
export function useDraftText(place: string): [text: string, write: (text: string) => void] {
  const [text, setText] = useState(() => readDraftText(place))
  useEffect(() => {
    const follow: Listener = written => written === place && setText(readDraftText(place))
    fields.add(follow)
    return () => void fields.delete(follow)
  }, [place])
  return [text, next => writeDraftText(place, next)]
}

const KEY_START = 'draft:'

/** For pages that have nobody else to keep them. */
export function keepDraftsInPage(): void {
  const hear = (key: string, stored: string | null) => {
    if (!key.startsWith(KEY_START)) return
    const gone = { value: null, at: Date.now() }
    hearDraft(key.slice(KEY_START.length), stored === null ? gone : JSON.parse(stored))
  }
  keepDraftsWith((place, draft) =>
    writeStorage(KEY_START + place, draft.value === null ? null : JSON.stringify(draft)),
  )
  for (const key of Object.keys(localStorage)) hear(key, readStorage(key))
  window.addEventListener('storage', ({ key, newValue }) => hear(key ?? '', newValue))
}
