/** A storage that lasts as long as the page. */
export function createStorage(
  first: Record<string, string> = {},
  onChange: (all: Record<string, string>) => void = () => {},
): Storage {
  const items = new Map(Object.entries(first))
  // Each change hands over a new object with all items, so whoever keeps it holds a snapshot and
  // not the map itself.
  const changed = () => onChange(Object.fromEntries(items))
  const storage: Storage = {
    get length() {
      return items.size
    },
    key: index => [...items.keys()][index] ?? null,
    getItem: key => items.get(String(key)) ?? null,
    setItem: (key, value) => {
      items.set(String(key), String(value))
      changed()
    },
    removeItem: key => {
      if (items.delete(String(key))) changed()
    },
    clear: () => {
      items.clear()
      changed()
    },
  }
  // Names that `storage` has itself or inherits, such as `length` or `toString`, are never items
  // here: assigning to them does nothing, though `setItem('length', '5')` still keeps one.
  const isItem = (name: string | symbol): name is string => typeof name === 'string' && !(name in storage)
  // Pages also write `localStorage.name = value`.
  return new Proxy(storage, {
    get: (_, name) => (isItem(name) ? items.get(name) : Reflect.get(storage, name)),
    set: (_, name, value) => {
      if (isItem(name)) storage.setItem(name, value)
      // Answering false would make the assignment throw in strict code.
      return true
    },
    has: (_, name) => !isItem(name) || items.has(name),
    deleteProperty: (_, name) => {
      if (isItem(name)) storage.removeItem(name)
      return true
    },
    ownKeys: () => [...items.keys()],
    // `Object.keys` lists a name only if its descriptor is enumerable. It must be configurable
    // too, since the target lacks the property and the proxy would throw otherwise.
    getOwnPropertyDescriptor: (_, name) => {
      const value = items.get(String(name))
      return value === undefined ? value : { value, configurable: true, enumerable: true, writable: true }
    },
  })
}

/** Puts something of ours in the place of the browser's own. */
export function define(owner: object, name: string, value: PropertyDescriptor): void {
  try {
    Object.defineProperty(owner, name, { configurable: true, ...value })
  } catch {
    // This browser keeps its own.
  }
}
