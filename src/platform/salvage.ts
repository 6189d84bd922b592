import type { ZodMiniType } from 'zod/mini'

export interface Salvaged<Value> {
  /** What is left; undefined when the value as a whole is of no use. */
  value: Value | undefined
  /** The paths of what had to be left out. */
  leftOut: string[][]
}

/**
 * Reads a stored value as far as it fits its shape. What doesn't fit is taken out of it, and so is a record that
 * can't be without that.
 */
export function salvage<Value>(shape: ZodMiniType<Value>, stored: unknown): Salvaged<Value> {
  const root = { value: stored }
  const leftOut: string[][] = []
  while (root.value !== undefined) {
    const { success, data, error } = shape.safeParse(root.value)
    if (success) return { value: data, leftOut }
    // One at a time: what comes after it in a list moves up.
    const path = error.issues[0]!.path as string[]
    while (valueAt(root.value, path) === undefined) path.pop()
    // An empty place was worth nothing.
    if (valueAt(root.value, path) !== null) leftOut.push(path)
    takeOut(root, ['value', ...path])
  }
  return { value: undefined, leftOut }
}

const valueAt = (value: unknown, path: string[]): unknown =>
  path.reduce((value, key) => (value as Record<string, unknown>)[key], value)

function takeOut(root: object, path: string[]): void {
  const holder = valueAt(root, path.slice(0, -1)) as object
  const key = path.at(-1)!
  if (Array.isArray(holder)) holder.splice(Number(key), 1)
  else Reflect.deleteProperty(holder, key)
}
