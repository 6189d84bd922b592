import type { ElementDescription } from './describe-element'

/** A host page may name the source of an element in it, as `file:line:column`. */
export const SOURCE_ATTR = 'data-twk-source'

/** Where the code of something is. */
export interface SourceLocation {
  screenId: string | null
  sourceFile: string | null
  sourceLine: number | null
}

/** What the element itself says comes before what is known of its screen. */
export function sourceFromElement(
  element: Pick<ElementDescription, 'attributes'> | null,
  base: Partial<SourceLocation> | null,
): SourceLocation {
  const { screenId = null, sourceFile = null, sourceLine = null } = base ?? {}
  const source = parseSourceAttr(element?.attributes[SOURCE_ATTR])
  return source
    ? { screenId, sourceFile: source.file, sourceLine: source.line }
    : { screenId, sourceFile, sourceLine }
}

export function parseSourceAttr(value: string | undefined): { file: string; line: number } | null {
  const match = /^([^:].*?):([1-9]\d*)(?::[1-9]\d*)?$/.exec(value?.trim() ?? '')
  return match && { file: match[1]!, line: Number(match[2]) }
}
