/**
 * The quoted literals that stand right after a match of `opening`, which must be global and end before the quote.
 * Nothing inside a literal counts as another match.
 */
export function* literalsAfter(text: string, opening: RegExp): Generator<string> {
  const matcher = new RegExp(opening)
  while (matcher.exec(text)) {
    const start = matcher.lastIndex
    const end = literalEnd(text, start)
    if (end === -1) continue
    yield text.slice(start, end)
    matcher.lastIndex = end
  }
}

/** A plain loop, because a script of several megabytes overflows a regular expression's stack. */
function literalEnd(text: string, start: number): number {
  const quote = text[start]
  for (let at = start + 1; at < text.length; at++) {
    const char = text[at]
    if (char === '\\') at++
    else if (char === quote) return at + 1
  }
  return -1
}

/** The value of a literal in double quotes; undefined when it is no valid JSON string. */
export function jsonString(literal: string): string | undefined {
  try {
    return JSON.parse(literal) as string
  } catch {
    return undefined
  }
}
