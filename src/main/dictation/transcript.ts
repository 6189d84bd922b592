/**
 * What was said so far. A recognizer tells its present guess again and again, and begins anew after a pause; the words
 * before the pause are only kept here.
 */
export interface DictationTranscript {
  committed: readonly string[]
  /** The present guess. */
  segment: string
  /** The last result ended an utterance. */
  sealed: boolean
}

export const emptyDictationTranscript: DictationTranscript = { committed: [], segment: '', sealed: false }

export function addDictationResult(
  state: DictationTranscript,
  text: string,
  utteranceEnd = false,
): DictationTranscript {
  if (text.trim() === '') return utteranceEnd ? { ...state, sealed: true } : state
  const isNew = startsNewSegment(state.segment, text, state.sealed)
  const committed = isNew ? [...state.committed, state.segment.trim()] : state.committed
  return { committed, segment: text, sealed: utteranceEnd }
}

/** A guess that got shorter and begins otherwise is a new one; else the recognizer thought better of the last. */
function startsNewSegment(current: string, next: string, sealed: boolean): boolean {
  if (current.trim() === '' || next.startsWith(current)) return false
  if (sealed) return true
  if (current.startsWith(next) || next.length >= current.length) return false
  return firstWord(current) !== firstWord(next)
}

const firstWord = (text: string) =>
  text
    .trim()
    .split(/\s/, 1)[0]!
    .replace(/[\p{P}\p{S}]/gu, '')
    .toLowerCase()

export const dictationTranscriptText = ({ committed, segment }: DictationTranscript) =>
  [...committed, segment.trim()].filter(Boolean).join(' ')
