import { createHash } from 'node:crypto'

/** Equal for cards that show the same. */
export function sign(shown: readonly unknown[]): string {
  return createHash('sha256').update(JSON.stringify(shown)).digest('hex')
}
