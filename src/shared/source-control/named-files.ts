import { showInvisible } from '../text/invisible'

/** So many files are named. */
const NAMED = 10

/** Names files to the person, a line each. Of many, the rest is counted. */
export function namedFiles(files: readonly string[]): string {
  const left = files.length - NAMED
  const names = files.slice(0, left > 1 ? NAMED : undefined).map(showInvisible)
  return [...names, ...(left > 1 ? [`…and ${left} more`] : [])].join('\n')
}
