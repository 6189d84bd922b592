/**
 * Copies of plain data: objects, lists, maps, sets and simple values. `structuredClone` answers the same, but it
 * writes out every text on the way and so holds the event loop for hundreds of milliseconds on a long
 * conversation; texts never change and can be shared.
 */
export function copyTree<T>(value: T): T {
  return copy(value, null)
}

/** As `copyTree`, for data in which one object is reached on several ways: so it is in the copy. */
export function copyLinked<T>(value: T): T {
  return copy(value, new Map())
}

function copy<T>(value: T, copies: Map<object, object> | null): T {
  if (typeof value !== 'object' || value === null) return value
  return (copies?.get(value) ?? copyObject(value, copies)) as T
}

function copyObject(value: object, copies: Map<object, object> | null): object {
  if (Array.isArray(value)) {
    const list: unknown[] = []
    copies?.set(value, list)
    for (const item of value) list.push(copy(item, copies))
    return list
  }
  if (value instanceof Map) {
    const map = new Map()
    copies?.set(value, map)
    for (const [key, item] of value) map.set(key, copy(item, copies))
    return map
  }
  if (value instanceof Set) {
    const set = new Set()
    copies?.set(value, set)
    for (const item of value) set.add(copy(item, copies))
    return set
  }
  const record: Record<string, unknown> = {}
  copies?.set(value, record)
  for (const key of Object.keys(value)) record[key] = copy((value as Record<string, unknown>)[key], copies)
  return record
}
