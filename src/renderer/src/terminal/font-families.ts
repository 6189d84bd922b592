/** The fonts of macOS; elsewhere the one that comes with the application. */
const DEFAULT_TERMINAL_FONT_FAMILY = 'Menlo, Monaco, "JetBrains Mono Variable", "Courier New", monospace'

/** CSS refuses some names without quotes. One that isn't installed must not leave letters of unequal width. */
export function fontFamilies(chosen: string): string {
  const names = chosen.split(',').map(name => name.trim().replace(/^(["'])(.*)\1$/, '$2'))
  const quoted = names.filter(Boolean).map(name => (name === 'monospace' ? name : JSON.stringify(name)))
  return [...quoted, DEFAULT_TERMINAL_FONT_FAMILY].join(', ')
}
