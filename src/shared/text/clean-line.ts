/** The beginning of a text. A character that takes two code units is kept or left out whole. */
export function cutText(text: string, max: number): string {
  return text.length > max ? text.slice(0, max).replace(/[\uD800-\uDBFF]$/, '') : text
}

/** Some characters take no room, such as marks of the direction, and some are blanks of another script. */
const INVISIBLE = /^[\s\p{Cc}\p{Default_Ignorable_Code_Point}\u2800]*$/u

/** A name without blanks around it; empty when nobody could see it. */
export const trimName = (name: string): string => (INVISIBLE.test(name) ? '' : name.trim())

/** A text as one line: runs of white space become one blank, and what goes beyond `max` characters is cut off. */
export function cleanLine(text: string, max: number): string {
  return cutText(trimName(text.replace(/\s+/g, ' ')), max).trimEnd()
}
