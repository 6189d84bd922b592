import type { TextPiece } from './agent-program'

/** Line breaks and tabs would be keys if they were typed. */
const NEEDS_PASTE = /[\n\t]/

/** While a file or the like is named at the end, a list of them is open, and Enter would pick from it. */
const OPENS_LIST = /(?:^|\s)[@$]\S*$/

export const withoutList = (text: string) => (OPENS_LIST.test(text) ? `${text} ` : text)

export const asPaste = (text: string): TextPiece[] => (text === '' ? [] : [{ text, as: 'paste' }])

/** As keys, if it is one line of no more characters than that. */
export function asKeysOrPaste(text: string, longestTyped = Number.POSITIVE_INFINITY): TextPiece[] {
  if (NEEDS_PASTE.test(text) || text.length > longestTyped) return asPaste(text)
  return text === '' ? [] : [{ text, as: 'keys' }]
}
