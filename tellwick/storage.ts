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

export function workingStorage(name: 'localStorage' | 'sessionStorage' = 'localStorage'): Area | null {
  try {
    const area = globalThis[name]
    area.setItem(PROBE_KEY, '1')
    area.removeItem(PROBE_KEY)
    return area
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
