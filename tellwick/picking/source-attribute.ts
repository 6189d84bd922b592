/** A host page may name the source of an element in it, as `file:line:column`. */
export const SOURCE_ATTR = 'data-twk-source'

export function parseSourceAttr(value: string | undefined): { file: string; line: number } | null {
  const match = /^([^:].*?):([1-9]\d*)(?::[1-9]\d*)?$/.exec(value?.trim() ?? '')
  return match && { file: match[1]!, line: Number(match[2]) }
}
