/**
 * Reads a version and a range as three numbers each and compares them by the range's operator; a
 * text that its pattern refuses satisfies nothing.
 */
type Version = [major: number, minor: number, patch: number]

const RANGE = /^\s*(>=|\^|=)?\s*v?(\d+)\.(\d+)\.(\d+)\s*$/
const VERSION = /^\s*v?(\d+)\.(\d+)\.(\d+)(?:[-+].*)?\s*$/s

function readRange(text: string): { operator: string; version: Version } | null {
  const match = RANGE.exec(text)
  return match && { operator: match[1] ?? '=', version: numbersIn(match.slice(2)) }
}

const numbersIn = (texts: string[]) => texts.map(Number) as Version

export const isVersionRange = (text: string) => readRange(text) !== null

/** Whether a version lies in a range, such as "1.40.0", ">=1.40.0" or "^1.40.0"; what follows its three numbers doesn't count. */
export function versionSatisfies(version: string, range: string): boolean {
  const match = VERSION.exec(version)
  const wanted = readRange(range)
  if (!match || !wanted) return false
  const [major, minor, patch] = numbersIn(match.slice(1))
  const [fromMajor, fromMinor, fromPatch] = wanted.version
  // The first part that differs decides: 1.41.0 against 1.40.5 gives 0, then 1, and the patch is
  // never looked at.
  const difference = major - fromMajor || minor - fromMinor || patch - fromPatch
  if (wanted.operator === '=') return difference === 0
  // Below 1.0.0 the minor must match too: "^0.3.1" takes 0.3.9 but not 0.4.0.
  const isSameLine = major === fromMajor && (major > 0 || minor === fromMinor)
  return difference >= 0 && (wanted.operator === '>=' || isSameLine)
}
