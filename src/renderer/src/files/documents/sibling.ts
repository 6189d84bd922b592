const MAX_CHARS = 1024

/** The document that a link in another one leads to, in its folder or below; null for every other place. */
export function docPreviewSibling(documentPath: string, relative: unknown): string | null {
  if (typeof relative !== 'string' || relative.length > MAX_CHARS || !/\.html?$/i.test(relative)) return null
  const isPlain = relative.split('/').every(name => /^[^.\\\0][^\\\0]*$/.test(name))
  return isPlain ? documentPath.slice(0, documentPath.lastIndexOf('/') + 1) + relative : null
}
