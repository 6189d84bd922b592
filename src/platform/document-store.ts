import { chmodSync, existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'

/**
 * The settings-and-records document: one JSON object in one owner-only file, held in memory and written whole,
 * through a temporary file and a rename, at every change.
 *
 * `get` answers a copy that the caller may change; nothing is stored before `set`. To change a
 * value, read it after the last wait, in the same step that sets it: what was read earlier may be out of date.
 */
export class DocumentStore<Document extends object> {
  /**
   * The document is a new one: there was none, or none that could be read. What earlier runs kept may then not be
   * deleted just because the store doesn't name it.
   */
  readonly isNew: boolean
  /** Where an earlier document was set aside because it could not be read. */
  readonly setAsideAs: string | null
  private readonly document: Partial<Document>
  private readonly listeners = new Map<keyof Document, Set<() => void>>()

  constructor(
    private readonly file: string,
    private readonly defaults: Partial<Document>,
    /** What a new document holds from its first writing on. */
    initial: Partial<Document> = {},
  ) {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
    const { document, setAsideAs } = readDocument<Document>(file)
    this.document = document ?? { ...initial }
    this.isNew = document === null
    this.setAsideAs = setAsideAs
  }

  get<Key extends keyof Document>(key: Key): Document[Key] | undefined {
    const value = this.document[key] === undefined ? this.defaults[key] : this.document[key]
    return structuredClone(value) as Document[Key] | undefined
  }

  /** Stores a value whole; `undefined` removes the key. */
  set<Key extends keyof Document>(key: Key, value: Document[Key] | undefined): void {
    const before = this.document[key]
    if (value === undefined) delete this.document[key]
    else this.document[key] = structuredClone(value)
    try {
      this.write()
    } catch (error) {
      // What the application goes on with is what the file holds.
      if (before === undefined) delete this.document[key]
      else this.document[key] = before
      throw error
    }
    for (const listener of [...(this.listeners.get(key) ?? [])]) listener()
  }

  /** Calls the listener after every change of a key; answers a function that ends this. */
  onChange(key: keyof Document, listener: () => void): () => void {
    const listeners = this.listeners.get(key) ?? new Set()
    this.listeners.set(key, listeners)
    listeners.add(listener)
    return () => listeners.delete(listener)
  }

  private write(): void {
    const temporary = `${this.file}.${process.pid}.tmp`
    writeFileSync(temporary, JSON.stringify(this.document, null, 2), { mode: 0o600 })
    renameSync(temporary, this.file)
  }
}

interface ReadDocument<Document> {
  /** Null when there is none that can be read. */
  document: Partial<Document> | null
  setAsideAs: string | null
}

function readDocument<Document>(file: string): ReadDocument<Document> {
  if (!existsSync(file)) return { document: null, setAsideAs: null }
  try {
    // Some editors and tools put a byte order mark in front.
    const document = JSON.parse(readFileSync(file, 'utf8').replace(/^\uFEFF/, ''))
    if (typeof document !== 'object' || document === null || Array.isArray(document)) {
      throw new Error('it holds no JSON object')
    }
    chmodSync(file, 0o600)
    return { document, setAsideAs: null }
  } catch (error) {
    const setAsideAs = `${file}.damaged-${timeInName()}`
    renameSync(file, setAsideAs)
    console.error(
      `[store] ${file} could not be read (${(error as Error).message}); it was kept as ${setAsideAs}`,
    )
    return { document: null, setAsideAs }
  }
}

/** The time as part of a file's name. */
export function timeInName(time = new Date()): string {
  return time.toISOString().replace(/[:.]/g, '-')
}
