/** So many files are named. */
const NAMED = 10

/** Names files to the person, a line each. Of many, the rest is counted. */
export function namedFiles(files: readonly string[]): string {
  const left = files.length - NAMED
  return left > 1 ? [...files.slice(0, NAMED), `…and ${left} more`].join('\n') : files.join('\n')
}
