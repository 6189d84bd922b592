import type { RecordStore, StoreDocument } from '../records/store'

type ListKey = 'sessionRelations' | 'sessionFolders' | 'inbox' | 'checklists'

/** A list of records in the store, read anew for every operation and written whole. */
export class StoredList<Key extends ListKey> {
  constructor(
    private readonly store: RecordStore,
    private readonly key: Key,
    /** Called after every write. */
    private readonly changed: (items: StoreDocument[Key]) => void = () => {},
  ) {}

  read(): StoreDocument[Key] {
    return this.store.get(this.key) ?? ([] as StoreDocument[Key])
  }

  write(items: StoreDocument[Key]): void {
    this.store.set(this.key, items)
    this.changed(items)
  }

  /** Writes only when something goes; answers how many items did. */
  keep(stays: (item: StoreDocument[Key][number]) => boolean): number {
    const items = this.read()
    const kept = items.filter(stays) as StoreDocument[Key]
    if (kept.length < items.length) this.write(kept)
    return items.length - kept.length
  }
}
