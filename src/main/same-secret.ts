import { timingSafeEqual } from 'node:crypto'

/** Compares two texts, and takes as long whatever the first wrong character is. */
export function isSameSecret(one: string, other: string): boolean {
  const [a, b] = [Buffer.from(one), Buffer.from(other)]
  return a.length === b.length && timingSafeEqual(a, b)
}
