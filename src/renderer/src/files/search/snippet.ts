import type { TextRange } from '../../../../shared/files'

const CONTEXT_CHARS = 60
/** So far beyond that, a blank is looked for at which to cut. */
const STRETCH_CHARS = 20

interface Snippet {
  text: string
  matches: readonly TextRange[]
}

/** The part of a line around its first match. */
export function truncateAroundMatch(
  text: string,
  matches: readonly TextRange[],
  contextLength = CONTEXT_CHARS,
): Snippet {
  const [first] = matches
  if (!first) return { text, matches }
  const most = contextLength + STRETCH_CHARS
  let start = Math.max(0, first.start - contextLength)
  let end = Math.min(text.length, first.end + contextLength)
  while (start > 0 && text[start] !== ' ' && first.start - start < most) start--
  while (end < text.length && text[end] !== ' ' && end - first.end < most) end++

  const cut = text.slice(start, end)
  const leading = cut.length - cut.trimStart().length
  const shift = (start > 0 ? 3 : 0) - start - leading
  return {
    text: `${start > 0 ? '...' : ''}${cut.trim()}${end < text.length ? '...' : ''}`,
    matches: matches
      .filter(match => match.start >= start && match.end <= end)
      .map(match => ({ start: match.start + shift, end: match.end + shift })),
  }
}

/** Where the words stand in a name, whatever their case. */
export function placesOf(words: string, name: string): TextRange[] {
  const start = words ? name.toLowerCase().indexOf(words.toLowerCase()) : -1
  return start < 0 ? [] : [{ start, end: start + words.length }]
}
