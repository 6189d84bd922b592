/** Texts by their keys. `set` fails when the storage is full. */
export interface KitStorage {
  get(key: string): Promise<string | null>
  set(key: string, value: string): Promise<void>
  remove(key: string): Promise<void>
}

const PROBE_KEY = '__tellwick_probe__'

/** The page's own storage; where that takes nothing, it lasts as long as the page. */
export function createWebStorage(): KitStorage {
  const area = workingStorage() ?? memoryStorage()
  return {
    get: async key => area.getItem(key),
    set: async (key, value) => area.setItem(key, value),
    remove: async key => area.removeItem(key),
  }
}

type Area = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>

export function workingStorage(): Area | null {
  try {
    localStorage.setItem(PROBE_KEY, '1')
    localStorage.removeItem(PROBE_KEY)
    return localStorage
  } catch {
    return null
  }
}

export function memoryStorage(): Area {
  const values = new Map<string, string>()
  return {
    getItem: key => values.get(key) ?? null,
    setItem: (key, value) => void values.set(key, value),
    removeItem: key => void values.delete(key),
  }
}
