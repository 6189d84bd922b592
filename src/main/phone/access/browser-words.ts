const PLATFORMS: readonly [RegExp, string][] = [
  [/iPad/, 'iPad'],
  [/iPhone/, 'iPhone'],
  [/Android/, 'Android'],
  [/Macintosh|Mac OS X/, 'Mac'],
  [/Windows/, 'Windows'],
  [/Linux/, 'Linux'],
]

/** Most browsers also name others, so the order counts. */
const BROWSERS: readonly [RegExp, string][] = [
  [/SamsungBrowser\//, 'Samsung Internet'],
  [/Edg(?:A|iOS)?\//, 'Edge'],
  [/(?:Firefox|FxiOS)\//, 'Firefox'],
  [/(?:CriOS|Chrome)\//, 'Chrome'],
  [/^(?=.*Version\/).*Safari\//, 'Safari'],
]

/** What a browser calls itself, in a person's words. */
export function describeBrowser(userAgent: string | null): string | null {
  const nameIn = (names: readonly [RegExp, string][]) =>
    names.find(([pattern]) => pattern.test(userAgent ?? ''))?.[1]
  const browser = nameIn(BROWSERS)
  const platform = nameIn(PLATFORMS)
  if (!browser) return null
  return platform ? `${browser} · ${platform}` : browser
}
