/**
 * A text as one line: runs of white space become one blank, and what goes beyond `max` characters is cut off. A
 * character that takes two code units is kept or left out whole.
 */
export function cleanLine(text: string, max: number): string {
  const line = text.replace(/\s+/g, ' ').trim()
  const splitsCharacter = /[\uD800-\uDBFF]/.test(line.charAt(max - 1)) && line.length > max
  return line.slice(0, splitsCharacter ? max - 1 : max).trimEnd()
}
