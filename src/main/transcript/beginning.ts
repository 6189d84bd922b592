/**
 * The first so many UTF-16 code units of a text, as a text of its own: the engine makes a plain slice a view
 * that keeps the whole text in memory, and an agent's outputs can be megabytes long.
 */
export function beginning(text: string, length: number): string {
  return text.length <= length ? text : Buffer.from(text.slice(0, length)).toString()
}
