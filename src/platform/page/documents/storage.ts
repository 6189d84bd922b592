/** A storage that lasts as long as the page. */
export function createStorage(
  first: Record<string, string> = {},
  onChange: (all: Record<string, string>) => void = () => {},
): Storage {
  const items = new Map(Object.entries(first))
  const changed = () => onChange(Object.fromEntries(items))
  return {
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
}

/** Puts something of ours in the place of the browser's own. */
export function define(owner: object, name: string, value: PropertyDescriptor): void {
  try {
    Object.defineProperty(owner, name, { configurable: true, ...value })
  } catch {
    // This browser keeps its own.
  }
}
