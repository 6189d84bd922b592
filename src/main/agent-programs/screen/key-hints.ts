const KEY = [
  'enter|esc|escape|tab|space|shift\\+tab|tab/arrow keys',
  'ctrl[+-]\\S+(?:\\s+ctrl[+-]\\S+)?(?:\\s+twice)?',
  '[↑↓←→]+(?:/[↑↓←→]+)?',
  '[a-z/]',
].join('|')
const HINT = new RegExp(`^(?:press\\s+)?(?:${KEY})\\s+to\\s+[a-z][a-z +/-]*$`, 'i')
/** The file of a plan stands among them, and how vim's keys act. */
const NO_HINT = /\.md$|^-- [A-Z ]+ --$/

/** Whether rows end in what keys do, which may take two of them. */
export function endsInKeyHints(rows: readonly string[]): boolean {
  return isKeyHints(rows.at(-1) ?? '') || isKeyHints(rows.slice(-2).join(' '))
}

/** Whether a text is nothing but what keys do, as in "enter to select · esc to cancel". */
export function isKeyHints(text: string): boolean {
  const parts = text
    .replace(/\s+/g, ' ')
    .split(/[·․]/)
    .map(part => part.trim())
    .filter(part => part !== '')
  return parts.some(part => HINT.test(part)) && parts.every(part => HINT.test(part) || NO_HINT.test(part))
}
