const KEY = [
  'enter|esc|escape|tab|space|backspace|shift\\+tab|tab/arrow keys',
  'ctrl[+-]\\S+(?:\\s+ctrl[+-]\\S+)?(?:\\s+twice)?',
  '[↑↓←→]+(?:/[↑↓←→]+)?',
  '[a-z/]',
].join('|')
const HINT = new RegExp(`^(?:press\\s+)?(?:${KEY})\\s+to\\s+[a-z][a-z +/-]*$`, 'i')
/** The file of a plan stands among them, how vim's keys act, and one that a narrow terminal cuts. */
const NO_HINT = /\.md$|^-- [A-Z ]+ --$|…$/

/** The last row while something else than the input box has the keys. */
const PANEL_KEYS = /\besc (?:to )?(?:go )?(?:back|close|clear|cancel|exit)\b(?! shell mode)|\^c quit\b/i
/** The row above it, where there are too many keys for one. */
const MANY_KEYS = /\S(?: · |\s{2,})\S.*(?: · |\s{2,})\S/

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

/** Whether filled rows end in the keys that close a panel or leave a field of one. */
export function endsInPanelKeys(rows: readonly string[]): boolean {
  const [above = '', last = ''] = ['', ...rows].slice(-2)
  return PANEL_KEYS.test(MANY_KEYS.test(above.trim()) ? `${above.trim()} ${last.trim()}` : last)
}
