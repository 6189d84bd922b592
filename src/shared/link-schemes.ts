/** The global of every side; the types of this folder know neither a browser nor Node.js. */
declare const URL: new (text: string) => { readonly protocol: string }

/** Links with these open always. */
export const BUILTIN_LINK_PROTOCOLS: readonly string[] = [
  'http:',
  'https:',
  'file:',
  'vscode:',
  'vscode-insiders:',
  'cursor:',
  'windsurf:',
]
/** These run code, hold their content themselves or belong to the application. They never open. */
const RESERVED_SCHEMES: readonly string[] = ['javascript', 'data', 'vbscript', 'blob', 'about', 'orvane']
const SCHEME_PATTERN = /^[a-z][a-z\d+.-]*$/
const MAX_SCHEME_LENGTH = 32

type LinkSchemeReading = { scheme: string } | { error: string }

/** Reads a scheme that the person wants links to have, such as "Obsidian://". */
export function normalizeLinkScheme(input: string, existing: readonly string[] = []): LinkSchemeReading {
  const scheme = input
    .trim()
    .toLowerCase()
    .replace(/:(?:\/\/)?$/, '')
  if (scheme === '') return { error: 'Enter a scheme, e.g. obsidian' }
  if (scheme.length > MAX_SCHEME_LENGTH || !SCHEME_PATTERN.test(scheme))
    return { error: 'Use letters, digits, "+", "." or "-" (e.g. obsidian)' }
  if (RESERVED_SCHEMES.includes(scheme))
    return { error: `"${scheme}:" links can't be opened from the terminal` }
  if (BUILTIN_LINK_PROTOCOLS.includes(`${scheme}:`)) return { error: `"${scheme}:" links are always allowed` }
  if (existing.includes(scheme)) return { error: `"${scheme}:" is already in the list` }
  return { scheme }
}

/** The stored schemes that may count: whatever stands in the settings file, it allows no more than the person could. */
export function sanitizeLinkSchemes(schemes: readonly unknown[] | null | undefined): string[] {
  const kept: string[] = []
  for (const entry of Array.isArray(schemes) ? schemes : []) {
    const reading = typeof entry === 'string' ? normalizeLinkScheme(entry, kept) : null
    if (reading && 'scheme' in reading) kept.push(reading.scheme)
  }
  return kept
}

export function isLinkAllowed(url: string, extraSchemes?: readonly unknown[] | null): boolean {
  let protocol: string
  try {
    protocol = new URL(url).protocol
  } catch {
    return false
  }
  return (
    BUILTIN_LINK_PROTOCOLS.includes(protocol) ||
    sanitizeLinkSchemes(extraSchemes).includes(protocol.slice(0, -1))
  )
}

/** Finds links of the person's own schemes in running text; null when there are none. */
export function buildLinkSchemeRegex(extraSchemes?: readonly unknown[] | null): RegExp | null {
  const schemes = sanitizeLinkSchemes(extraSchemes).map(scheme => scheme.replace(/[.+]/g, '\\$&'))
  if (schemes.length === 0) return null
  return new RegExp(
    `(?<![a-z\\d+.-])(?:${schemes.join('|')})://[^\\s"'\`!*(){}|\\\\^<>]*[^\\s"'\`:,.!?{}|\\\\^~[\\]()<>]`,
    'i',
  )
}
