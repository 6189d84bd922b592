const PASTE_START = '\x1b[200~'
const PASTE_END = '\x1b[201~'

/**
 * A text as it may be written to a terminal. Every control character is a key there, and the sequence that ends a paste
 * would make keys of what follows it. Only line breaks, as line feeds, and tabs stay.
 */
export function cleanTerminalText(text: string): string {
  return text.replace(/\r\n?/g, '\n').replace(/[\0-\x08\x0b-\x1f\x7f-\x9f]/g, '')
}

/**
 * What to write so that a program gets the text, of which nothing is sent yet. `takesPaste`: it turned bracketed paste
 * on. Line breaks and tabs would be keys if they were typed.
 */
export function encodeTerminalText(text: string, takesPaste: boolean): string {
  const clean = cleanTerminalText(text)
  if (takesPaste && /[\n\t]/.test(clean)) return encodePaste(clean)
  return clean.replaceAll('\n', '\r')
}

/** What to write so that a program takes the text in one piece. It must have turned bracketed paste on. */
export function encodePaste(text: string): string {
  return PASTE_START + cleanTerminalText(text) + PASTE_END
}
