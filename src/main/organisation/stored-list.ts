import type { RecordStore, StoreDocument } from '../records/store'

/**
 * A list of records in the store, read anew for every operation and written whole. Entries of a wrong shape are left
 * out: one of them must not break every reader.
 */
export class StoredList<Item> {
  constructor(
    private readonly store: RecordStore,
    private readonly key: keyof StoreDocument,
    private readonly isItem: (entry: Partial<Item>) => boolean,
    /** Called after every write. */
    private readonly changed: (items: Item[]) => void = () => {},
  ) {}

  read(): Item[] {
    const stored: unknown = this.store.get(this.key)
    if (!Array.isArray(stored)) return []
    return stored.filter(entry => typeof entry === 'object' && entry !== null && this.isItem(entry))
  }

  write(items: Item[]): void {
    this.store.set(this.key, items)
    this.changed(items)
  }

  /** Writes only when something goes; answers how many items did. */
  keep(stays: (item: Item) => boolean): number {
    const items = this.read()
    const kept = items.filter(stays)
    if (kept.length < items.length) this.write(kept)
    return items.length - kept.length
  }
}

export const isText = (value: unknown): value is string => typeof value === 'string'
