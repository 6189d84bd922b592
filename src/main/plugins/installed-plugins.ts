/*
 * Keeps the plugins as one stored value, which holds the main switch and the list. A change reads
 * the whole value, builds a new one and saves it without waiting in between, and then onChange
 * runs.
 */
import type { PluginRecord, StoredPlugins } from '../../shared/plugins/plugins'
import type { RecordStore } from '../records/store'
import { Refusal } from '../refusal'

/** The stored list of plugins, and the switch for all of them. */
export class InstalledPlugins {
  constructor(
    private readonly store: RecordStore,
    private readonly onChange: () => void,
  ) {}

  read(): StoredPlugins {
    // Until something is saved, plugins are off and the list is empty.
    return this.store.get('plugins') ?? { enabled: false, list: [] }
  }

  find(id: string): PluginRecord | undefined {
    return this.read().list.find(plugin => plugin.id === id)
  }

  /** As `find`; fails with a sentence where there is none. */
  get(id: string): PluginRecord {
    const record = this.find(id)
    if (record) return record
    throw new Refusal('not_found', 'No such plugin')
  }

  /** Whether a plugin may run. */
  isOn(id: string): boolean {
    return this.read().enabled && this.find(id)?.enabled === true
  }

  turnAll(enabled: boolean): void {
    this.save({ ...this.read(), enabled })
  }

  add(record: PluginRecord): void {
    // Doesn't look for a record with the same id, so the caller has to rule that out; find would
    // answer only the first.
    const stored = this.read()
    this.save({ ...stored, list: [...stored.list, record] })
  }

  change(id: string, fields: Partial<PluginRecord>): void {
    // An unknown id throws here, before anything is saved.
    const changed = { ...this.get(id), ...fields }
    const stored = this.read()
    this.save({ ...stored, list: stored.list.map(plugin => (plugin.id === id ? changed : plugin)) })
  }

  remove(id: string): void {
    const stored = this.read()
    this.save({ ...stored, list: stored.list.filter(plugin => plugin.id !== id) })
  }

  private save(plugins: StoredPlugins): void {
    // Stored before the call, so that onChange already reads the new list.
    this.store.set('plugins', plugins)
    this.onChange()
  }
}
