/** The text around the place at which dictated words stand. */
export interface DictationAnchor {
  before: string
  after: string
}

/** What is selected gives way to the words. */
export function dictationAnchor(text: string, selectionStart: number, selectionEnd: number): DictationAnchor {
  const start = Math.min(Math.max(selectionStart, 0), text.length)
  const end = Math.min(Math.max(selectionEnd, start), text.length)
  return { before: text.slice(0, start), after: text.slice(end) }
}

export function placeDictation({ before, after }: DictationAnchor, words: string) {
  const spoken = words.trim()
  if (!spoken) return { text: before + after, caret: before.length }
  const start = /\S$/.test(before) ? `${before} ${spoken}` : before + spoken
  return { text: /^\S/.test(after) ? `${start} ${after}` : start + after, caret: start.length }
}
