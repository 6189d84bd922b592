/** The beginning of a text. A character that takes two code units is kept or left out whole. */
export function cutText(text: string, max: number): string {
  return text.length > max ? text.slice(0, max).replace(/[\uD800-\uDBFF]$/, '') : text
}

/** A text as one line: runs of white space become one blank, and what goes beyond `max` characters is cut off. */
export function cleanLine(text: string, max: number): string {
  return cutText(text.replace(/\s+/g, ' ').trim(), max).trimEnd()
}
