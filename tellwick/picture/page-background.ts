/**
 * Picks the colour behind a page: the root's background, then the body's, and if both are clear, a
 * default that follows the colour scheme.
 */
const DARK = '#121212'
const LIGHT = '#ffffff'

/** What a browser paints where the page itself paints nothing. */
export function pageBackground(): string {
  const root = getComputedStyle(document.documentElement)
  return backgroundFrom(
    [root.backgroundColor, getComputedStyle(document.body).backgroundColor],
    root.colorScheme,
  )
}

export function backgroundFrom(colors: readonly string[], colorScheme: string): string {
  // A page that takes both schemes counts as light.
  const isDark = /\bdark\b/.test(colorScheme) && !/\blight\b/.test(colorScheme)
  return colors.find(color => !isTransparent(color)) ?? (isDark ? DARK : LIGHT)
}

function isTransparent(color: string): boolean {
  if (['', 'none', 'transparent'].includes(color)) return true
  const parts = /^rgba?\((.+)\)$/i.exec(color)?.[1]?.split(/[,/]/) ?? []
  // Alpha follows the slash, or is the fourth part between commas; without one the colour is
  // opaque.
  const alpha = color.includes('/') ? parts.at(-1) : parts[3]
  return alpha !== undefined && Number.parseFloat(alpha) === 0
}
